import { type AccessGrant, grantEnd } from '@orvane-tavra/agent-broker'
import type { AgentGrantView } from '@orvane-tavra/web-core/records'
import type { AgentTargets } from '../targets/agent-targets.tsx'

/** Returns "active", "expired", "used up" or "revoked". A grant ends by itself, and its stored status then stays "active". */
export function grantState(grant: AccessGrant, now: number): string {
  const end = grantEnd(grant, now)
  return end === 'exhausted' ? 'used up' : (end ?? 'active')
}

/** Whether the agent can still use what the grant gives it. */
export const isGrantUsable = (grant: AgentGrantView, now: number): boolean =>
  grantState(grant, now) === 'active' && grant.accessDecision !== 'deny'

/** Whether one of the grants lets the agent use the target, or something in it. */
export function hasAccess(
  grants: readonly AgentGrantView[],
  { agentId, target }: Pick<AccessGrant, 'agentId' | 'target'>,
  targets: Pick<AgentTargets, 'overlap'>,
  now: number,
): boolean {
  return grants.some(
    (grant) => grant.agentId === agentId && targets.overlap(grant.target, target) && isGrantUsable(grant, now),
  )
}
