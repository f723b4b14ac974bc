import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { beforeEach, describe, expect, it } from 'vitest'
import type { Database } from '../../../database/open-database.ts'
import { query } from '../../../database/query.ts'
import { immediate } from '../../../database/transaction.ts'
import { RevisionConflictError } from '../../../lib/refusals.ts'
import { anItem } from '../../../store/test/records.ts'
import { createGrantStore, type GrantStore } from '../../access/grants/grant-store.ts'
import { adaAndBob } from '../../test/ada-and-bob.ts'
import { aGrant, aReservationRequest } from '../../test/records.ts'
import { AccountCapRefusal } from '../caps/account-cap-refusal.ts'
import type { AccountCapOptions, AccountCaps, ReservationContext, ReservationRequest } from './reservation-types.ts'
import { createReservation } from './reserve-use.ts'

/**
 * The clock stands still, so `updatedAt` is known exactly and a grant can expire at the very
 * moment of its use.
 */
const NOW = Date.parse('2027-01-01T12:30:00.000Z')

let store: ReturnType<typeof adaAndBob>
let db: Database
let grants: GrantStore
let charged: { cents: number | undefined; options: AccountCapOptions }[]
let caps: AccountCaps

beforeEach(() => {
  store = adaAndBob()
  db = store.db
  grants = createGrantStore(db, () => NOW)
  charged = []
  caps = {
    reserve({ spendPerUseCents }, _request, options) {
      charged.push({ cents: spendPerUseCents, options })
      return { spendCents: spendPerUseCents ?? 0, currency: 'AUD', stepUpApprovalId: null }
    },
  }
})

function use(grantId: string, request: Partial<ReservationRequest> = {}, context: ReservationContext = {}) {
  // A reservation is built for each use and passes the call on to the current `caps`, so a test
  // may replace `caps.reserve` at any time before.
  const reserve = createReservation({
    db,
    grants,
    caps: { reserve: (...asked) => caps.reserve(...asked) },
    now: () => NOW,
  })
  // Expects the revision that is stored now, so repeated uses don't fail as conflicts. For a
  // missing grant it falls back to 1, and the refusal is then about the grant.
  const expectedRevision = grants.get('ada', grantId)?.revision ?? 1
  return reserve('ada', grantId, aReservationRequest({ expectedRevision, ...request }), context)
}

/** "first" comes from "grant-1", and "second" from "first". */
function handOn(over: Partial<AccessGrant> = {}) {
  const lineage = { taskRunId: 'run-1', delegationReceiptId: 'receipt-1', maxUses: 3, ...over }
  // Both grants are stored in one transaction, the parent before its child. Each gets up to 3 uses
  // of its own, unless `over` says otherwise.
  immediate(db, () => {
    grants.putChild('ada', aGrant({ ...lineage, id: 'first', parentGrantId: 'grant-1', delegationDepth: 1 }))
    grants.putChild('ada', aGrant({ ...lineage, id: 'second', parentGrantId: 'first', delegationDepth: 2 }))
  })
}

const usedCounts = () => Object.fromEntries(grants.list('ada').map(({ id, usedCount }) => [id, usedCount]))
/**
 * Returns one number for each row of the meter, so the length of the result also shows how many
 * budgets were charged.
 */
const missionSpend = () =>
  query<{ spent_cents: number }>(db, 'SELECT spent_cents FROM tavra_grant_mission_meter')
    .all()
    .map((row) => row.spent_cents)

const signed = (maxSpendCents: number) => ({
  signedIntent: { maxSpendCents, summary: { intentHash: 'ab', maxSpendCents } },
})

