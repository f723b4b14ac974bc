/*
 * Takes the budget ledger through a call's whole course: `configure` sets a cap, `reserve` counts
 * a call or holds money for it, and `settle` replaces the hold by what the call has cost. A cap
 * counts either requests or money, and much of what is tested here is what happens when one kind
 * gives way to the other, or one day to the next. Refusals are answers with `ok: false` and a
 * reason, whereas malformed input rejects with a code. Tests go through the helpers of `anApp`,
 * which fill in the owner, the app, the day and the current revision.
 */
import { expect, it } from 'vitest'
import { ADA, aBudget, MONDAY, TUESDAY } from './test/a-budget.ts'

/**
 * Amounts are whole nano-dollars, so a cent is ten million of them and sums stay exact.
 */
const CENT = 10_000_000
const DOLLAR = 100 * CENT

/** A ledger in which Ada's app has a cap, with calls that are made on Monday unless another day is given. */
async function anApp(cap: { kind: 'usd'; cents: number } | { limit: number }, bounds = {}) {
  // What `aBudget` returns beside the ledger, such as `stored`, is passed on to the tests.
  const { ledger, ...budget } = await aBudget(bounds)
  await ledger.configure({ ...ADA, day: MONDAY, ...cap })

  function reserve(id: string, amountNanos?: number, day: string = MONDAY) {
    // Read afresh for each call, so that a reservation isn't refused as stale after a test has
    // changed the cap. Tests of stale revisions call the ledger directly.
    const expectedRevision = ledger.revision(ADA.ownerId, ADA.app)!
    // An id has to begin with its own day, or the ledger refuses it. That also lets the same short
    // id be used again on another day.
    return ledger.reserve({ ...ADA, day, operationId: `${day}:${id}`, expectedRevision, amountNanos })
  }
  function settle(id: string, actualNanos: number, day: string = MONDAY, options = {}) {
    return ledger.settle({ ...ADA, day, operationId: `${day}:${id}`, actualNanos }, options)
  }
  function replaceCap(to: { kind: 'usd'; cents: number } | { limit: number }, day: string = MONDAY) {
    // Without `replace`, an existing cap would be kept and merely returned.
    return ledger.configure({ ...ADA, day, ...to }, { replace: true })
  }
  const used = (day: string = MONDAY) => ledger.used(ADA.ownerId, ADA.app, day)
  return { ...budget, ledger, reserve, settle, replaceCap, used }
}

it('counts the calls of a day up to the cap, and each only once', async () => {
  const { ledger, reserve, used } = await anApp({ limit: 2 })
  const row = { policyRevision: 1, limit: 2 }
  expect(await reserve('b')).toEqual({ ok: true, operationId: `${MONDAY}:b`, ...row, count: 1 })
  // The replay is refused although one call is still left, and the count stays at 1.
  expect(await reserve('b')).toMatchObject({ ok: false, reason: 'operation_replayed', count: 1 })
  expect(await reserve('a')).toMatchObject({ ok: true, count: 2 })
  const refusal = { ok: false, operationId: `${MONDAY}:c`, ...row, count: 2, reason: 'budget_exhausted' }
  expect(await reserve('c')).toEqual(refusal)
  // The ids come back sorted: `b` was reserved first, but `a` stands before it.
  expect(ledger.operations('ada', 'codex', MONDAY)).toEqual([`${MONDAY}:a`, `${MONDAY}:b`])

  expect(used(TUESDAY)).toBe(0)
  expect(await reserve('a', undefined, TUESDAY)).toMatchObject({ ok: true, count: 1 })
  // The row has moved on to Tuesday, so a call dated Monday can't be counted any more. The count
  // in the answer is Tuesday's.
  expect(await reserve('c')).toMatchObject({ ok: false, reason: 'backward_budget_day', count: 1 })
  // For a clock that was set back, the later day's calls count too.
  expect([used(MONDAY), used(TUESDAY)]).toEqual([1, 1])
})

it('lets calls hold a cap to its last nano-dollar, and not one more', async () => {
  const { reserve, stored } = await anApp({ kind: 'usd', cents: 1 })
  // Kept to prove that refused reservations leave nothing in the file.
  const before = await stored()
  const row = { kind: 'usd', policyRevision: 1, spentNanos: 0, limitCents: 1 }
  const refusal = { ok: false, operationId: `${MONDAY}:a`, ...row, reason: 'spend_cap_reached' }
  expect(await reserve('a', CENT + 1)).toEqual(refusal)
  expect(await reserve('a', Number.MAX_SAFE_INTEGER)).toEqual(refusal)
  expect(await stored()).toEqual(before)
  // The cap itself may be held in full. After that a single nano-dollar is too much.
  expect(await reserve('a', CENT)).toEqual({ ok: true, operationId: `${MONDAY}:a`, ...row, spentNanos: CENT })
  expect(await reserve('b', 1)).toMatchObject({ ok: false, reason: 'spend_cap_reached', spentNanos: CENT })
})

