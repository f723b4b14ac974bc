import type { ShieldWarning } from '@orvane-tavra/desktop-bridge'

/** What the owner has to remove, so that an app can't call a provider without Shield. */
export const warningSentences = (warnings: readonly ShieldWarning[]) =>
  warnings.map(({ kind, name }) =>
    kind === 'env'
      ? `Remove the ${name} environment variable.`
      : `Remove the file ${name}, or run "opencode auth logout".`,
  )
