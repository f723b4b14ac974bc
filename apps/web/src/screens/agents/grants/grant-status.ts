import type { AccessDecision, AgentApprovalView, AgentGrantView } from '@orvane-tavra/web-core/records'
import { isAtProvider } from '../identities/agent-presets.ts'
import { grantState } from './grant-state.ts'

/** What the server would answer if the agent used the grant now. What lets the agent do most comes first. */
const DECISION_LABELS: Record<AccessDecision, string> = {
  allow: 'Allowed',
  ask: 'Ask first',
  unknown: 'Access unknown',
  deny: 'Not allowed',
}
const AWAITING = 'Awaiting you'

export interface GrantStatus {
  isActive: boolean
  /** The agent has asked for a use, and the owner hasn't answered yet. */
  isAwaiting: boolean
  text: string
}

/** Returns the ids of the grants for whose use the owner is asked. */
export function awaitingGrants(approvals: readonly AgentApprovalView[]): ReadonlySet<string> {
  return new Set(approvals.filter(({ status }) => status === 'pending').map(({ grantId }) => grantId))
}

export function grantStatus(grant: AgentGrantView, awaiting: ReadonlySet<string>, now: number): GrantStatus {
  const state = grantState(grant, now)
  if (state !== 'active') {
    return { isActive: false, isAwaiting: false, text: state.charAt(0).toUpperCase() + state.slice(1) }
  }
  const isAwaiting = awaiting.has(grant.id)
  const decision = decisionFor(grant.agentId, grant.accessDecision)
  return { isActive: true, isAwaiting, text: isAwaiting ? AWAITING : DECISION_LABELS[decision] }
}

/** The server can't tell before it knows the site. An agent that runs at its provider asks on every site. */
export function decisionFor(agentId: string, decision: AccessDecision = 'unknown'): AccessDecision {
  return decision === 'unknown' && isAtProvider(agentId) ? 'ask' : decision
}

/** Returns the status of the active grant that lets the agent do most, or undefined without any. */
export function agentStatus(
  grants: readonly AgentGrantView[],
  approvals: readonly AgentApprovalView[],
  now: number,
): string | undefined {
  const awaiting = awaitingGrants(approvals)
  const texts = new Set(grants.map((grant) => grantStatus(grant, awaiting, now).text))
  return [AWAITING, ...Object.values(DECISION_LABELS)].find((text) => texts.has(text))
}
