/** The route by which an agent hands a part of its grant to another agent. */
import { json } from '../../../http/answers.ts'
import type { ApiRoute, CallerRequest } from '../../../http/api-request.ts'
import { readJson } from '../../../http/bodies.ts'
import { AGENT_ONLY, wrongCaller } from '../../../http/callers.ts'
import { route } from '../../../http/routes.ts'
import { receiptForAgent } from '../../evidence/receipts/agent-receipts.ts'
import type { AgentUses } from '../agent-uses.ts'

interface DelegationServices {
  agentUses: AgentUses
}

export const delegationRoutes: readonly ApiRoute<DelegationServices>[] = [
  route('POST', '/api/agent/v1/delegate', AGENT_ONLY, delegate),
]

/** A body can take minutes to arrive. The credential is checked again in the transaction of the delegation. */
async function delegate({ request, principal, agentUses }: CallerRequest & DelegationServices) {
  const body = await readJson(request)
  if (principal.kind !== 'agent') throw wrongCaller()
  const delegated = agentUses.delegation.delegate(principal, body)
  return json(201, { ...delegated, receipt: receiptForAgent(delegated.receipt) })
}