it('counts each use on the grant until none is left', () => {
  grants.put('ada', aGrant({ maxUses: 2 }))
  const updatedAt = '2027-01-01T12:30:00.000Z'

  expect(use('grant-1')).toEqual({
    grant: aGrant({ maxUses: 2, usedCount: 1, revision: 2, updatedAt }),
    accountCap: { spendCents: 0, currency: 'AUD', stepUpApprovalId: null },
    useOrdinal: 1,
    reservationId: 'use-grant-1-1',
  })
  expect(use('grant-1')).toMatchObject({ useOrdinal: 2, reservationId: 'use-grant-1-2' })
  // `use` expects revision 3 here, which is the current one, so the refusal comes from the count
  // of 2 out of 2.
  expect(() => use('grant-1')).toThrow('grant exhausted')
  expect(grants.get('ada', 'grant-1')).toEqual(aGrant({ maxUses: 2, usedCount: 2, revision: 3, updatedAt }))
})

// The time in the context takes the place of the reservation's own clock. A negative, fractional
// or missing number is refused before anything is counted.
it.each([-1, 0.5, Number.NaN])('counts nothing when the clock says %d', (now) => {
  grants.put('ada', aGrant())
  expect(() => use('grant-1', {}, { now })).toThrow('invalid reservation clock')
  expect(usedCounts()).toEqual({ 'grant-1': 0 })
})

it('refuses a use of an earlier revision and names the current one', () => {
  grants.put('ada', aGrant())
  use('grant-1')

  // The first use has raised the revision from 1 to 2. The error carries the 2, so the caller
  // knows what to read again.
  expect(() => use('grant-1', { expectedRevision: 1 })).toThrow(new RevisionConflictError(2))
  expect(usedCounts()).toEqual({ 'grant-1': 1 })
})

describe('a use is refused', () => {
  const homeGrant = { target: { type: 'vault', id: 'home' } } as const

  // Each row changes the grant, the request or both, and names the message. The expiry equals the
  // clock, so a grant is no longer valid at the instant it names. An item grant compares the type
  // as well as the id, and a vault grant looks at the vault in which the item lies.
  it.each<[string, Partial<AccessGrant>, Partial<ReservationRequest>, string]>([
    ['at the moment when the grant expires', { expiresAt: '2027-01-01T12:30:00.000Z' }, {}, 'grant expired'],
    ['after the grant is revoked', { status: 'revoked' }, {}, 'grant revoked'],
    ['for another agent', {}, { agentId: 'eve' }, 'grant agent mismatch'],
    ['with another operation', {}, { operation: 'REVEAL' }, 'operation not granted'],
    ['for another purpose', {}, { purpose: 'Pay the invoices' }, 'purpose mismatch'],
    ['on another item', {}, { targetId: 'login-2' }, 'target outside item grant'],
    ['on a vault with the id of the item', {}, { targetType: 'vault' }, 'target outside item grant'],
    ['on an item of another vault', homeGrant, { targetId: 'bobs-login' }, 'target outside vault grant'],
    ['on another vault', homeGrant, { targetType: 'vault', targetId: 'work' }, 'target outside vault grant'],
    [
      'on an internal vault',
      homeGrant,
      { targetType: 'vault', targetId: '__sharing' },
      'internal vault material is not agent accessible',
    ],
    [
      'on what the caller says is internal',
      {},
      { targetVaultId: '__sharing' },
      'internal vault material is not agent accessible',
    ],
  ])('%s', (_case, grant, request, refusal) => {
    grants.put('ada', aGrant(grant))
    expect(() => use('grant-1', request)).toThrow(refusal)
    expect(usedCounts()).toEqual({ 'grant-1': 0 })
  })

  it('of a grant that the account doesn’t have', () => {
    expect(() => use('grant-1')).toThrow('grant unavailable')
  })

  it('on an item that has been moved out of the vault', () => {
    grants.put('ada', aGrant(homeGrant))
    use('grant-1')
    // The item moves from `home` to `work` after a use that was accepted. The next request still
    // claims `home`, but the stored item decides.
    store.putItem('ada', 'login-1', anItem({ id: 'login-1', vaultId: 'work', revision: 2 }), 1)

    expect(() => use('grant-1', { targetVaultId: 'home' })).toThrow('target outside vault grant')
  })
})

