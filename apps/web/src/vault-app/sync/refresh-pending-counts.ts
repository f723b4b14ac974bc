import { type App, updateOpen } from '../app.ts'
import { stepsOf } from '../steps.ts'

/**
 * Asks the server what other people have shared with this person, and what agents wait for. After a failure the badges
 * keep what they show.
 */
export async function refreshPendingCounts(app: App): Promise<void> {
  const { api } = app
  const step = stepsOf(app)
  try {
    const [vaultShares, itemShares, approvals, accessRequests] = await step(
      Promise.all([
        api.listIncomingVaultShares(),
        api.listIncomingItemShares(),
        api.listAgentApprovals('pending'),
        api.listAgentAccessRequests().catch(() => []),
      ]),
    )
    updateOpen(app, {
      incomingShares: [...vaultShares, ...itemShares],
      waitingQuestions: approvals.length + accessRequests.length,
    })
  } catch {
    // The next refresh asks again.
  }
}
