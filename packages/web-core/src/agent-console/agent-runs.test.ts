/*
 * Checks how groupAuditByRun gathers a flat list of audit events, newest first, into runs, and how
 * it derives each run's order, times and status from them.
 */
import type { VaultAuditEvent } from '@orvane-tavra/agent-broker'
import { expect, it } from 'vitest'
import { groupAuditByRun } from './agent-runs.ts'
import type { UseStatus } from './use-results.ts'

/**
 * Gives ISO texts of equal length, such as 2026-01-01T00:00:05.000Z for 5, so comparing them as
 * text also orders them by time.
 */
const at = (seconds: number) => new Date(Date.UTC(2026, 0, 1, 0, 0, seconds)).toISOString()

const anEvent = (fields: Partial<VaultAuditEvent>) =>
  ({
    agentId: 'mail-sorter',
    runId: 'run-1',
    operation: 'USE',
    targetType: 'item',
    targetId: 'bank',
    status: 'running',
    createdAt: at(0),
    ...fields,
  }) as VaultAuditEvent

it('puts the events of a run together, and lists the latest run first', () => {
  const started = anEvent({ id: '1' })
  const other = anEvent({ id: '2', runId: 'run-2', createdAt: at(3) })
  const shared = anEvent({ id: '3', operation: 'SHARE', targetType: 'vault', targetId: 'home', createdAt: at(5) })
  const finished = anEvent({ id: '4', status: 'succeeded', createdAt: at(5) })

  // run-1 ends at second 5 and run-2 at second 3, so run-1 comes first. `shared` and `finished`
  // have equal times, and only their place in the input tells which happened earlier.
  const [first, second] = groupAuditByRun([finished, shared, other, started])
  expect(first).toEqual({
    runId: 'run-1',
    agentId: 'mail-sorter',
    operations: ['USE', 'SHARE'],
    targets: ['item:bank', 'vault:home'],
    status: 'succeeded',
    startedAt: at(0),
    endedAt: at(5),
    durationMs: 5000,
    // The last two happened in the same millisecond.
    events: [started, shared, finished],
  })
  expect(second).toMatchObject({ runId: 'run-2', durationMs: 0, events: [other] })
})

// Without a run id the event object itself is the group key, so two such events never share a
// group.
it('keeps events apart that belong to no run', () => {
  const events = [anEvent({ id: '1', runId: undefined }), anEvent({ id: '2', runId: undefined })]
  expect(groupAuditByRun(events)).toMatchObject([{ runId: null }, { runId: null }])
  expect(groupAuditByRun()).toEqual([])
})

// The status follows a fixed ranking and not the order of events: 'failed' wins over a success,
// but 'succeeded' wins over 'expired'. A null has no rank, so it counts only when nothing else is
// there.
it.each<[UseStatus | null, (UseStatus | null)[]]>([
  ['failed', ['succeeded', 'denied', 'failed']],
  ['denied', ['running', 'succeeded', 'denied']],
  ['succeeded', ['awaiting_approval', 'running', 'succeeded']],
  ['awaiting_approval', ['awaiting_approval', 'running']],
  ['running', ['running', 'approved']],
  ['succeeded', ['had_to_ask', 'expired', 'approved', 'succeeded', null]],
  ['had_to_ask', ['had_to_ask']],
  [null, [null]],
])('calls a run %s with events that are %j', (status, ofEvents) => {
  expect(groupAuditByRun(ofEvents.map((each) => ({ ...anEvent({}), status: each })))).toMatchObject([{ status }])
})