it('charges what a call has cost, once, and never more than was held for it', async () => {
  const { ledger, reserve, settle } = await anApp({ kind: 'usd', cents: 100 })
  await reserve('a', 30 * CENT)
  await reserve('b', 5 * CENT)
  // `a` held 30 cents and cost 12, and `b` still holds 5, so 17 are spent.
  const [chargedNanos, spentNanos] = [12 * CENT, 17 * CENT]
  const answer = { ok: true, operationId: `${MONDAY}:a`, chargedNanos, spentNanos, limitCents: 100 }
  expect(await settle('a', 12 * CENT)).toEqual(answer)
  // If a second settling counted, it could bring the charge of 12 cents down to nothing.
  expect(await settle('a', 0)).toEqual({ ok: false, operationId: `${MONDAY}:a`, reason: 'operation_settled' })
  // Without `inFull` the charge stops at the 5 cents held for `b`, although it cost 9. The sum
  // stays at 17.
  expect(await settle('b', 9 * CENT)).toMatchObject({ chargedNanos: 5 * CENT, spentNanos })
  expect(await settle('c', 0)).toMatchObject({ ok: false, reason: 'operation_unknown' })
  // Once a call is settled, `reservedNanos` is what it was charged, no longer what was held: 12
  // cents for `a`, not 30.
  expect(ledger.operations('ada', 'codex', MONDAY)).toEqual([
    { id: `${MONDAY}:a`, reservedNanos: 12 * CENT, settled: true },
    { id: `${MONDAY}:b`, reservedNanos: 5 * CENT, settled: true },
  ])

  await reserve('c', CENT)
  // Tuesday begins with an empty row, so only the cent of `d` is spent. The open hold of `c` went
  // with Monday, which is why it can't be settled afterwards.
  expect(await reserve('d', CENT, TUESDAY)).toMatchObject({ ok: true, spentNanos: CENT })
  expect(await settle('c', 0)).toMatchObject({ ok: false, reason: 'operation_unknown' })
})

it('counts in full what a call has cost beyond what was held, until nothing is left of the cap', async () => {
  const { reserve, settle, used } = await anApp({ kind: 'usd', cents: 100 })
  const inFull = { inFull: true }
  for (const id of ['a', 'b', 'other']) await reserve(id, 20 * CENT)
  // The charge may exceed the 20 cents held, as the sum is now 50 + 20 + 20 = 90 cents, below the
  // cap.
  expect(await settle('a', 50 * CENT, MONDAY, inFull)).toMatchObject({ chargedNanos: 50 * CENT })
  // `b` is charged the cap less what `a` was charged, 100 − 50 = 50 cents, and the 20 that `other`
  // still holds don't lessen it. With a charge of only 30, the 20 handed back below would make
  // room for new calls.
  const reached = { chargedNanos: 50 * CENT, reached: 'spend_cap_reached' }
  expect(await settle('b', 900 * CENT, MONDAY, inFull)).toMatchObject(reached)
  // What another call hands back leaves no room again.
  expect(await settle('other', 0, MONDAY, inFull)).not.toHaveProperty('reached')
  expect(used()).toBe(100 * CENT)
  expect(await reserve('next', 1)).toMatchObject({ reason: 'spend_cap_reached' })
})

it('goes on when the file has no room for the longer number of a dear call', async () => {
  const before = await anApp({ kind: 'usd', cents: 100 })
  await before.reserve('a', 1)
  // The first ledger only serves to measure: the bound is the size of a file in which the amount
  // has one digit. 50 cents are 500,000,000 nano-dollars, nine digits, which no longer fit.
  const maxBytes = JSON.stringify(await before.stored()).length
  const { ledger, reserve, settle, used } = await anApp({ kind: 'usd', cents: 100 }, { maxBytes })
  await reserve('a', 1)
  expect(await settle('a', 50 * CENT, MONDAY, { inFull: true })).toMatchObject({ reason: 'operation_capacity' })
  // The write is refused before it can do harm, so the ledger isn't faulted and the hold of one
  // nano-dollar remains.
  expect([ledger.faulted, used()]).toEqual([false, 1])
})

