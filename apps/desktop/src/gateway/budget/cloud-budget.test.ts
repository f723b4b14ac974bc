/*
 * Checks the two limits of a cloud ticket, for a day and for its whole life, through the ledger's
 * own operations. Most tests start from aTicket(), hold amounts for calls, settle them, and
 * compare the sums in the results, the view and the file. A call counts under both limits while
 * its day lasts, and afterwards only the total can still change. Other tests start from rows
 * written by hand, to get states that the operations themselves would not leave behind.
 */
import { expect, it } from 'vitest'
import { createAsyncGatewayBudgetLedger } from './budget-ledger.ts'
import { aBudget, MONDAY, TUESDAY, WEDNESDAY } from './test/a-budget.ts'

/**
 * A cent in nano-dollars. Amounts below are in cents, so that they compare easily with the limits
 * of 100 and 150.
 */
const CENT = 10_000_000
const TICKET = { ownerId: 'ada', ticketId: 'ticket' }

/** A ledger with a ticket that may spend a dollar a day, and a dollar and a half in all. */
async function aTicket() {
  const { ledger, ...budget } = await aBudget()
  await ledger.configureCloud({ ...TICKET, day: MONDAY, dailyCents: 100, lifetimeCents: 150 })

  // The id has to begin with the day of the call, or the ledger throws. So the same short id on
  // another day is another call.
  const reserve = (id: string, cents: number, day: string = MONDAY) =>
    ledger.reserveCloud({ ...TICKET, day, operationId: `${day}:${id}`, amountNanos: cents * CENT })
  const settle = (id: string, cents: number, day: string = MONDAY, options = {}) =>
    ledger.settleCloud({ ...TICKET, day, operationId: `${day}:${id}`, actualNanos: cents * CENT }, options)
  const view = (day: string = MONDAY) => ledger.cloudView('ada', 'ticket', day)
  return { ...budget, ledger, reserve, settle, view }
}

it('holds a call under both limits or under none', async () => {
  const { reserve, view, stored } = await aTicket()
  expect(await reserve('a', 60)).toEqual({
    ok: true,
    operationId: `${MONDAY}:a`,
    spentTodayNanos: 60 * CENT,
    spentTotalNanos: 60 * CENT,
  })
  // A known id is refused before any limit is looked at, though one cent more would fit under
  // both.
  expect(await reserve('a', 1)).toMatchObject({ reason: 'operation_replayed' })
  expect(view(TUESDAY)).toMatchObject({ spentTodayNanos: 0, spentTotalNanos: 60 * CENT })

  const total = { spentTodayNanos: 60 * CENT, spentTotalNanos: 120 * CENT }
  expect(await reserve('a', 60, TUESDAY)).toMatchObject({ ok: true, ...total })
  const before = await stored()
  const refusal = { ok: false, operationId: `${TUESDAY}:b`, reason: 'spend_cap_reached' }
  // This would break both limits, with 110 of 100 for the day and 170 of 150 in all. The daily one
  // is checked first, so it gives the reason.
  expect(await reserve('b', 50, TUESDAY)).toEqual(refusal)
  // On a new day, 50 fits under the daily limit, and only the total of 170 is too much.
  expect(await reserve('b', 50, WEDNESDAY)).toMatchObject({ reason: 'lifetime_limit_reached' })
  expect(await reserve('b', 1, MONDAY)).toMatchObject({ reason: 'backward_budget_day' })
  expect(await stored()).toEqual(before)
  expect(view(TUESDAY)).toEqual({ dailyLimitNanos: 100 * CENT, lifetimeLimitNanos: 150 * CENT, ...total })
  // Reaching a limit exactly is allowed: 120 and 30 make 150.
  expect(await reserve('b', 30, WEDNESDAY)).toMatchObject({ ok: true, spentTotalNanos: 150 * CENT })
})

it('lowers both to what a call has cost, as long as its day lasts', async () => {
  const { reserve, settle, view } = await aTicket()
  await reserve('a', 40)
  const spent = { spentTodayNanos: 15 * CENT, spentTotalNanos: 15 * CENT }
  expect(await settle('a', 15)).toEqual({ ok: true, operationId: `${MONDAY}:a`, chargedNanos: 15 * CENT, ...spent })
  expect(await settle('a', 0)).toEqual({ ok: false, operationId: `${MONDAY}:a`, reason: 'operation_settled' })

  await reserve('late', 40)
  await reserve('a', 1, TUESDAY)
  // The call on Tuesday has replaced Monday's calls in both rows, so this one is no longer known.
  // Without inFull nothing is handed back, and its whole hold stays spent: 15 + 40 + 1 = 56.
  expect(await settle('late', 0)).toMatchObject({ ok: false, reason: 'operation_unknown' })
  expect(view()).toMatchObject({ spentTotalNanos: 56 * CENT })
})

