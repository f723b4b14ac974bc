/*
 * Checks the status that withUseResults gives each audit event, judged from the other events, the
 * approvals and a given time. The helpers build events of one grant, run and item, so that they
 * belong together unless a case sets a use ordinal or an approval id. Expected statuses stand in
 * the order of the events, and null means that nothing certain can be said.
 */
import type { VaultAuditEvent } from '@orvane-tavra/agent-broker'
import { expect, it } from 'vitest'
import { type UseStatus, withUseResults } from './use-results.ts'

const MINUTE = 60_000
/**
 * Months count from zero in Date.UTC, so 2 is March. A fixed time keeps the age limits exact.
 */
const NOW = Date.UTC(2026, 2, 5)

const event = (minutesAgo: number, fields: Partial<VaultAuditEvent>) =>
  ({
    grantId: 'grant-1',
    runId: 'run-1',
    targetId: 'bank',
    approvalId: null,
    useOrdinal: null,
    createdAt: new Date(NOW - minutesAgo * MINUTE).toISOString(),
    ...fields,
  }) as VaultAuditEvent
const asked = (approvalId: string, minutesAgo = 60) =>
  event(minutesAgo, { eventType: 'approval.requested', status: 'awaiting_approval', approvalId })
const started = (minutesAgo: number, use: Partial<VaultAuditEvent> = {}) =>
  event(minutesAgo, { eventType: 'execution.started', status: 'running', ...use })
const toldToAsk = () =>
  event(60, { eventType: 'grant.consume_failed', status: 'denied', detail: 'approval required; source {}' })
const paused = event(60, { eventType: 'grant.consume_failed', status: 'denied', detail: 'agent_velocity_paused' })
const ended = (status: 'succeeded' | 'failed', use: Partial<VaultAuditEvent> = {}) =>
  event(1, { eventType: `execution.${status}`, status, ...use })

// At 9.9 minutes a start without a result is still running, and at exactly 10 it has no result.
// With two starts for the same secret in one run and no ordinal, the one failure can't be
// assigned, so both starts get null while the failure keeps its own status.
it.each<[string, VaultAuditEvent[], (UseStatus | null)[]]>([
  ['runs for ten minutes at most', [started(9.9), started(10)], ['running', 'no_result']],
  ['has the result that came', [ended('failed'), started(60)], ['failed', 'failed']],
  [
    'has no result of another use in the same run',
    [ended('succeeded', { useOrdinal: 1 }), started(60, { useOrdinal: 2 }), started(60, { useOrdinal: 1 })],
    ['succeeded', 'no_result', 'succeeded'],
  ],
  [
    'of a machine has no certain result where the same run has used the same secret twice',
    [started(20), ended('failed'), started(60)],
    [null, 'failed', null],
  ],
  [
    'waits for the owner until they answer, or until it is too late',
    [asked('open'), asked('refused'), asked('expired'), asked('withdrawn')],
    ['awaiting_approval', 'denied', 'expired', 'expired'],
  ],
  [
    'waits when it was only just asked for, and nothing is known of an older one whose approval isn’t among the newest',
    [asked('unread', 1), asked('long ago')],
    ['awaiting_approval', null],
  ],
  [
    'is approved, whether it was made or not',
    [ended('succeeded', { approvalId: 'given' }), started(2, { approvalId: 'given' }), asked('given'), asked('unused')],
    ['succeeded', 'succeeded', 'approved', 'approved'],
  ],
  [
    'had to be asked for, whatever became of the questions in its run',
    [toldToAsk(), ended('succeeded', { approvalId: 'given' }), asked('given'), toldToAsk(), asked('refused'), paused],
    ['had_to_ask', 'succeeded', 'approved', 'had_to_ask', 'denied', 'had_to_ask'],
  ],
])('a use %s', (_what, events, statuses) => {
  // The expired and withdrawn approvals have the status denied like the refused one, and differ
  // from it by a decider that begins with "system:". The ids "unread" and "long ago" aren't in
  // this list: the request one minute old still waits, the one an hour old gets null.
  const approvals = [
    { id: 'open', status: 'pending', decidedBy: null },
    { id: 'refused', status: 'denied', decidedBy: 'maya' },
    { id: 'expired', status: 'denied', decidedBy: 'system:expired' },
    { id: 'withdrawn', status: 'denied', decidedBy: 'system:stale' },
    { id: 'given', status: 'consumed', decidedBy: 'maya' },
    { id: 'unused', status: 'approved', decidedBy: 'maya' },
  ] as const
  expect(withUseResults(events, approvals, NOW).map(({ status }) => status)).toEqual(statuses)
})
