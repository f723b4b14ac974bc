/** How the log and every list of events say what an agent did, and how that ended. */
import type { AuditEventType, VaultAuditEvent } from '@orvane-tavra/agent-broker'
import { hadToAsk, type UseStatus } from '@orvane-tavra/web-core/agent-console'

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
  if (detail.startsWith('not_tried_after_many_uses')) return 'did too much within a day and had to wait'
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
