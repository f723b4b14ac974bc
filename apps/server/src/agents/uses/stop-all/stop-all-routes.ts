import { json } from '../../../http/answers.ts'
import { type ApiRoute, type CallerRequest, sessionOf } from '../../../http/api-request.ts'
import { USER_ONLY } from '../../../http/callers.ts'
import { route } from '../../../http/routes.ts'
import type { AgentUses } from '../agent-uses.ts'

interface StopServices {
  agentUses: AgentUses
  /** Null while the hosted endpoint is off. */
  remoteMcp: { accessRequests: { denyAll(accountId: string): unknown } } | null
  /** Null while there are no cloud tickets. */
  cloudTickets: { stopEpochs: { wake(accountId: string): void } } | null
}

export const stopAllRoutes: readonly ApiRoute<StopServices>[] = [
  route('POST', '/api/agent/v1/stop-all', USER_ONLY, stopAll),
]

function stopAll(asked: CallerRequest & StopServices) {
  const { agentUses, remoteMcp, cloudTickets, principal } = asked
  const stopped = agentUses.stopAll(sessionOf(asked))
  // The owner's computer may be serving agents at this moment, and ends that as soon as it hears of the stop.
  cloudTickets?.stopEpochs.wake(principal.userId)
  // Comes after the stop is committed: requests give nothing, so their failure must not undo it.
  remoteMcp?.accessRequests.denyAll(principal.userId)
  return json(200, { version: 1, ...stopped })
}
