/*
 * Checks `shieldStatusSummary` without rendering anything: each case builds a snapshot, looks at
 * it from a fixed time and compares texts and figures. The cases go from the mode and the main
 * sentences to the locked state, the costs, the caps and the count of calls. `toMatchObject`
 * compares only the fields that a case names, so a change to another field of the summary goes
 * unnoticed there.
 */
import type { ShieldStatus } from '@orvane-tavra/desktop-bridge'
import { expect, it } from 'vitest'
import { splitShieldSnapshot } from '../model/shield-snapshot.ts'
import { aCall, aSnapshot, aTicket, at, DAY, MINUTE, NOW } from '../test/shield-records.ts'
import { shieldStatusSummary } from './shield-status-summary.ts'

const OPEN: ShieldStatus = { on: true, locked: false, accessOn: true }
/**
 * AI access is off here as in `PAUSED`, but the lock is looked at first, so the mode has to be
 * `locked`.
 */
const LOCKED: ShieldStatus = { on: true, locked: true, accessOn: false }
const PAUSED: ShieldStatus = { on: true, locked: false, accessOn: false, accessKeepOff: 'hour' }

/**
 * Its cap counts calls, so the 31 in `spentToday` are calls and not dollars. They must stay out of
 * every dollar sum below.
 */
const codex = aTicket({ id: 'codex', app: 'codex', dailyCap: { kind: 'requests', amount: 200 }, spentToday: 31 })
const ended = { expiresAt: at(-MINUTE) }
const warned = { warnings: [{ kind: 'env', name: 'ANTHROPIC_API_KEY' } as const] }
const GUARDING = 'They use your API keys through tavra and never see them.'

const summaryOf = (changes: Parameters<typeof aSnapshot>[0]) => shieldStatusSummary(aSnapshot(changes), NOW)

// Off gives zeros, since nothing can go through. Unknown gives dashes, and a missing `status`
// counts as unknown even though the desktop app is there.
it('says that Shield is off only where the desktop app says so', () => {
  const off = { mode: 'off', head: 'Shield is off.', apps: '0', calls: '0', spent: '$0.00' }
  expect(summaryOf({ status: { on: false } })).toMatchObject(off)
  const unknown = { mode: 'unknown', apps: '—', calls: '—', spent: '—' }
  expect(summaryOf({ available: false })).toMatchObject(unknown)
  expect(summaryOf({ status: null })).toMatchObject(unknown)
})

// In the second row the revoked Codex is neither counted nor named, while Orvane Code, which has
// only expired, is named for renewal. Where all access has ended the sentence about guarding is
// left out, but with no app at all it stays and says 0.
it.each([
  ['an app in use', [aTicket()], OPEN, 'Shield is on.', `Guarding 1 AI app. ${GUARDING}`],
  [
    'one app in use of three',
    [aTicket(), { ...codex, revokedAt: at(-DAY) }, aTicket({ app: 'orvane-code', ...ended })],
    OPEN,
    'Shield is on.',
    `Guarding 1 AI app. ${GUARDING} Access has ended for Orvane Code. Renew it in Connected apps.`,
  ],
  [
    'apps whose access a lock has ended',
    [aTicket(ended), { ...codex, ...ended }],
    OPEN,
    'Shield is on.',
    'Access has ended for OpenCode and Codex. Renew it in Connected apps.',
  ],
  ['no app', [], OPEN, 'Shield is on.', `Guarding 0 AI apps. ${GUARDING}`],
  [
    'an app that has a key of its own',
    [aTicket(warned), codex],
    OPEN,
    'Shield is on, with a warning.',
    'OpenCode can use its own key directly and skip Shield. Open Connected apps to see what to remove.',
  ],
  ['AI access off', [aTicket()], PAUSED, 'AI access is off.', 'No app can use your keys through tavra right now.'],
  [
    'AI access off, which doesn’t stop an app with a key of its own',
    [aTicket(warned)],
    PAUSED,
    'AI access is off.',
    'No app can use your keys through tavra right now. OpenCode can use its own key directly and skip Shield. Open Connected apps to see what to remove.',
  ],
])('says what is true with %s', (_what, apps, status, head, line) => {
  expect(summaryOf({ apps, status })).toMatchObject({ head, line })
})

// `next` and `appsSub` are decided apart. In the third row Codex is in use and gets named, while
// the expired OpenCode turns `next` to `apps`.
it.each([
  ['a first app', [], 'connect', 'None connected yet'],
  ['a renewal', [aTicket(ended), { ...codex, ...ended }], 'apps', 'OpenCode and Codex to renew'],
  ['a renewal of one app beside another', [codex, aTicket(ended)], 'apps', 'Codex'],
  ['nothing when all is well', [codex, aTicket()], null, 'Codex and OpenCode'],
])('leads the owner on to %s', (_where, apps, next, appsSub) => {
  expect(summaryOf({ apps })).toMatchObject({ next, appsSub })
})

