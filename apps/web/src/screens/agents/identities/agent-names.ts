/** The words by which all pages about agents name agents, events, results, passport modes and times. */
import type { AuditEventType, VaultAuditEvent } from '@orvane-tavra/agent-broker'
import { AgentId } from '@orvane-tavra/local-agents/agent-ids'
import type { PassportMode } from '@orvane-tavra/passport-spec'
import { hadToAsk, type UseStatus } from '@orvane-tavra/web-core/agent-console'

/** The agents with a name of their own. Any other agent is shown by its id. */
export const AGENT_LABELS: readonly (readonly [agentId: string, name: string])[] = [
  [AgentId.CLAUDE, 'Claude Code'],
  [AgentId.CLAUDE_DESKTOP, 'Claude Desktop'],
  [AgentId.CHATGPT, 'ChatGPT'],
  [AgentId.CURSOR, 'Cursor'],
  [AgentId.GROK, 'Grok'],
  [AgentId.ANTIGRAVITY, 'Antigravity'],
  [AgentId.GEMINI, 'Gemini'],
  [AgentId.CODEX, 'Codex'],
]

const agentNames = new Map(AGENT_LABELS)

export const agentName = (agentId: string): string => agentNames.get(agentId) ?? agentId

/** The name in a question to the owner. Claude asks under one id from its provider and from the owner's computer. */
export const askingName = (agentId: string): string => (agentId === AgentId.CLAUDE ? 'Claude' : agentName(agentId))

const VERBS: Record<AuditEventType, string> = {
  'approval.requested': 'asked for approval',
  'execution.started': 'started',
  'execution.succeeded': 'finished',
  'execution.failed': 'failed',
  'grant.denied': 'was refused',
  'grant.consume_failed': 'was refused (limit reached)',
  'authority.denied': 'was refused (authority check)',
}
const AUDIT_EVENT_VERBS: Readonly<Partial<Record<string, string>>> = VERBS

/** What the server notes of a refusal by one of the owner's limits. */
const LIMITS = ['agent_velocity_paused', 'account_daily_spend_limit', 'grant_daily_spend_limit']

/** What an event says after the agent's name. The server refuses uses for many reasons under the type of a reached limit. */
export function verbOfEvent(event: Pick<VaultAuditEvent, 'eventType' | 'detail'>): string {
  const { eventType, detail } = event
  if (eventType !== 'grant.consume_failed' || !detail || LIMITS.includes(detail)) {
    return AUDIT_EVENT_VERBS[eventType] ?? eventType
  }
  if (hadToAsk(event)) return 'had to ask first'
  if (detail.startsWith('not_tried_after_many_refusals')) return 'was refused too often and had to wait'
  return 'was refused'
}

const RESULTS: Record<UseStatus, string> = {
  succeeded: 'Finished',
  failed: 'Failed',
  denied: 'Denied',
  running: 'Running',
  awaiting_approval: 'Waiting for you',
  no_result: 'No result',
  approved: 'Approved',
  expired: 'Expired',
  had_to_ask: 'Had to ask',
}
/** How an event or a run ended, by its status. */
export const RESULT_LABELS: Readonly<Partial<Record<string, string>>> = RESULTS

/** "unknown" stands for a target whose mode isn't known. */
export const PASSPORT_MODE_LABELS: Readonly<Record<PassportMode | 'unknown', string>> = {
  allowed: 'Allowed',
  ask: 'Ask',
  never: 'Never',
  unknown: 'Unknown',
}

/** Agents that run at their provider. They always ask before a use, so nothing can be allowed to them for good. */
const HOSTED_ONLY_AGENTS: ReadonlySet<string> = new Set([
  AgentId.CHATGPT,
  AgentId.CURSOR,
  AgentId.GROK,
  AgentId.ANTIGRAVITY,
  AgentId.GEMINI,
])

export const isHostedOnly = (agentId: string): boolean => HOSTED_ONLY_AGENTS.has(agentId)

const agentTime = new Intl.DateTimeFormat('en-AU', {
  day: 'numeric',
  month: 'short',
  hour: 'numeric',
  minute: '2-digit',
})

/** Returns an empty text for a time that can't be read. */
export function formatAgentTime(time: string | number | null | undefined): string {
  const date = new Date(time ?? Number.NaN)
  return Number.isNaN(date.getTime()) ? '' : agentTime.format(date)
}