it('keeps the cap of an app that connects again, until it is replaced', async () => {
  const { ledger, reserve, replaceCap } = await anApp({ limit: 5 })
  const row = { ok: true, policyRevision: 1, count: 0, limit: 5 }
  // The answer describes the cap in force, five requests, and not the one asked for.
  expect(await ledger.configure({ ...ADA, day: MONDAY, kind: 'usd', cents: 900 })).toEqual(row)
  // Replacing a cap by an equal one changes nothing, so the revision stays at 1 and calls under
  // way don't become stale.
  expect(await replaceCap({ limit: 5 })).toEqual(row)
  expect(ledger.cap('ada', 'codex')).toEqual({ kind: 'requests', limit: 5 })

  // A call that was prepared under the first cap and arrives after the change.
  const late = { ...ADA, day: MONDAY, operationId: `${MONDAY}:a`, expectedRevision: 1 }
  expect(await replaceCap({ limit: 6 })).toEqual({ ...row, limit: 6, policyRevision: 2 })
  expect(await ledger.reserve(late)).toMatchObject({ ok: false, reason: 'stale_policy_revision', policyRevision: 2 })
  expect(await reserve('a')).toMatchObject({ ok: true })
  // An amount of money means nothing to a cap that counts requests.
  expect(await reserve('b', CENT)).toMatchObject({ ok: false, reason: 'budget_kind_mismatch' })
})

it('counts a whole cap of money as spent after calls whose cost nobody knows', async () => {
  const { ledger, reserve, replaceCap, used } = await anApp({ limit: 5 })
  // Its id is the one that the ledger itself will use.
  await reserve('carried_request_cap')
  // One request was made, and its cost is unknown. So the new cap of 500 cents starts out fully
  // spent, at 5 dollars.
  const changed = { ok: true, kind: 'usd', policyRevision: 2, spentNanos: 5 * DOLLAR, limitCents: 500 }
  expect(await replaceCap({ kind: 'usd', cents: 500 })).toEqual(changed)
  // This single settled entry takes the place of the day's requests. Being settled, it can't be
  // handed back.
  const carried = { id: `${MONDAY}:carried_request_cap`, reservedNanos: 5 * DOLLAR, settled: true }
  expect(ledger.operations('ada', 'codex', MONDAY)).toEqual([carried])
  expect(await reserve('carried_request_cap', 1)).toMatchObject({ reason: 'operation_replayed' })
  expect(await reserve('a', 1)).toMatchObject({ reason: 'spend_cap_reached' })

  await replaceCap({ kind: 'usd', cents: 600 })
  // The carried 5 dollars don't grow with the cap, so raising it to 6 leaves exactly one dollar to
  // hold.
  expect(await reserve('a', DOLLAR + 1)).toMatchObject({ reason: 'spend_cap_reached' })
  expect(await reserve('a', DOLLAR)).toMatchObject({ ok: true })
  expect(await reserve('b')).toMatchObject({ reason: 'budget_kind_mismatch' })

  // On the same day the way back to requests is closed, and the 6 dollars spent stay on record.
  expect(await replaceCap({ limit: 7 })).toEqual({ ok: false, reason: 'budget_kind_change_today' })
  expect(used()).toBe(6 * DOLLAR)
  // A new day has nothing to carry over. The revision is 4 after 2 for 500 cents and 3 for 600, so
  // the refused change used none.
  expect(await replaceCap({ limit: 7 }, TUESDAY)).toEqual({ ok: true, policyRevision: 4, count: 0, limit: 7 })
  expect(ledger.limit('ada', 'codex')).toBe(7)
})

it('changes a cap on the day of its row when the clock was set back', async () => {
  const { ledger, reserve, replaceCap } = await anApp({ limit: 5 })
  await reserve('a', undefined, TUESDAY)
  // The change is asked for on Monday, but the row already stands at Tuesday and stays there. The
  // request made on Tuesday still counts, so the whole cent is spent.
  expect(await replaceCap({ kind: 'usd', cents: 1 }, MONDAY)).toMatchObject({ ok: true, spentNanos: CENT })
  expect(ledger.operations('ada', 'codex', TUESDAY)).toMatchObject([{ id: `${TUESDAY}:carried_request_cap` }])
})

