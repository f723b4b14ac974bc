/*
 * Checks how choices become a query for the server, which agents are offered, and how the length
 * of a run is worded.
 */
import { expect, it } from 'vitest'
import { anEvent, NOW } from '../test/agent-records.ts'
import { auditAgents, auditQuery, formatRunDuration } from './audit-choices.ts'

const localMidnight = new Date(NOW)
// Sets midnight in the zone of the machine that runs the test, as auditQuery does, so the case
// holds in any zone.
localMidnight.setHours(0, 0, 0, 0)

it.each([
  ['nothing while nothing is chosen', ['all', 'all', 'all'], {}],
  ['one way in', ['cli', 'all', 'all'], { channel: 'cli' }],
  ['tokens by the way that they come', ['tokens', 'all', 'all'], { channel: 'extension' }],
  ['refusals of one agent', ['denied', 'tax-helper', 'all'], { result: 'denied', agent: 'tax-helper' }],
  ['today since midnight where the owner is', ['all', 'all', 'today'], { from: localMidnight.toISOString() }],
  ['whole days back from now', ['mcp', 'all', '7'], { channel: 'mcp', from: '2026-02-26T04:00:00.000Z' }],
  ['30 days', ['all', 'all', '30'], { from: '2026-02-03T04:00:00.000Z' }],
] as const)('asks the server for %s', (_what, [filter, agent, range], query) => {
  expect(auditQuery(filter, agent, range, NOW)).toEqual(query)
})

// The empty id is dropped. Zoe comes last because localeCompare goes by letter, where a plain sort
// would put capitals first.
it('lists each agent that the events name once', () => {
  const agentIds = ['tax-helper', 'codex-orvane-tavra', '', 'Zoe', 'tax-helper']
  expect(auditAgents(agentIds.map((agentId) => anEvent({ agentId })))).toEqual([
    'codex-orvane-tavra',
    'tax-helper',
    'Zoe',
  ])
})

// The unit is chosen before rounding, so 59,500 ms become "60 s" and not "1 min".
it.each([
  [800, 'under 1 s'],
  [1000, '1 s'],
  [59_499, '59 s'],
  [59_500, '60 s'],
  [60_000, '1 min'],
  [90_000, '2 min'],
])('says how long a run of %i ms took', (ms, text) => {
  expect(formatRunDuration(ms)).toBe(text)
})
