import type { AccessDecision, AgentGrantView } from '@orvane-tavra/web-core/records'
import { grantState } from '../grant-state.ts'
import { isAtProvider } from '../identities/agent-presets.ts'

/** What the server would answer if the agent used the grant now. */
const DECISION_LABELS: Record<AccessDecision, string> = {
  allow: 'Allowed',
  ask: 'Ask first',
  deny: 'Not allowed',
  unknown: 'Access unknown',
}

export interface GrantStatus {
  isActive: boolean
  /** The agent has asked for a use, and the owner hasn't answered yet. */
  isAwaiting: boolean
  text: string
}

export function grantStatus(grant: AgentGrantView, hasPendingApproval: boolean, now: number): GrantStatus {
  const state = grantState(grant, now)
  if (state !== 'active') {
    return { isActive: false, isAwaiting: false, text: state.charAt(0).toUpperCase() + state.slice(1) }
  }
  const { accessDecision: decision = 'unknown', agentId } = grant
  // The server can't tell before it knows the site. An agent that runs at its provider asks on every site.
  const isAsking = decision === 'unknown' && isAtProvider(agentId)
  const text = hasPendingApproval ? 'Awaiting you' : DECISION_LABELS[isAsking ? 'ask' : decision]
  return { isActive: true, isAwaiting: hasPendingApproval, text }
}
