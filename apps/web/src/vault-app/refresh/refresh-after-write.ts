import { type App, updateOpen } from '../app.ts'
import { LockedMeanwhile, type Step } from '../steps.ts'
import { whatHappened } from '../what-happened.ts'
import { refreshVault } from './refresh-vault.ts'

/**
 * Reads the vault anew after something was stored. That stays stored, whatever becomes of the refresh: a failed one is told
 * of without a word against the write, and the next one catches up. Answers whether it succeeded.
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
