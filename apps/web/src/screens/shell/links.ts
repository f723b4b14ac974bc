/**
 * Addresses that whoever builds the web vault may set. Nobody's address is built in: without a setting, what would lead
 * there isn't drawn.
 */

/** Where a person writes to when something is wrong, such as `mailto:help@example.org?subject=Snag`. */
export const reportProblemLink = linkTo('mailto:', import.meta.env.VITE_REPORT_PROBLEM_LINK)

/** The store listing of the browser extension. */
export const extensionStoreLink = linkTo('https://', import.meta.env.VITE_EXTENSION_STORE_LINK)

/** A setting that begins otherwise counts as none: it could be a mistake, or a script. */
export function linkTo(scheme: 'mailto:' | 'https://', setting: unknown): string | null {
  return typeof setting === 'string' && setting.startsWith(scheme) ? setting : null
}