it('refuses a change of the cap when its revisions are used up', async () => {
  // Beyond this number integers aren't exact, so two revisions could look the same and a stale
  // call could pass for a current one.
  const policyRevision = Number.MAX_SAFE_INTEGER
  const row = { ...ADA, day: MONDAY, count: 0, limit: 5, policyRevision, operations: [] }
  const { ledger, stored } = await aBudget({ rows: [row] })
  const refusal = { ok: false, reason: 'budget_revision_exhausted' }
  expect(await ledger.configure({ ...ADA, day: TUESDAY, limit: 6 }, { replace: true })).toEqual(refusal)
  // The refusal leaves the row entirely as it was, even its day, although the change came on
  // Tuesday.
  expect(await stored()).toEqual([row])
})

it('takes no more calls in a day than a row has room for', async () => {
  const { reserve, replaceCap } = await anApp({ limit: 5 }, { maxOperations: 2 })
  await reserve('a')
  await reserve('b')
  // Only two of five requests are used, so it is the room for ids that has run out, not the cap.
  expect(await reserve('c')).toMatchObject({ ok: false, reason: 'operation_capacity', count: 2 })
  await replaceCap({ limit: 5 }, TUESDAY)
  expect(await reserve('c', undefined, TUESDAY)).toMatchObject({ ok: true })
})

it('begins a new day of calls also when there is no room for the first', async () => {
  const row = { ...ADA, day: MONDAY, count: 0, limit: 5, policyRevision: 1, operations: [] }
  // Bob's call takes up the one operation that all rows together may hold.
  const busy = { ...row, ownerId: 'bob', day: TUESDAY, count: 1, operations: [`${TUESDAY}:a`] }
  const { ledger, stored } = await aBudget({ rows: [row, busy], maxTotalOperations: 1 })
  const call = { ...ADA, day: TUESDAY, operationId: `${TUESDAY}:a`, expectedRevision: 1 }
  expect(await ledger.reserve(call)).toMatchObject({ ok: false, reason: 'operation_capacity', count: 0 })
  // Ada's row has moved to Tuesday although her call was refused, and bob's is untouched.
  expect(await stored()).toEqual([{ ...row, day: TUESDAY }, busy])
})

/**
 * Sound inputs, of which each case below spoils one thing, so that a refusal can have no other
 * cause.
 */
const policy = { ...ADA, day: MONDAY, limit: 5 }
const reservation = { ...ADA, day: MONDAY, operationId: `${MONDAY}:b`, expectedRevision: 1 }
const settlement = { ...ADA, day: MONDAY, operationId: `${MONDAY}:a`, actualNanos: 0 }

it.each<[string, 'configure' | 'reserve' | 'settle', object, object?]>([
  ['no owner', 'configure', { ...policy, ownerId: '' }],
  ['an app that there isn’t', 'configure', { ...policy, app: 'cloud' }],
  ['a name that every object has', 'configure', { ...policy, app: 'constructor' }],
  ['a 30th of February', 'configure', { ...policy, day: '2026-02-30' }],
  ['a 13th month', 'configure', { ...policy, day: '2026-13-01' }],
  ['the year 0', 'configure', { ...policy, day: '0000-01-01' }],
  ['a cap of nothing', 'configure', { ...policy, limit: 0 }],
  ['a cap too high', 'configure', { ...policy, limit: 100_001 }],
  ['both kinds of cap', 'configure', { ...policy, cents: 5 }],
  ['money counted in calls', 'configure', { ...policy, kind: 'usd' }],
  ['a word for `replace`', 'configure', policy, { replace: 'yes' }],
  ['a call of another day', 'reserve', { ...reservation, operationId: `${TUESDAY}:a` }],
  ['a call without an id', 'reserve', { ...reservation, operationId: `${MONDAY}:` }],
  ['no revision', 'reserve', { ...reservation, expectedRevision: undefined }],
  ['an amount of nothing', 'reserve', { ...reservation, amountNanos: 0 }],
  ['a negative cost', 'settle', { ...settlement, actualNanos: -1 }],
  ['half a nano-dollar', 'settle', { ...settlement, actualNanos: 0.5 }],
])('refuses %s at once, and goes on', async (_what, operation, input, options?) => {
  const { ledger, reserve } = await anApp({ limit: 5 })
  const codes = {
    configure: 'invalid_budget_policy',
    reserve: 'invalid_budget_reservation',
    settle: 'invalid_budget_settlement',
  }
  const code = codes[operation]
  // Bad input rejects instead of answering with `ok: false`. The settlement's call was never
  // reserved, but its malformed cost is refused before anyone looks for it.
  await expect(ledger[operation](input as never, options as never)).rejects.toMatchObject({ code, message: code })
  // The same ledger must still take a sound call, so bad input hasn't faulted it.
  expect(await reserve('a')).toMatchObject({ ok: true })
})