describe('a use of a grant that was handed on', () => {
  const delegated = { allowDelegated: true }

  it('counts on every grant above it, which share their uses', () => {
    grants.put('ada', aGrant({ maxUses: 3 }))
    handOn()
    use('second', {}, delegated)
    use('first', {}, delegated)
    // The use of `second` counts on all three grants, and the use of `first` on itself and
    // `grant-1`. That gives 1, 2 and 2.
    expect(usedCounts()).toEqual({ 'grant-1': 2, first: 2, second: 1 })

    // This takes the last of the 3 uses of `grant-1`. `second` has spent just 1 of its own 3, yet
    // it is refused because a grant above it has none left.
    use('grant-1')
    expect(() => use('second', {}, delegated)).toThrow('grant_unavailable')
    expect(usedCounts()).toEqual({ 'grant-1': 3, first: 2, second: 1 })
  })

  it('needs a caller that knows such grants, and the run for which it was handed on', () => {
    grants.put('ada', aGrant())
    handOn()
    expect(() => use('first')).toThrow('child grants require atomic agent use')
    // The grants were handed on for `run-1`, so `allowDelegated` alone is not enough.
    expect(() => use('first', { runId: 'run-2' }, delegated)).toThrow('child grant task mismatch')
  })

  it('costs what the dearest grant above it costs, and spends the budget of each', () => {
    // The price and the budget are set on `grant-1` alone, so what the uses below cost comes from
    // above.
    grants.put('ada', aGrant({ unmetered: undefined, spendPerUseCents: 25, signedUse: true, missionBudgetCents: 60 }))
    handOn()

    use('second', {}, { ...delegated, ...signed(25) })
    expect(charged[0]?.cents).toBe(25)
    // The lineage starts with the grant that is used and ends with the one the owner gave.
    expect(charged[0]?.options.lineage.map(({ id }) => id)).toEqual(['second', 'first', 'grant-1'])
    expect(missionSpend()).toEqual([25])
    use('first', {}, { ...delegated, ...signed(25) })
    // Two uses through the children have spent 50 of the 60 cents. A third would make 75, even
    // though it is made on `grant-1` directly.
    expect(() => use('grant-1', {}, signed(25))).toThrow('mission_budget_exhausted')
    expect(missionSpend()).toEqual([50])
  })
})

describe('signed uses', () => {
  const signedGrant = { unmetered: undefined, spendPerUseCents: 40, signedUse: true, missionBudgetCents: 100 } as const

  // The price is 40 cents, so a signed maximum of 39 is too little, while the next test shows that
  // exactly 40 is enough. The check is on `code`, which names the cause.
  it.each<[string, Partial<AccessGrant>, ReservationContext, string]>([
    ['a grant for signed uses refuses an unsigned one', signedGrant, {}, 'signed_use_required'],
    ['another grant refuses a signed one', {}, signed(40), 'grant_not_signed_use'],
    ['the agent has signed for too little', signedGrant, signed(39), 'cost_above_signed_max'],
  ])('%s', (_case, grant, context, code) => {
    grants.put('ada', aGrant(grant))
    expect(() => use('grant-1', {}, context)).toThrow(expect.objectContaining({ name: 'SignedUseRefusal', code }))
  })

  it('stay within the lifetime budget', () => {
    grants.put('ada', aGrant(signedGrant))
    use('grant-1', {}, signed(40))
    use('grant-1', {}, signed(40))

    // Two uses make 80 cents and a third would make 120, above the budget of 100. The refused use
    // changes neither the meter nor the count.
    expect(() => use('grant-1', {}, signed(40))).toThrow('mission_budget_exhausted')
    expect(missionSpend()).toEqual([80])
    expect(usedCounts()).toEqual({ 'grant-1': 2 })
  })

  it('are the only ones that an account accepts when its owner has said so', () => {
    grants.put('ada', aGrant())
    // The setting belongs to the account and not to the grant, so it also stops a grant that would
    // otherwise take an unsigned use.
    db.exec("INSERT INTO tavra_use_intent_settings VALUES ('ada', 1)")
    expect(() => use('grant-1')).toThrow('signed_use_required')
  })
})

