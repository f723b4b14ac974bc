import { AgentUseError } from '../../agents/access/agent-use-error.ts'
import type { ServerReceipt } from '../../agents/evidence/receipts/receipt-writer.ts'
import { assertUseResult } from '../../agents/uses/use-bodies.ts'
import { immediate } from '../../database/transaction.ts'
import type { HostedUseParts } from './hosted-uses.ts'
import { createPendingFills } from './pending-fills.ts'
import { createStillAllowed } from './still-allowed.ts'

export type BrowserFills = ReturnType<typeof createBrowserFills>

/** What the owner's browser does for agents behind the hosted endpoint. */
export function createBrowserFills(parts: HostedUseParts) {
  const { store, credentials, agentUses, now } = parts
  const pending = createPendingFills(store.db)
  const isStillAllowed = createStillAllowed(parts)

  /** Returns what the browser has to fill in, but nothing that the owner has forbidden since. Nobody else gets it again. */
  function take(accountId: string) {
    return pending.take(accountId, now(), isStillAllowed)
  }

  /** Closes the use with its receipt. `body` is what the browser sent, with the handle that it got for the fill. */
  function report(accountId: string, handle: string, body: unknown): ServerReceipt {
    const use = pending.find(accountId, handle)
    const agent = use && credentials.findAny(use.credential_id)
    if (!agent) throw new AgentUseError('not_found', 404)
    assertUseResult(body)
    return immediate(store.db, () => {
      const receipt = agentUses.resultByHash(agent, use.handle_hash, body)
      pending.remove(use.handle_hash)
      return receipt
    })
  }

  return { add: pending.add, take, report }
}
