/**
 * How uses stand now, for those who read the log later.
 *
 * The log keeps each event as it was: when an agent asked, the use was waiting, and when it began, it was running. What
 * came of it stands in another event, and in the owner's answer. Some uses never get a result, for example when no browser
 * fills the login in.
 */
import type { AuditStatus, VaultApproval, VaultAuditEvent } from '@orvane-tavra/agent-broker'

export type UseStatus = AuditStatus | 'no_result'

export interface AuditEventNow extends Omit<VaultAuditEvent, 'status'> {
  status: UseStatus
}

/** After this time an agent stops waiting for the result of a use. */
const LONGEST_WAIT_MS = 10 * 60_000

type AnsweredApproval = Pick<VaultApproval, 'id' | 'status'>

/**
 * Returns the events with the status that their use has now. `events` must hold everything newer than its oldest event.
 * `approvals` must hold all that wait, and of the answered ones at least the newest.
 */
export function withUseResults(
  events: readonly VaultAuditEvent[],
  approvals: readonly AnsweredApproval[],
  now: number,
): AuditEventNow[] {
  const ended = events.filter(
    ({ eventType }) => eventType === 'execution.succeeded' || eventType === 'execution.failed',
  )
  const results = new Map(ended.map((event) => [useOf(event), event.status]))
  const answers = new Map(approvals.map(({ id, status }) => [id, status]))
  const asked = events.filter(({ eventType }) => eventType === 'approval.requested')
  const askedFor = new Map(asked.map((event) => [triedUse(event), event]))

  function statusOf(event: VaultAuditEvent): UseStatus {
    const { status, approvalId, createdAt } = event
    const question = hadToAsk(event) && askedFor.get(triedUse(event))
    if (question) return statusOf(question)
    if (status !== 'running' && status !== 'awaiting_approval') return status
    const isRecent = now - Date.parse(createdAt) < LONGEST_WAIT_MS
    if (status === 'awaiting_approval') {
      const answer = answers.get(approvalId ?? '') ?? (isRecent ? 'pending' : null)
      if (answer === 'pending') return status
      if (answer === 'denied') return 'denied'
    }
    return results.get(useOf(event)) ?? (isRecent ? 'running' : 'no_result')
  }
  return events.map((event) => ({ ...event, status: statusOf(event) }))
}

/** The server refuses a use that the owner has to approve, and only then the agent asks. */
export const hadToAsk = ({ eventType, detail }: Pick<VaultAuditEvent, 'eventType' | 'detail'>): boolean =>
  eventType === 'grant.consume_failed' && /^approval required\b/.test(detail ?? '')

const triedUse = ({ runId, targetId }: VaultAuditEvent) => `${runId} ${targetId}`

/** An approval allows one use. Any other use is known by its number among those of its grant, and of a machine by its run. */
function useOf({ approvalId, grantId, useOrdinal, runId, targetId }: VaultAuditEvent): string {
  return approvalId ?? [grantId, useOrdinal, runId, targetId].join()
}
