/** The two routes by which an agent uses a saved secret: it asks, and then reports how the use went. */
import { json } from '../../http/answers.ts'
import type { ApiRequest, ApiRoute, CallerRequest } from '../../http/api-request.ts'
import { AuthError } from '../../http/auth-error.ts'
import { bearerOf } from '../../http/bearer.ts'
import { readJson } from '../../http/bodies.ts'
import { AGENT_ONLY, wrongCaller } from '../../http/callers.ts'
import { failure } from '../../http/failures.ts'
import { ANYBODY, route } from '../../http/routes.ts'
import { type AgentCredentials, isAgentBearer } from '../credentials/agent-credentials.ts'
import { AgentUseError } from './agent-use-error.ts'
import type { AgentUses } from './agent-uses.ts'

interface UseServices {
  /** Both are null with the development token: then there are no agents, and nobody may call these routes. */
  agentUses: AgentUses | null
  agentCredentials: AgentCredentials | null
}

// biome-ignore format: a table reads by its columns
export const useRoutes: readonly ApiRoute<UseServices>[] = [
  route('POST', '/api/agent/v1/use',                                        AGENT_ONLY, makeUse),
  // The handler proves the caller by itself: a credential that was revoked may still report how its use went.
  route('POST', '/api/agent/v1/use/:handle([A-Za-z0-9_-]{1,64})/result',    ANYBODY,    reportResult),
]

export const agentUseFailures = [
  failure(AgentUseError, ({ status, code, message }) => json(status, { version: 1, error: code, message })),
]

/** A body can take minutes to arrive. The credential is checked again in the transaction of the use. */
async function makeUse({ request, principal, agentUses }: CallerRequest & UseServices) {
  const body = await readJson(request)
  if (principal.kind !== 'agent' || !agentUses) throw wrongCaller()
  return json(200, { version: 1, ...agentUses.use(principal, body) })
}

async function reportResult(
  { request, authenticate, agentUses, agentCredentials }: ApiRequest & UseServices,
  handle: string,
) {
  const bearer = bearerOf(request)
  if (!isAgentBearer(bearer) || !agentUses || !agentCredentials) {
    authenticate()
    throw wrongCaller()
  }
  const agent = agentCredentials.identify(bearer)
  const userId = request.headers['x-orvane-tavra-user']
  if (userId !== undefined && userId !== agent.accountId) throw new AuthError()
  const receipt = agentUses.result(agent, handle, await readJson(request))
  return json(201, { version: 1, receipt })
}