it('counts in the total what a call has cost beyond its hold, also after the first call of the next day', async () => {
  const { ledger, reserve, view } = await aTicket()
  // It has to say what was held, since the rows have forgotten it. Without heldNanos, the ledger
  // takes the hold to be equal to the cost and adds nothing.
  const settleInFull = (id: string, cents: number) => {
    const operation = { ...TICKET, day: MONDAY, operationId: `${MONDAY}:${id}` }
    return ledger.settleCloud({ ...operation, actualNanos: cents * CENT, heldNanos: 10 * CENT }, { inFull: true })
  }
  for (const id of ['a', 'b', 'c']) await reserve(id, 10)
  await reserve('d', 5, TUESDAY)
  await settleInFull('a', 30)
  // A call that cost less than its hold gives nothing back once its day is over. The total was 35
  // with all holds, the first call added 20, and this one adds 0 instead of -9.
  await settleInFull('b', 1)
  expect(view(TUESDAY)).toMatchObject({ spentTodayNanos: 5 * CENT, spentTotalNanos: 55 * CENT })
  // This is 490 more than was held, but only 95 are left of the total, which stops at its limit.
  await settleInFull('c', 500)
  expect(view(TUESDAY)).toMatchObject({ spentTotalNanos: 150 * CENT })
})

it('counts in full under each limit what a call has cost, until nothing is left of it', async () => {
  const { reserve, settle, view } = await aTicket()
  const inFull = { inFull: true }
  await reserve('a', 10)
  // The day counts only 100 of the 120, as its limit allows no more. The total has room for all of
  // it, and chargedNanos is what counts there.
  const today = { chargedNanos: 120 * CENT, spentTodayNanos: 100 * CENT, reached: 'spend_cap_reached' }
  expect(await settle('a', 120, MONDAY, inFull)).toMatchObject(today)
  expect(await reserve('b', 1)).toMatchObject({ reason: 'spend_cap_reached' })
  await reserve('b', 10, TUESDAY)
  // The total stood at 130 with a hold of 10. Without the hold, 30 are left of 150, so only 30 of
  // the 40 count in all, while the day counts all 40.
  const inTotal = { chargedNanos: 30 * CENT, spentTodayNanos: 40 * CENT, reached: 'lifetime_limit_reached' }
  expect(await settle('b', 40, TUESDAY, inFull)).toMatchObject(inTotal)
  expect(view(WEDNESDAY)).toMatchObject({ spentTotalNanos: 150 * CENT })
  expect(await reserve('c', 1, WEDNESDAY)).toMatchObject({ reason: 'lifetime_limit_reached' })
})

it('takes any number of calls a day, which leave room for others', async () => {
  // Settled calls are merged into one, so each row of the busy ticket holds at most that one and
  // an open call. That is 2 in a row and 4 in both. Unmerged, the third call would be refused. At
  // the end the busy ticket keeps 2 and the other one adds 2, which is still within 5.
  const { ledger } = await aBudget({ maxOperations: 2, maxTotalOperations: 5 })
  for (const ticketId of ['busy', 'other']) {
    await ledger.configureCloud({ ownerId: 'ada', ticketId, day: MONDAY, dailyCents: 100, lifetimeCents: 100 })
  }
  const call = { ownerId: 'ada', ticketId: 'busy', day: MONDAY }
  for (let calls = 1; calls <= 9; calls++) {
    const operationId = `${MONDAY}:${calls}`
    expect(await ledger.reserveCloud({ ...call, operationId, amountNanos: 5 })).toMatchObject({ ok: true })
    const spent = { spentTodayNanos: 2 * calls, spentTotalNanos: 2 * calls }
    expect(await ledger.settleCloud({ ...call, operationId, actualNanos: 2 })).toMatchObject({ ok: true, ...spent })
  }
  const reservation = { ...call, ticketId: 'other', operationId: `${MONDAY}:a`, amountNanos: 1 }
  expect(await ledger.reserveCloud(reservation)).toMatchObject({ ok: true })
})

it('gives a ticket its limits once, and takes them back only from one that was never used', async () => {
  const { ledger, reserve, settle, view, stored } = await aTicket()
  const again = { ...TICKET, day: MONDAY, dailyCents: 900, lifetimeCents: 900 }
  expect(await ledger.configureCloud(again)).toEqual({ ok: true, created: false })
  expect(view()).toMatchObject({ dailyLimitNanos: 100 * CENT })
  expect(await ledger.discardCloud(TICKET)).toEqual({ ok: true, discarded: true })
  expect(await ledger.discardCloud(TICKET)).toEqual({ ok: false, reason: 'budget_policy_missing' })
  expect(await stored()).toEqual([])
  expect(await reserve('a', 1)).toMatchObject({ reason: 'budget_policy_missing' })

  expect(await ledger.configureCloud(again)).toEqual({ ok: true, created: true })
  await reserve('a', 1)
  await settle('a', 0)
  // Nothing is spent after a settlement of zero, but the row still has the call, and that alone
  // makes the ticket a used one.
  expect(await ledger.discardCloud(TICKET)).toEqual({ ok: false, reason: 'cloud_budget_in_use' })
})