describe("the owner's limits", () => {
  // Writes a pause through the same database connection and then throws, so that the tests can see
  // whether the transaction around it was committed or rolled back.
  const recordAndThrow = (error: Error) => {
    caps.reserve = () => {
      db.exec("INSERT INTO tavra_agent_cap_pauses VALUES ('ada', 'bot', 1)")
      throw error
    }
  }
  const pauses = () => query(db, 'SELECT 1 FROM tavra_agent_cap_pauses').all().length

  it('leave what they have recorded when they refuse a use, and nothing of the use', () => {
    grants.put('ada', aGrant())
    recordAndThrow(new AccountCapRefusal('agent_velocity_paused', 'receipt-1'))

    expect(() => use('grant-1')).toThrow('agent_velocity_paused')
    // The pause has to outlast the refusal, or the agent would not be paused at its next use.
    expect(pauses()).toBe(1)
    expect(usedCounts()).toEqual({ 'grant-1': 0 })
  })

  it('leave nothing when they fail', () => {
    grants.put('ada', aGrant())
    // This is no `AccountCapRefusal`, so the whole transaction is rolled back and the pause goes
    // with it.
    recordAndThrow(new Error('disk full'))

    expect(() => use('grant-1')).toThrow('disk full')
    expect(pauses()).toBe(0)
  })

  it("leave it to the caller whether a refusal in the caller's transaction is kept", () => {
    grants.put('ada', aGrant())
    recordAndThrow(new AccountCapRefusal('agent_velocity_paused', 'receipt-1'))

    // Here the outer transaction ends the work, and `immediate` rolls back on each error. A caller
    // that wants to keep the pause has to use a transaction that commits on such a refusal, as the
    // reserve route does.
    expect(() => immediate(db, () => use('grant-1'))).toThrow('agent_velocity_paused')
    expect(pauses()).toBe(0)
  })

  it('are told what the receipt of a refusal says, and tell when an approval was consumed', () => {
    grants.put('ada', aGrant())
    const forReceipt = {
      channel: 'mcp',
      traceId: 'trace-1',
      actorId: 'actor-1',
      validatedShieldApprovalId: 'approval-1',
    } as const
    use('grant-1', {}, forReceipt)
    // The fields for the receipt arrive unchanged. The lineage shows the grant as it was before
    // this use, and a use without a signed intent gives null.
    expect(charged[0]?.options).toEqual({ ...forReceipt, now: NOW, lineage: [aGrant()], intentSummary: null })

    caps.reserve = () => ({ spendCents: 0, currency: 'AUD', stepUpApprovalId: 'approval-2' })
    expect(use('grant-1')).toMatchObject({ approvalConsumed: true, accountCap: { stepUpApprovalId: 'approval-2' } })
  })
})

it.each([
  ['it', 'second', 'grant changed before execution'],
  ['a grant above it', 'grant-1', 'ancestor changed before execution'],
])('a grant is not used when %s has changed since it was read', (_which, id, refusal) => {
  grants.put('ada', aGrant())
  handOn()
  // The limits are asked after the grants have been read and before the use is counted. Counting a
  // use at that point imitates a change in between.
  caps.reserve = () => {
    grants.countUse(grants.get('ada', id)!, '2027-01-01T12:30:00.000Z')
    return { spendCents: 0, currency: 'AUD', stepUpApprovalId: null }
  }
  expect(() => use('second', {}, { allowDelegated: true })).toThrow(refusal)
  expect(usedCounts()).toEqual({ 'grant-1': 0, first: 0, second: 0 })
})
