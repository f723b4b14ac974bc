/*
 * Tells a signed-in person, over one read-only route, whether the server demands approval for
 * every use by an agent.
 */
import { json } from '../../../http/answers.ts'
import type { ApiRoute } from '../../../http/api-request.ts'
import { USER_ONLY } from '../../../http/callers.ts'
import { route } from '../../../http/routes.ts'
import type { AgentCredentials } from '../credentials/agent-credentials.ts'
import type { ApprovalPosture } from './agent-shield-approval.ts'

interface PostureServices {
  posture: ApprovalPosture
  /** Null with the development token: then there are no agents whose uses could need an approval. */
  agentCredentials: AgentCredentials | null
}

export const postureRoutes: readonly ApiRoute<PostureServices>[] = [
  route('GET', '/api/agent/v1/shield-status', USER_ONLY, shieldStatus),
]

/**
 * Null credentials outrank the strict switch. `categoriesMode` isn't reported, so with that switch
 * alone the answer is still `not_enabled`.
 */
function shieldStatus({ posture: { strictMode }, agentCredentials }: PostureServices) {
  const mode = strictMode ? 'approval_required' : 'not_enabled'
  return json(200, {
    version: 1,
    mode: agentCredentials ? mode : 'unavailable',
    scope: 'tavra_managed_credential_use',
  })
}
