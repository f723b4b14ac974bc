import { type App, updateOpen } from '../app.ts'
import { whatHappened } from '../connection.ts'
import { LockedMeanwhile, type Step } from '../steps.ts'
import { refreshVault } from './refresh-vault.ts'

/**
 * Refreshes the vault after a write. A failed refresh doesn't undo the write, so the notice begins with `done`, which
 * says what was stored. The next refresh catches up. Returns whether this one succeeded.
 */
export async function refreshAfterWrite(app: App, step: Step, done = 'Saved.'): Promise<boolean> {
  try {
    await step(refreshVault(app))
    return true
  } catch (error) {
    if (error instanceof LockedMeanwhile) throw error
    updateOpen(app, { notice: `${done} The list could not be refreshed: ${whatHappened(error)}` })
    return false
  }
}
