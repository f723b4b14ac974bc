/** The installs of agents as the console lists them, and which grants each of them holds. */
import type { AccessGrant, AgentCredentialRecord } from '@orvane-tavra/agent-broker'
import type { GrantBindings } from '@orvane-tavra/web-core/records'
import { agentInstalls } from '../identities/agent-tokens.ts'
import { formatAgentTime } from '../log/agent-time.ts'

export interface AgentInstallRow {
  key: string
  agent: string
  /** Missing while the agent has no active token. */
  agentUid?: string
  /** Tells installs of the same agent apart. Missing where there is one at most. */
  label?: string
}

/** Returns one row for each install of each agent, or one for an agent without any. */
export function agentInstallRows(
  agentIds: readonly string[],
  activeTokens: readonly AgentCredentialRecord[],
): AgentInstallRow[] {
  return agentIds.flatMap((agent): AgentInstallRow[] => {
    const installs = agentInstalls(activeTokens, agent)
    if (installs.length < 2) return [{ key: agent, agent, agentUid: installs[0]?.agentUid }]
    return installs.map((install) => ({ key: `${agent}:${install.agentUid}`, agent, ...install }))
  })
}

/** Returns the agent's grants, but for those that another install holds. */
export function grantsForAgent<Grant extends Pick<AccessGrant, 'id' | 'agentId'>>(
  grants: readonly Grant[],
  agentId: string,
  agentUid: string | null | undefined,
  bindings: GrantBindings,
): Grant[] {
  const isElsewhere = (grantId: string) => !!agentUid && !!bindings[grantId] && bindings[grantId] !== agentUid
  return grants.filter((grant) => grant.agentId === agentId && !isElsewhere(grant.id))
}

/** Returns how many items the grants name, or null where one of them names a whole vault. */
export function grantScopeSummary(grants: readonly Pick<AccessGrant, 'target'>[]): number | null {
  if (grants.some(({ target }) => target.type === 'vault')) return null
  return new Set(grants.map(({ target }) => target.id)).size
}

/** Says when the first of the grants expires. */
export function earliestExpiry(grants: readonly Pick<AccessGrant, 'expiresAt'>[]): string {
  const [first] = grants.flatMap(({ expiresAt }) => expiresAt ?? []).sort()
  return first ? formatAgentTime(first) : 'No expiry'
}
