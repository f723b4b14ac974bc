/*
 * Checks what a full budget gives up, and in which order, when a change needs more room. The rows
 * are written by hand and handed to aBudget with one bound set to exactly what they take up, so
 * the next change must either free something or be refused. What the ledger answers shows whether
 * there was room, and what is then stored or still counted shows who paid for it. The days matter
 * most: rows of the change's own day keep their calls, those of earlier days may lose them.
 */
import { expect, it } from 'vitest'
import { ADA, aBudget, MONDAY, TUESDAY } from './test/a-budget.ts'

/** Calls as the file holds them, each of a nano-dollar. The last one isn't settled. */
function spent(day: string, calls: number) {
  const operations = Array.from({ length: calls }, (_, n) => {
    // Padding keeps the ids in the same order as text and as numbers. The stored calls are sorted
    // by id, so a comparison with these rows would otherwise fail from ten calls on.
    return { id: `${day}:${String(n).padStart(3, '0')}`, reservedNanos: 1, settled: n < calls - 1 }
  })
  return { spentNanos: calls, policyRevision: 1, operations }
}

function moneyRow(ownerId: string, day: string, calls: number) {
  return { ownerId, app: 'opencode', day, kind: 'usd', limitCents: 1, ...spent(day, calls) }
}

function requestRow(ownerId: string, day: string, calls: number) {
  const operations = spent(day, calls).operations.map(({ id }) => id)
  // The count may be above the limit of 9, as with 40 calls below. Reading the file only checks
  // that the count matches the number of ids.
  return { ownerId, app: 'codex', day, count: calls, limit: 9, policyRevision: 1, operations }
}

function ticketRows(ticketId: string, day: string, calls: number) {
  const row = { ownerId: 'ada', app: 'cloud', ticketId, day, kind: 'cloud' }
  const use = { limitNanos: 10_000_000, ...spent(day, calls) }
  return [
    { ...row, scope: 'daily', ...use },
    { ...row, scope: 'lifetime', ...use },
  ]
}

type Ledger = Awaited<ReturnType<typeof aBudget>>['ledger']
const call = { ownerId: 'ada', day: TUESDAY, operationId: `${TUESDAY}:a` }

/**
 * Each case has the change, and the reason it is refused with when no room can be made. A cap of
 * 10 takes just one byte more than a 9, which is enough in a file that is full to the byte. The
 * order counts: a later test skips the first three, which add no call.
 */
const growing: [string, (ledger: Ledger) => Promise<{ ok: boolean }>, string][] = [
  ['a new app', (ledger) => ledger.configure({ ...ADA, app: 'cline', day: TUESDAY, limit: 5 }), 'budget_state_full'],
  [
    'a higher cap',
    (ledger) => ledger.configure({ ...ADA, day: TUESDAY, limit: 10 }, { replace: true }),
    'budget_state_full',
  ],
  [
    'a cap of money',
    (ledger) => ledger.configure({ ...ADA, day: TUESDAY, kind: 'usd', cents: 1 }, { replace: true }),
    'budget_state_full',
  ],
  ['a call', (ledger) => ledger.reserve({ ...call, app: 'codex', expectedRevision: 1 }), 'operation_capacity'],
  [
    'a call that costs money',
    (ledger) => ledger.reserve({ ...call, app: 'opencode', expectedRevision: 1, amountNanos: 1 }),
    'operation_capacity',
  ],
  [
    'a new ticket',
    (ledger) =>
      ledger.configureCloud({ ownerId: 'ada', ticketId: 'new', day: TUESDAY, dailyCents: 1, lifetimeCents: 1 }),
    'budget_state_full',
  ],
  [
    'a ticket’s call',
    (ledger) => ledger.reserveCloud({ ...call, ticketId: 'ticket', amountNanos: 1 }),
    'operation_capacity',
  ],
]

/** What Ada has: an app of each kind and a ticket, none of them used on Tuesday. */
const unused = [...ticketRows('ticket', TUESDAY, 0), requestRow('ada', TUESDAY, 0), moneyRow('ada', TUESDAY, 0)]

it.each(growing)('lets %s take the room of the day before, and not that of today', async (_what, grow, reason) => {
  for (const busy of [[moneyRow('bob', MONDAY, 9)], [requestRow('bob', MONDAY, 40)], ticketRows('busy', MONDAY, 9)]) {
    const rows = [...unused, ...busy]
    // The file is full to the byte. For n rows, fits() adds n + 1 for brackets and commas to their
    // lengths, which is just the length of this JSON.
    const { ledger } = await aBudget({ rows, maxBytes: JSON.stringify(rows).length })
    expect(await grow(ledger)).toMatchObject({ ok: true })
  }
  // Bob's calls are of the same day as the change now, so no step may touch them. The refused
  // change must leave the rows as they were.
  const rows = [...unused, moneyRow('bob', TUESDAY, 9)]
  const { ledger, stored } = await aBudget({ rows, maxBytes: JSON.stringify(rows).length })
  expect(await grow(ledger)).toMatchObject({ ok: false, reason })
  expect(await stored()).toEqual(rows)
})

