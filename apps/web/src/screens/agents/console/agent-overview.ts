/*
 * Works out from the records what is in force at `now`. Grants and tokens are filtered first, the
 * agents are gathered from what is left, and the installs follow the order of those agents.
 * Nothing is read or kept here, so the caller must call again when the records or the time change.
 */
import type { AgentCredentialRecord, VaultAuditEvent } from '@orvane-tavra/agent-broker'
import type { AgentGrantView } from '@orvane-tavra/web-core/records'
import { grantState } from '../grants/grant-state.ts'
import { credentialStatus } from '../identities/agent-tokens.ts'
import { type AgentInstallRow, agentInstallRows } from '../passports/installs.ts'
import { type AgentData, countWaiting } from './agent-data.ts'

/** Who can do something at this moment, and how much waits for the owner. */
export interface AgentOverview {
  activeGrants: readonly AgentGrantView[]
  activeTokens: readonly AgentCredentialRecord[]
  /** Each agent once that has access or is connected. Whoever did something most recently comes first. */
  agentIds: readonly string[]
  installs: readonly AgentInstallRow[]
  waiting: number
}

export function agentOverview(data: AgentData, now: number): AgentOverview {
  const activeGrants = data.grants.filter((grant) => grantState(grant, now) === 'active')
  const activeTokens = data.tokens.filter((token) => credentialStatus(token, now) === 'active')
  // An agent with only a token counts as well, and one with several grants counts once.
  const known = new Set([...activeGrants, ...activeTokens].map(({ agentId }) => agentId))
  const agentIds = inOrderOfActivity(known, data.audit)
  return {
    activeGrants,
    activeTokens,
    agentIds,
    installs: agentInstallRows(agentIds, activeTokens),
    waiting: countWaiting(data),
  }
}

function inOrderOfActivity(agentIds: ReadonlySet<string>, newestFirst: readonly VaultAuditEvent[]): string[] {
  const lastSeen = new Map<string, string>()
  for (const { agentId, createdAt } of newestFirst) {
    // The first event met for an agent is its latest, which holds only while the log comes newest
    // first.
    if (!lastSeen.has(agentId)) lastSeen.set(agentId, createdAt)
  }
  const seen = (agentId: string) => lastSeen.get(agentId) ?? ''
  // The swapped arguments put the later time first. Equal times give 0, and then the id decides,
  // so the order doesn't jump between reads.
  return [...agentIds].sort((a, b) => order(seen(b), seen(a)) || order(a, b))
}

const order = (a: string, b: string) => Number(a > b) - Number(a < b)
