/*
 * Serves the owner's emergency stop: its one route admits `USER_ONLY` callers, hands their session
 * to `agentUses.stopAll` and answers 200 with what that returns, beside a format version.
 */
import { json } from '../../http/answers.ts'
import { type ApiRoute, type CallerRequest, sessionOf } from '../../http/api-request.ts'
import { USER_ONLY } from '../../http/callers.ts'
import { route } from '../../http/routes.ts'
import type { AgentUses } from '../uses/agent-uses.ts'

interface StopServices {
  agentUses: AgentUses
}

export const stopAllRoutes: readonly ApiRoute<StopServices>[] = [
  route('POST', '/api/agent/v1/stop-all', USER_ONLY, stopAll),
]

function stopAll(asked: CallerRequest & StopServices) {
  return json(200, { version: 1, ...asked.agentUses.stopAll(sessionOf(asked)) })
}