// An empty list and `null` differ: the first is known to be 0, the second gives a dash. An app
// that had expired before the lock isn't counted, but still has to be renewed.
it.each([
  ['two apps', [aTicket(), codex], '2', 'To renew after you unlock'],
  ['an app whose access had ended before', [aTicket(ended)], '0', 'To renew after you unlock'],
  ['no app', [], '0', 'None connected yet'],
  ['nothing known of the apps, as after a start', null, '—', 'To renew after you unlock'],
])(
  'promises no access back while locked, and no figure that it doesn’t know, with %s',
  (_what, apps, count, appsSub) => {
    const summary = summaryOf({ status: LOCKED, activity: null, apps })
    expect(summary).toMatchObject({ mode: 'locked', apps: count, appsSub, calls: '—', spent: '—' })
    expect(summary.line).toContain('Each connected app has to be renewed after you unlock.')
  },
)

/**
 * `null` stands for a cost that isn't known, which differs from a cost of 0.
 */
const uncosted = aCall({ app: 'codex', costUsd: null })

// Beside a call of $0.40, one without a known cost leaves the sum at $0.40 and is told in
// `uncosted`. With no known cost at all the sum is a dash instead of $0.00. A refused call has no
// cost either, but isn't reported as unknown.
it.each([
  ['every cost is known', [aCall(), aCall()], '$0.80', ''],
  ['some costs are unknown', [aCall(), uncosted], '$0.40', '1 call without a known cost'],
  ['no cost is known', [uncosted, uncosted, uncosted], '—', '3 calls without a known cost'],
  ['all was refused', [aCall({ result: 'limit', costUsd: null })], '$0.00', ''],
  ['there was no call', [], '$0.00', ''],
  ['the calls are of yesterday', [aCall({ time: at(-DAY) })], '$0.00', ''],
])('adds up the costs of today when %s', (_when, activity, spent, uncosted) => {
  expect(summaryOf({ activity })).toMatchObject({ spent, uncosted })
})

const aCap = (amount: number, spentToday: number) => aTicket({ dailyCap: { kind: 'usd', amount }, spentToday })

// In the first row $1.00 and $0.20 of $4.00 and $1.00 make 1.2 of 5, which is 24 percent. In the
// second, 6 of 5 would be 120: the bar stops at 100, while the text keeps the true amounts.
it.each([
  [
    'adds up the apps with a dollar cap only',
    [aCap(4, 1), aCap(1, 0.2), codex],
    24,
    '$1.20 of $5.00 across all app caps',
  ],
  ['stops the bar at its end', [aCap(5, 6)], 100, '$6.00 of $5.00 across all app caps'],
  ['says that only calls are capped', [codex], 0, 'No dollar caps set'],
  ['leaves out an app whose access has ended', [{ ...aCap(5, 1), ...ended }], 0, 'No caps set'],
])('%s', (_what, apps, spentPct, spentSub) => {
  expect(summaryOf({ apps })).toMatchObject({ spentPct, spentSub })
})

it('counts the calls of today, and says when the last one was', () => {
  // Out of order on purpose: the call of yesterday comes first, so the last call must be found by
  // its time and not by its place in the list.
  const activity = [aCall({ time: at(-DAY) }), aCall({ time: at(-4 * MINUTE) }), aCall({ time: at(-9 * MINUTE) })]
  expect(summaryOf({ activity })).toMatchObject({ calls: '2', callsSub: 'Last call 4 minutes ago' })
  expect(summaryOf({ activity: [activity[0]!] })).toMatchObject({ calls: '0', callsSub: 'No calls yet today' })
})

it('counts no fewer calls than there were when the desktop app has forgotten the first ones of today', () => {
  // One thousand calls, of which the split takes the `cloud` one out of the local part. The 999
  // left cost $0.40 each, which makes $399.60. The plus marks both figures as the least there can
  // have been.
  const busy = [aCall({ app: 'cloud' }), ...Array.from({ length: 999 }, () => aCall())]
  const summaryAt = (now: number) => shieldStatusSummary(splitShieldSnapshot(aSnapshot({ activity: busy })).local, now)
  expect(summaryAt(NOW)).toMatchObject({ calls: '999+', spent: '$399.60+' })
  // A day later none of these calls is of today, so the zeros are exact and carry no plus.
  expect(summaryAt(NOW + DAY)).toMatchObject({ calls: '0', spent: '$0.00' })
})
