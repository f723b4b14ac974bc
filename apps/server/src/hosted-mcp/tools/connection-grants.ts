/** The list of a connection's grants, each with what the owner's rules make of it at this moment. */
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import type { SafeGrant } from '@orvane-tavra/tavra-mcp/tools'
import { type AccessSources, readAccessContext } from '../../agents/access/overview/access-context.ts'
import { accessOf } from '../../agents/access/overview/access-rows.ts'
import { EFFECTIVE_MODES } from '../../agents/access/overview/grant-view.ts'
import type { InstallAccess } from '../../agents/access/overview/install-access.ts'
import type { AgentPrincipal } from '../../http/callers.ts'
import type { Steps } from '../../lib/steps.ts'
import { safeGrant } from './agent-view.ts'

interface AskedGrants {
  withRevoked: boolean
  /** Whether a grant of the agent's name is the connection's own. */
  isOwn: (grantId: string) => boolean
}

/** Returns the last changed first. What the account's other agents have isn't read. */
export function* listConnectionGrants(
  sources: AccessSources,
  { userId, agentId, agentUid }: AgentPrincipal,
  { withRevoked, isOwn }: AskedGrants,
): Steps<SafeGrant[]> {
  const context = yield* readAccessContext(sources, userId, { agentId, withRevoked })
  const access = accessOf(sources, context, agentUid, true)
  // An earlier install may have had the same name, and its grants aren't this one's.
  const isOfInstall = (grantId: string) => (context.grantBoundTo(grantId) ?? agentUid) === agentUid
  const own: SafeGrant[] = []
  for (const grant of context.grants) {
    if (isOfInstall(grant.id) && isOwn(grant.id)) own.push(yield* viewOf(access, grant))
    yield
  }
  return own
}

function* viewOf(access: InstallAccess, grant: AccessGrant): Steps<SafeGrant> {
  // The owner's rules are about uses. They say nothing about a grant for anything else.
  if (!grant.operations.includes('USE')) return safeGrant(grant, { effectiveMode: 'unknown' })
  const effectiveMode = EFFECTIVE_MODES[access.decideGrant(grant, grant.target).decision]
  return safeGrant(grant, { effectiveMode, ...(yield* access.itemExceptions(grant.target)) })
}
