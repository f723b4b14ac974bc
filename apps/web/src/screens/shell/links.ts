/**
 * Addresses that can be set when the web vault is built. None has a default: without a setting, its link isn't drawn.
 */

/** Where a person writes to when something is wrong, such as `mailto:help@example.org?subject=Snag`. */
export const reportProblemLink = linkTo('mailto:', import.meta.env.VITE_REPORT_PROBLEM_LINK)

/** The store listing of the browser extension. */
export const extensionStoreLink = linkTo('https://', import.meta.env.VITE_EXTENSION_STORE_LINK)

/** Returns null for a setting that doesn't begin with the scheme: it could be a mistake, or a script. */
export function linkTo(scheme: 'mailto:' | 'https://', setting: unknown): string | null {
  return typeof setting === 'string' && setting.startsWith(scheme) ? setting : null
}