// Of all the cases, only those that add a call remain. Bob's two calls fill the bound of 2, and
// they go because Monday is over.
it.each(growing.slice(3).filter(([what]) => what !== 'a new ticket'))(
  'lets %s take the place of earlier ones when there may be no more',
  async (_what, grow) => {
    const rows = [...unused, requestRow('bob', MONDAY, 2)]
    const { ledger } = await aBudget({ rows, maxTotalOperations: 2 })
    expect(await grow(ledger)).toMatchObject({ ok: true })
  },
)

it.each([
  ['the day after', TUESDAY],
  ['a day far ahead, by a wrong clock', '2099-01-01'],
])('takes nothing that still counts for somebody else when it makes room on %s', async (_what, day) => {
  const rows = [...ticketRows('busy', MONDAY, 9), moneyRow('ada', MONDAY, 9), requestRow('bob', MONDAY, 0)]
  // Making one call of the eight settled ones in each busy row already frees enough for Bob's
  // short id. So makeRoom stops after its first step, also in 2099, when its last step would
  // remove the ticket as long ended.
  const { ledger, stored } = await aBudget({ rows, maxBytes: JSON.stringify(rows).length })
  const reservation = { ownerId: 'bob', app: 'codex', day, operationId: `${day}:a`, expectedRevision: 1 } as const
  expect(await ledger.reserve(reservation)).toMatchObject({ ok: true })
  expect(JSON.stringify(await stored()).length).toBeLessThan(JSON.stringify(rows).length)

  // Call 008 is the ninth and the only open one. It must have survived on its own, and handing
  // back its single nano-dollar leaves 8 of 9.
  const open = { ownerId: 'ada', day: MONDAY, operationId: `${MONDAY}:008`, actualNanos: 0 }
  expect(await ledger.settle({ ...open, app: 'opencode' })).toMatchObject({ ok: true, spentNanos: 8 })
  const spentByTicket = { spentTodayNanos: 8, spentTotalNanos: 8 }
  expect(await ledger.settleCloud({ ...open, ticketId: 'busy' })).toMatchObject({ ok: true, ...spentByTicket })
})

it('takes the calls of the last day only when those before it aren’t enough', async () => {
  const rows = [requestRow('ada', '2026-03-01', 2), requestRow('bob', MONDAY, 2), requestRow('cyd', TUESDAY, 0)]
  // Four calls fill the bound. The first new one makes five, so Ada's two of the 1st of March go
  // and three are left. The second fits as the fourth. The third makes five again, and now only
  // Bob's two of the last day can go.
  const { ledger } = await aBudget({ rows, maxTotalOperations: 4 })
  const reserve = (id: string) =>
    ledger.reserve({ ...call, ownerId: 'cyd', app: 'codex', operationId: `${TUESDAY}:${id}`, expectedRevision: 1 })
  await reserve('a')
  await reserve('b')
  expect(ledger.used('bob', 'codex', MONDAY)).toBe(2)
  expect(await reserve('c')).toMatchObject({ ok: true })
  expect(ledger.used('bob', 'codex', MONDAY)).toBe(0)
})

it('forgets tickets that were last used over 31 days ago when nothing else is left, each with both its rows', async () => {
  const [orphan] = ticketRows('orphan', '2026-01-29', 0)
  const [early, late] = [ticketRows('torn', '2026-01-29', 1), ticketRows('torn', MONDAY, 1)]
  const [recent, gone] = [ticketRows('recent', '2026-01-30', 2), ticketRows('gone', '2026-01-29', 2)]
  const rows = [...gone, orphan!, ...recent, early[0]!, late[1]!]
  // Seven rows fill the bound, and two more are needed. Only the last step removes rows: both of
  // "gone" and the single one of "orphan", which leaves six. The 30th of January is exactly 31
  // days back, so "recent" stays. So does "torn", as one of its rows was used on Monday.
  const { ledger, stored } = await aBudget({ rows, maxRows: rows.length })
  const policy = { ownerId: 'ada', ticketId: 'new', day: MONDAY, dailyCents: 1, lifetimeCents: 1 }
  expect(await ledger.configureCloud(policy)).toEqual({ ok: true, created: true })

  const left = (await stored()).map(({ ticketId, scope }: Record<string, string>) => `${ticketId} ${scope}`)
  expect(left).toEqual(['new', 'recent', 'torn'].flatMap((id) => [`${id} daily`, `${id} lifetime`]))
  // What a ticket has spent in its life outlasts its calls.
  expect(ledger.cloudView('ada', 'recent', MONDAY)).toMatchObject({ spentTotalNanos: 2 })
})
