/**
 * What became of the uses in the log, for those who read it later.
 *
 * The log keeps each event as it was: when an agent asked, the use was waiting, and when it began, it was running. The
 * owner's answer stands in the approval, and the result of a use in another event. Some uses never get a result, for
 * example when no browser fills the login in.
 */
import type { AuditStatus, VaultApproval, VaultAuditEvent } from '@orvane-tavra/agent-broker'

export type UseStatus = AuditStatus | 'approved' | 'expired' | 'had_to_ask' | 'no_result'

export interface AuditEventNow extends Omit<VaultAuditEvent, 'status'> {
  /** Null where nobody can tell. */
  status: UseStatus | null
}

/** After this time an agent stops waiting for the result of a use. */
const LONGEST_WAIT_MS = 10 * 60_000

/** What the server records of a use that has begun, and of nothing else. An agent may have had the secret by then. */
export const BEGUN_STATUSES = ['running', 'succeeded', 'failed'] as const satisfies readonly AuditStatus[]

type AskedApproval = Pick<VaultApproval, 'id' | 'status' | 'decidedBy'>

/**
 * Returns the events with what has become of them. `events` must hold every later event of the same uses. `approvals` must
 * hold all that wait, and of the answered ones at least the newest.
 */
export function withUseResults(
  events: readonly VaultAuditEvent[],
  approvals: readonly AskedApproval[],
  now: number,
): AuditEventNow[] {
  const answers = new Map(approvals.map((approval) => [approval.id, answerTo(approval)]))
  const begun = events.filter(({ status }) => BEGUN_STATUSES.some((one) => one === status))
  const uses = Map.groupBy(begun, useOf)

  function statusOf(event: VaultAuditEvent): UseStatus | null {
    const { status, approvalId, createdAt } = event
    const isRecent = now - Date.parse(createdAt) < LONGEST_WAIT_MS
    if (hadToAsk(event)) return 'had_to_ask'
    if (status === 'awaiting_approval') return answers.get(approvalId ?? '') ?? (isRecent ? status : null)
    if (status !== 'running') return status

    const ofUse = uses.get(useOf(event))!
    const result = ofUse.find((other) => other.status !== 'running')
    if (!result) return isRecent ? 'running' : 'no_result'
    // A machine may use a secret several times in one run, and its results don't say to which use they belong.
    return ofUse.length === 2 ? result.status : null
  }
  return events.map((event) => ({ ...event, status: statusOf(event) }))
}

/** What came of an agent's question. The server denies by itself what the owner didn't answer in time. */
export function answerTo({ status, decidedBy }: Omit<AskedApproval, 'id'>): UseStatus {
  if (decidedBy?.startsWith('system:')) return 'expired'
  if (status === 'pending') return 'awaiting_approval'
  return status === 'denied' ? 'denied' : 'approved'
}

/**
 * The server refuses a use that the owner has to approve, and every use of an agent that goes too fast. Only then the owner
 * is asked. So such a refusal isn't the result of anything.
 */
export function hadToAsk({ eventType, detail }: Pick<VaultAuditEvent, 'eventType' | 'detail'>): boolean {
  return eventType === 'grant.consume_failed' && /^(approval required\b|agent_velocity_paused$)/.test(detail ?? '')
}

/** An approval allows one use. Any other use is known by its number among those of its grant, and of a machine by its run. */
function useOf({ approvalId, grantId, useOrdinal, runId, targetId }: VaultAuditEvent): string {
  return approvalId ?? [grantId, useOrdinal, runId, targetId].join()
}
