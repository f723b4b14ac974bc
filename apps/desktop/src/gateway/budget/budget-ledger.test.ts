/*
 * Checks the budget ledger from both sides: what its operations and views answer, and what rows
 * `stored()` then finds in storage. `aBudget` supplies a ledger together with its `transact`, so a
 * test can put a second ledger on the same storage to play a restart or a rival. Damaged rows go
 * in through the `rows` option and must stop the ledger without being rewritten. The views answer
 * from memory, so several tests run an operation first and only then look at a view.
 */
import { relative } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Transact } from '@orvane-tavra/durable-rows'
import { expect, it } from 'vitest'
import { aProcess } from '../../../../../packages/durable-rows/test/a-process.ts'
import { type BudgetLedgerOptions, createAsyncGatewayBudgetLedger } from './budget-ledger.ts'
import { ADA, aBudget, MONDAY, TUESDAY } from './test/a-budget.ts'

/**
 * The id starts with the day because a reservation whose id doesn't belong to its day is thrown
 * out as invalid. Revision 1 is what a first `configure` gives, so these calls would be refused as
 * stale once a cap is replaced.
 */
const call = (id: string) => ({ ...ADA, day: MONDAY, operationId: `${MONDAY}:${id}`, expectedRevision: 1 })

it('begins with no rows, and finds them again after a restart', async () => {
  const { ledger, transact, stored } = await aBudget()
  // The one pending operation is `ready` itself, which is queued on creation and does the first
  // read.
  expect(ledger).toMatchObject({ kind: 'gateway-budget-v2', initialized: false, faulted: false, pending: 1 })
  expect(ledger.cap('ada', 'codex')).toBeUndefined()
  expect(await ledger.ready).toBe(true)
  expect(ledger).toMatchObject({ initialized: true, pending: 0 })
  expect(await stored()).toEqual([])

  await ledger.configure({ ...ADA, day: MONDAY, limit: 5 })
  await ledger.reserve(call('a'))
  // The new ledger shares only the storage with the old one, so whatever it knows after `ready`
  // was read back from there.
  const restarted = createAsyncGatewayBudgetLedger({ transact })
  await restarted.ready
  expect(restarted.used('ada', 'codex', MONDAY)).toBe(1)
  expect(restarted.revision('ada', 'codex')).toBe(1)
})

it('decides on what another ledger has stored', async () => {
  const { ledger, transact } = await aBudget()
  await ledger.configure({ ...ADA, day: MONDAY, limit: 1 })
  await createAsyncGatewayBudgetLedger({ transact }).reserve(call('a'))
  // The other ledger's call is stored already, but this view still shows the rows of this ledger's
  // own last operation.
  expect(ledger.used('ada', 'codex', MONDAY)).toBe(0)
  // The decision is made on the stored rows: one call is there, a second would make 2 under a
  // limit of 1. Though refused, the operation brings the view up to date.
  expect(await ledger.reserve(call('b'))).toMatchObject({ ok: false, reason: 'budget_exhausted', count: 1 })
  expect(ledger.used('ada', 'codex', MONDAY)).toBe(1)
})

it('stores its rows in order, each with its fields in order', async () => {
  const { ledger, stored } = await aBudget()
  // What follows is stored in an order other than the expected one: `opencode` before `codex`, and
  // call `b` before call `a`.
  await ledger.configureCloud({ ownerId: 'ada', ticketId: 't', day: MONDAY, dailyCents: 1, lifetimeCents: 2 })
  await ledger.configure({ ...ADA, app: 'opencode', day: MONDAY, kind: 'usd', cents: 3 })
  await ledger.reserve({ ...call('b'), app: 'opencode', amountNanos: 7 })
  await ledger.configure({ ...ADA, day: MONDAY, limit: 5 })
  await ledger.reserve(call('b'))
  await ledger.reserve(call('a'))

  const ticket = '"ownerId":"ada","app":"cloud","ticketId":"t","day":"2026-03-02","kind":"cloud"'
  const held = '{"id":"2026-03-02:b","reservedNanos":7,"settled":false}'
  // A ticket's limits are kept in nano-dollars, so 1 cent becomes 10000000, while an app's cap
  // stays in cents.
  const rows = [
    `{${ticket},"scope":"daily","limitNanos":10000000,"spentNanos":0,"policyRevision":1,"operations":[]}`,
    `{${ticket},"scope":"lifetime","limitNanos":20000000,"spentNanos":0,"policyRevision":1,"operations":[]}`,
    '{"ownerId":"ada","app":"codex","day":"2026-03-02","count":2,"limit":5,"policyRevision":1,"operations":["2026-03-02:a","2026-03-02:b"]}',
    `{"ownerId":"ada","app":"opencode","day":"2026-03-02","kind":"usd","limitCents":3,"spentNanos":7,"policyRevision":1,"operations":[${held}]}`,
  ]
  // Compared as text, since `toEqual` would overlook a different order of fields.
  expect(JSON.stringify(await stored())).toBe(`[${rows.join(',')}]`)
})

