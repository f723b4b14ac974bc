/**
 * The routes by which saved secrets are used. An agent asks, and then reports how the use went. For an agent behind the
 * hosted endpoint, a browser of the owner reports in the agent's place.
 */
import { json } from '../../http/answers.ts'
import {
  type ApiRequest,
  type ApiRoute,
  type CallerRequest,
  readCallerJson,
  sessionOf,
} from '../../http/api-request.ts'
import { AuthError } from '../../http/auth-error.ts'
import { bearerOf } from '../../http/bearer.ts'
import { readJson } from '../../http/bodies.ts'
import { AGENT_ONLY, noteCaller, wrongCaller } from '../../http/callers.ts'
import { failure } from '../../http/failures.ts'
import { ANYBODY, route } from '../../http/routes.ts'
import { AgentUseError } from '../access/agent-use-error.ts'
import { type AgentCredentials, isAgentBearer } from '../access/credentials/agent-credentials.ts'
import { receiptForAgent } from '../evidence/receipts/agent-receipts.ts'
import type { AgentUses } from './agent-uses.ts'

interface UseServices {
  /** Both are null with the development token: then there are no agents, and nobody may call these routes. */
  agentUses: AgentUses | null
  agentCredentials: AgentCredentials | null
  /** Null while the hosted endpoint is off. Then no browser fills anything in. */
  remoteMcp: { fills: { report(accountId: string, handle: string, body: unknown): object } } | null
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

async function reportResult(asked: ApiRequest & UseServices, handle: string) {
  const { request, agentUses, agentCredentials } = asked
  const bearer = bearerOf(request)
  if (!isAgentBearer(bearer) || !agentUses || !agentCredentials) return reportFill(asked, handle)
  const agent = agentCredentials.identify(bearer)
  const userId = request.headers['x-orvane-tavra-user']
  if (userId !== undefined && userId !== agent.accountId) throw new AuthError()
  noteCaller(request, { kind: 'agent', userId: agent.accountId, credentialId: agent.credentialId })
  const body = await readJson(request)
  const receipt = agentUses.result(agent, handle, body)
  return json(201, { version: 1, receipt: receiptForAgent(receipt) })
}

async function reportFill(asked: ApiRequest & UseServices, handle: string) {
  const { remoteMcp } = asked
  const session = sessionOf(asked)
  if (!remoteMcp) throw wrongCaller()
  noteCaller(asked.request, { kind: 'user', userId: session.accountId })
  const body = await readCallerJson(asked)
  return json(201, { version: 1, receipt: remoteMcp.fills.report(session.accountId, handle, body) })
}
