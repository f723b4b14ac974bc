import type { OrvaneTavraApi } from '@orvane-tavra/web-core'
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
    const [vaultShares, itemShares, waitingQuestions] = await step(
      Promise.all([api.listIncomingVaultShares(), api.listIncomingItemShares(), countQuestions(api)]),
    )
    updateOpen(app, { incomingShares: [...vaultShares, ...itemShares], waitingQuestions })
  } catch {
    // The next refresh asks again.
  }
}

/** Returns how many questions of agents wait for the owner. */
export async function countQuestions(api: OrvaneTavraApi): Promise<number> {
  const lists = await Promise.all([api.listAgentApprovals('pending'), api.listAgentAccessRequests().catch(() => [])])
  return lists.flat().length
}