/**
 * The rows built from here on are valid, so that each damaged case below fails for its own change
 * alone. `count` matches the number of operations, and `spentNanos` the sum of what they hold.
 */
const app = { ...ADA, day: MONDAY, policyRevision: 1 }
const requests = { ...app, count: 1, limit: 5, operations: [`${MONDAY}:a`] }
const held = { id: `${MONDAY}:a`, reservedNanos: 7, settled: false }
const usd = { ...app, kind: 'usd', limitCents: 3, spentNanos: 7, operations: [held] }
const ticket = { ...app, app: 'cloud', ticketId: 't', kind: 'cloud', scope: 'daily', limitNanos: 10_000_000 }
const daily = { ...ticket, spentNanos: 7, operations: [held] }

// In the sum beyond all numbers, 2 ** 53 - 8 and 8 do add up to the stored 2 ** 53, so only its
// size is wrong: it is past the largest safe integer. The last three cases have sound rows and
// fail on a tightened bound.
it.each<[string, object[], Partial<BudgetLedgerOptions>?]>([
  ['an app twice', [requests, usd]],
  ['a count that is too low', [{ ...requests, count: 0 }]],
  ['a call twice', [{ ...requests, count: 2, operations: [`${MONDAY}:a`, `${MONDAY}:a`] }]],
  ['a call of another day', [{ ...requests, day: TUESDAY }]],
  ['an unknown field', [{ ...requests, model: 'm' }]],
  ['an unknown kind', [{ ...requests, kind: 'requests' }]],
  ['a spend that is too low', [{ ...usd, spentNanos: 6 }]],
  ['a call with a note', [{ ...usd, operations: [{ ...held, note: '' }] }]],
  ['a call that is nothing', [{ ...usd, operations: [null] }]],
  [
    'a sum beyond all numbers',
    [
      {
        ...usd,
        spentNanos: 2 ** 53,
        operations: [
          { ...held, reservedNanos: 2 ** 53 - 8 },
          { ...held, id: `${MONDAY}:b`, reservedNanos: 8 },
        ],
      },
    ],
  ],
  ['a limit of half a cent', [{ ...daily, limitNanos: 5_000_000 }]],
  ['a ticket of no scope', [{ ...daily, scope: 'monthly' }]],
  ['a ticket that spent less in its life than today', [{ ...daily, scope: 'lifetime', spentNanos: 6 }]],
  ['more rows than there may be', [requests, daily], { maxRows: 1 }],
  ['more calls than there may be', [requests, daily], { maxTotalOperations: 1 }],
  ['more than its bound', [requests], { maxBytes: 100 }],
])('stops for good at a file with %s, and leaves it as it is', async (_what, rows, bounds) => {
  const { ledger, stored } = await aBudget({ rows, ...bounds })
  await expect(ledger.ready).rejects.toMatchObject({ code: 'budget_storage_faulted' })
  expect(ledger).toMatchObject({ faulted: true, initialized: false })
  // The policy is valid here, so the rejection shows that the fault outlasts the first read.
  await expect(ledger.configure({ ...ADA, day: MONDAY, limit: 5 })).rejects.toThrow(/^budget_storage_faulted$/)
  expect(await stored()).toEqual(rows)
})