it('takes back the limits of a ticket that only the file knows of', async () => {
  const { ledger, transact, stored } = await aTicket()
  // Nothing of the file has been read yet.
  expect(await createAsyncGatewayBudgetLedger({ transact }).discardCloud(TICKET)).toMatchObject({ ok: true })
  expect(await stored()).toEqual([])
  expect(await ledger.discardCloud(TICKET)).toMatchObject({ reason: 'budget_policy_missing' })
})

const held = (id: string, cents: number) => ({ id: `${MONDAY}:${id}`, reservedNanos: cents * CENT, settled: false })

/**
 * What was spent is given apart from the calls, since a lifetime row may have spent more than its
 * calls add up to. In a daily row the two must be equal, or the file counts as damaged.
 */
function aRow(scope: 'daily' | 'lifetime', spentCents: number, ...operations: object[]) {
  const row = { ...TICKET, app: 'cloud', day: MONDAY, kind: 'cloud', scope, limitNanos: 100 * CENT, policyRevision: 1 }
  return { ...row, spentNanos: spentCents * CENT, operations }
}

it('grants nothing to a ticket that has lost one of its limits', async () => {
  const rows = [aRow('daily', 0)]
  const { ledger, stored } = await aBudget({ rows })
  const again = { ...TICKET, day: MONDAY, dailyCents: 100, lifetimeCents: 100 }
  // A fresh pair would start at zero and so forget what the lost row had counted. The ticket stays
  // without a budget, and the remaining row stays as it is.
  expect(await ledger.configureCloud(again)).toEqual({ ok: false, reason: 'budget_state_full' })
  const call = { ...TICKET, day: MONDAY, operationId: `${MONDAY}:a` }
  expect(await ledger.reserveCloud({ ...call, amountNanos: 1 })).toMatchObject({ reason: 'budget_policy_missing' })
  expect(await ledger.settleCloud({ ...call, actualNanos: 1 })).toMatchObject({ reason: 'operation_unknown' })
  expect(await ledger.discardCloud(TICKET)).toMatchObject({ reason: 'budget_policy_missing' })
  expect(ledger.cloudView('ada', 'ticket', MONDAY)).toBeUndefined()
  expect(await stored()).toEqual(rows)
})

it('goes on when the two limits of a ticket know of different calls', async () => {
  const daily = aRow('daily', 12, held('a', 5), held('b', 7))
  const lifetime = aRow('lifetime', 90, held('a', 3), held('c', 1))
  const { ledger } = await aBudget({ rows: [daily, lifetime] })
  const call = (id: string) => ({ ...TICKET, day: MONDAY, operationId: `${MONDAY}:${id}` })
  // An id that only one of the rows knows is enough for a replay. To settle a call, both must
  // still hold it, so "b" is refused next.
  expect(await ledger.reserveCloud({ ...call('c'), amountNanos: 1 })).toMatchObject({ reason: 'operation_replayed' })
  expect(await ledger.settleCloud({ ...call('b'), actualNanos: 0 })).toMatchObject({ reason: 'operation_settled' })
  // A charge of more than was held for the ticket's whole life would raise that.
  const charged = { chargedNanos: 3 * CENT, spentTodayNanos: 10 * CENT, spentTotalNanos: 90 * CENT }
  // The smallest of 5, 3 and 5 counts under both limits. The day goes from 12 to 10, as 3 replace
  // 5, and the total stays at 90, as 3 replace 3.
  expect(await ledger.settleCloud({ ...call('a'), actualNanos: 5 * CENT })).toMatchObject(charged)
  expect(ledger.faulted).toBe(false)
})

const policy = { ...TICKET, day: MONDAY, dailyCents: 1, lifetimeCents: 1 }
const call = { ...TICKET, day: MONDAY, operationId: `${MONDAY}:a` }

// All of these are thrown before the rows are touched, unlike a refusal, which is returned with a
// reason. An amount to hold must be at least 1, while a cost may be zero but not negative.
it.each<[string, 'configureCloud' | 'discardCloud' | 'reserveCloud' | 'settleCloud', object, string]>([
  ['a limit of nothing', 'configureCloud', { ...policy, dailyCents: 0 }, 'policy'],
  ['no limit for its life', 'configureCloud', { ...policy, lifetimeCents: undefined }, 'policy'],
  ['an id with a dot', 'discardCloud', { ...TICKET, ticketId: 'a.b' }, 'policy'],
  ['an amount of nothing', 'reserveCloud', { ...call, amountNanos: 0 }, 'reservation'],
  ['a call of another day', 'reserveCloud', { ...call, operationId: `${TUESDAY}:a`, amountNanos: 1 }, 'reservation'],
  ['a negative cost', 'settleCloud', { ...call, actualNanos: -1 }, 'settlement'],
])('refuses %s at once, and goes on', async (_what, operation, input, subject) => {
  const { ledger, reserve } = await aTicket()
  await expect(ledger[operation](input as never)).rejects.toMatchObject({ code: `invalid_budget_${subject}` })
  expect(await reserve('a', 1)).toMatchObject({ ok: true })
})
