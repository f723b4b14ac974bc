/** The two routes for agents that sign: to use a saved secret, and to ask the owner for the approval. */
import { json } from '../../../http/answers.ts'
import type { ApiRoute, CallerRequest } from '../../../http/api-request.ts'
import { readJson } from '../../../http/bodies.ts'
import { AGENT_ONLY, wrongCaller } from '../../../http/callers.ts'
import { route } from '../../../http/routes.ts'
import type { AgentUses } from '../agent-uses.ts'

interface SignedUseServices {
  agentUses: AgentUses
}

type SignedUseRequest = CallerRequest & SignedUseServices

// biome-ignore format: a table reads by its columns
export const signedUseRoutes: readonly ApiRoute<SignedUseServices>[] = [
  route('POST', '/api/agent/v2/use',        AGENT_ONLY, makeSignedUse),
  route('POST', '/api/agent/v2/approvals',  AGENT_ONLY, requestSignedApproval),
]

/** A body can take minutes to arrive. Both transactions check the credential again. */
async function makeSignedUse({ request, principal, agentUses }: SignedUseRequest) {
  const body = await readJson(request)
  if (principal.kind !== 'agent') throw wrongCaller()
  return json(200, { version: 2, ...agentUses.useV2(principal, body) })
}

async function requestSignedApproval({ request, principal, agentUses }: SignedUseRequest) {
  const body = await readJson(request)
  if (principal.kind !== 'agent') throw wrongCaller()
  return json(201, agentUses.requestApprovalV2(principal, body))
}