it('reads the rows that the others are made from', async () => {
  const { ledger, stored } = await aBudget({ rows: [{ ...usd, app: 'opencode' }, requests, daily] })
  expect(await ledger.ready).toBe(true)
  // `ready` changes nothing itself, yet it writes the rows back, and so they come out sorted.
  expect(await stored()).toEqual([daily, requests, { ...usd, app: 'opencode' }])
})

it('shows what was last confirmed when the store no longer confirms', async () => {
  const { transact } = await aBudget()
  let isConfirming = true
  // Lets the change reach the storage and only then withholds the confirmation, so the ledger
  // can't tell whether it was stored.
  const doubtful = async (transform: Parameters<Transact>[0]) => {
    await transact(transform)
    return { committed: isConfirming } as { committed: true }
  }
  const ledger = createAsyncGatewayBudgetLedger({ transact: doubtful, maxPending: 2 })
  await ledger.configure({ ...ADA, day: MONDAY, limit: 5 })
  // Neither call is awaited yet, so together they fill the queue of 2 and the third is turned
  // away. That doesn't fault the ledger: both still succeed.
  const calls = [ledger.reserve(call('a')), ledger.reserve(call('b'))]
  await expect(ledger.reserve(call('c'))).rejects.toMatchObject({ code: 'budget_queue_full' })
  expect(await Promise.all(calls)).toMatchObject([{ ok: true }, { ok: true }])

  isConfirming = false
  await expect(ledger.reserve(call('c'))).rejects.toMatchObject({ code: 'budget_storage_faulted' })
  // Call `c` went through the storage too, but without a confirmation the view stays at 2.
  expect(ledger.used('ada', 'codex', MONDAY)).toBe(2)
})

it('has counted every call that was answered when its process is killed at any moment', async () => {
  // Written relative to the directory of `a-process.ts`, not of this test.
  const program = relative('packages/durable-rows/test', 'apps/desktop/src/gateway/budget/test/reserve-calls.ts')
  const { ledger, file } = await aBudget()
  await ledger.configure({ ...ADA, day: MONDAY, kind: 'usd', cents: 100_000 })
  const answered: string[] = []
  for (let n = 1; n <= 8; n++) {
    const app = aProcess(program, file, `process${n}`)
    // Without a first answer, the kill could come before the process has reserved anything, and
    // the round would prove nothing.
    await expect.poll(() => app.lines().length, { interval: 1 }).toBeGreaterThan(0)
    await wait(Math.random() * 20)
    await app.kill()
    // Read after the kill, so that answers given up to the end count. The list grows over the
    // rounds, so later rounds also check that earlier calls are still there.
    answered.push(...app.lines())

    // Brings this ledger's view up to date with what the killed process stored. At 1 nano-dollar a
    // call, the amount used can be compared with the number of ids below.
    expect(await ledger.reserve({ ...call(`after${n}`), amountNanos: 1 })).toMatchObject({ ok: true })
    const ids = ledger.operations('ada', 'codex', MONDAY).map((operation) => Object(operation).id)
    expect(ids).toEqual(expect.arrayContaining(answered))
    // A call whose process died before it could say so may be there too.
    expect(ledger.used('ada', 'codex', MONDAY)).toBe(ids.length)
  }
})

it.each<[object, string]>([
  [{ transact: undefined }, 'Durable async transaction required'],
  [{ maxRows: 10_001 }, 'Invalid budget storage bound'],
  [{ maxPending: 0 }, 'Invalid budget storage bound'],
  [{ maxOperations: 0.5 }, 'Invalid budget storage bound'],
  [{ maxTotalOperations: 100_001 }, 'Invalid budget storage bound'],
  [{ maxBytes: 2 ** 20 + 1 }, 'Invalid budget storage bound'],
])('refuses the options %j', async (options, refusal) => {
  const { transact } = await aBudget()
  // An explicit `transact: undefined` replaces the working one, as the options are spread last.
  // The refusal is thrown on creation and not through `ready`.
  expect(() => createAsyncGatewayBudgetLedger({ transact, ...options })).toThrow(new TypeError(refusal))
})
