import type { VaultAuditEvent } from '@orvane-tavra/agent-broker'
import { expect, it } from 'vitest'
import { withUseResults } from './use-results.ts'

const MINUTE = 60_000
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
const toldToAsk = (use: Partial<VaultAuditEvent> = {}) =>
  event(60, { eventType: 'grant.consume_failed', status: 'denied', detail: 'approval required; source {}', ...use })
const ended = (status: 'succeeded' | 'failed', use: Partial<VaultAuditEvent> = {}) =>
  event(1, { eventType: `execution.${status}`, status, ...use })

it.each<[string, VaultAuditEvent[], string[]]>([
  ['runs for ten minutes at most', [started(9.9), started(10)], ['running', 'no_result']],
  ['has the result that came', [ended('failed'), started(60)], ['failed', 'failed']],
  [
    'has no result of another use in the same run',
    [ended('succeeded', { useOrdinal: 1 }), started(60, { useOrdinal: 2 }), started(60, { useOrdinal: 1 })],
    ['succeeded', 'no_result', 'succeeded'],
  ],
  ['waits for the owner until they answer', [asked('open'), asked('refused')], ['awaiting_approval', 'denied']],
  [
    'doesn’t wait any more when its approval isn’t among the newest, unless it was only just asked for',
    [asked('unread', 1), asked('long ago')],
    ['awaiting_approval', 'no_result'],
  ],
  [
    'goes on once it is approved',
    [ended('succeeded', { approvalId: 'given', useOrdinal: 1 }), asked('given'), asked('unused'), asked('unused', 1)],
    ['succeeded', 'succeeded', 'no_result', 'running'],
  ],
  [
    'isn’t denied when the agent only had to ask first',
    [ended('succeeded', { approvalId: 'given' }), asked('given'), toldToAsk(), toldToAsk({ runId: 'run-2' })],
    ['succeeded', 'succeeded', 'succeeded', 'denied'],
  ],
])('a use %s', (_what, events, statuses) => {
  const approvals = [
    { id: 'open', status: 'pending' },
    { id: 'refused', status: 'denied' },
    { id: 'given', status: 'consumed' },
    { id: 'unused', status: 'approved' },
  ] as const
  expect(withUseResults(events, approvals, NOW).map(({ status }) => status)).toEqual(statuses)
})
