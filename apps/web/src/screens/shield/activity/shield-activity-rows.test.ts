/*
 * Checks how logged calls become rows, filter choices and a summary line. Cases pass sample calls
 * through `rowsOf`, which pins the present to `NOW`, so what counts as today doesn't hang on when
 * the tests run. Times that are expected as clock text are built from local dates, because the
 * formatter uses the time zone of the machine.
 */
import { expect, it } from 'vitest'
import { aCall, at, DAY, MINUTE, NOW } from '../test/shield-records.ts'
import { clockTime, shieldActivityRows } from './shield-activity-rows.ts'

const rowsOf = (calls: Parameters<typeof shieldActivityRows>[0], filter = 'all') =>
  shieldActivityRows(calls, filter, NOW)

/** The time as the owner's clock shows it. */
const localTime = (hours: number, minutes: number) => new Date(2025, 11, 30, hours, minutes).toISOString()

// A text that is no date parses to NaN and has to give an empty text, where the formatter alone
// would throw.
it.each([
  [localTime(14, 41), '2:41 pm'],
  [localTime(0, 5), '12:05 am'],
  ['soon', ''],
])('writes the time %s as "%s"', (time, text) => {
  expect(clockTime(time)).toBe(text)
})

it('lists the newest call first, and gives those of other days their date', () => {
  const today = aCall()
  // The calls go in as oldest, middle, newest, so the expected order can only come from sorting.
  // The year is shown because `NOW` lies in another year than 2025.
  const { rows } = rowsOf([aCall({ time: localTime(14, 41) }), aCall({ time: at(-9 * MINUTE), app: 'codex' }), today])
  expect(rows.map(({ app, date, time }) => [app, date, time])).toEqual([
    ['OpenCode', '', clockTime(today.time)],
    ['Codex', '', clockTime(at(-9 * MINUTE))],
    ['OpenCode', '30 December 2025', '2:41 pm'],
  ])
})

// `toString` is a name that plain objects inherit, so this row catches a lookup that takes an
// inherited member for a known result.
it.each([
  ['ok', 'OK', 'ok', ''],
  ['locked', 'STOPPED', 'neutral', ''],
  ['limit', 'DAILY LIMIT REACHED', 'danger', 'This app reached its daily cap.'],
  ['refused', 'REFUSED', 'danger', ''],
  ['toString', 'REFUSED', 'danger', ''],
])('shows the result "%s" as %s', (result, tag, tone, why) => {
  expect(rowsOf([aCall({ result })]).rows).toMatchObject([{ result: tag, tone, why }])
})

// Zero is a known cost, while null and undefined are unknown ones. A check for truthiness would
// wrongly give zero the dash.
it.each([
  [0, '$0.00'],
  [0.4, '$0.40'],
  [null, '—'],
  [undefined, '—'],
])('shows a cost of %s as %s', (costUsd, cost) => {
  expect(rowsOf([aCall({ costUsd })]).rows).toMatchObject([{ cost }])
})

// `cline` is left out of the choices, yet its call still counts among the four under `all`. `zed`
// stays a choice and shows its bare id as label.
it('filters by the apps that have made calls, but for one that Shield can’t connect', () => {
  const calls = ['opencode', 'cline', 'zed', 'codex'].map((app) => aCall({ app }))
  const { agents, filter, rows } = rowsOf(calls, 'codex')
  expect(agents.map(({ value, label }) => `${value} ${label}`)).toEqual(['codex Codex', 'opencode OpenCode', 'zed zed'])
  expect([filter, rows.length]).toEqual(['codex', 1])
  expect(rowsOf(calls).rows).toHaveLength(4)
  // Its calls have left the log meanwhile.
  expect(rowsOf(calls, 'orvane-code')).toMatchObject({ filter: 'all', rows: { length: 4 } })
})

// The call of a day ago isn't counted. One without a known cost counts as a call but adds nothing
// to the sum: two calls, still $0.40.
it.each([
  ['nothing', [], 'Nothing has gone through Shield yet.'],
  ['the calls of today', [aCall(), aCall({ time: at(-DAY) })], 'Today: 1 call, $0.40 spent. Newest first.'],
  [
    'calls that have cost more than is known',
    [aCall(), aCall({ costUsd: null })],
    'Today: 2 calls, $0.40 spent, 1 call without a known cost. Newest first.',
  ],
])('sums up %s', (_what, calls, summary) => {
  expect(rowsOf(calls).summary).toBe(summary)
})
