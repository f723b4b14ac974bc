import { type App, updateOpen } from '../app.ts'
import { stepsOf } from '../steps.ts'

/** Asks the server what other people have shared with this person. After a failure the badges keep what they show. */
export async function refreshPendingCounts(app: App): Promise<void> {
  const { api } = app
  const step = stepsOf(app)
  try {
    const shares = await step(Promise.all([api.listIncomingVaultShares(), api.listIncomingItemShares()]))
    updateOpen(app, { incomingShares: shares.flat() })
  } catch {
    // The next refresh asks again.
  }
}
