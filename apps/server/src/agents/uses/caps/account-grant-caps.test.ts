/*
 * Drives the daily spend limits and the speed limit of an account through whole uses, against a
 * store with a database. A use is a call to reserve, which opens the transaction that the caps
 * insist on and keeps what a refusal wrote; outcome turns the result into a word to compare. The
 * time is a variable that tests move by hand and that goes into the call. A refusal for speed
 * pauses the agent and can carry a request to the owner, which the tests answer through the same
 * store before they try again.
 */
import type { AccessGrant, VaultApproval } from '@orvane-tavra/agent-broker'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { immediateKeeping } from '../../../database/transaction.ts'
import type { CiphertextStore } from '../../../store/ciphertext-store.ts'
import { verifyAccountChain } from '../../evidence/receipts/receipt-chain.ts'
import { aSigner } from '../../evidence/receipts/test/sample-receipts.ts'
import { adaAndBob } from '../../test/ada-and-bob.ts'
import { aGrant, aReservationRequest } from '../../test/records.ts'
import type { AccountCapOptions, ReservationRequest } from '../reservation/reservation-types.ts'
import { AccountCapRefusal } from './account-cap-refusal.ts'
import { AccountGrantCaps } from './account-grant-caps.ts'

/** 20:00 in Perth. */
const NOON = Date.parse('2027-01-01T12:00:00.000Z')
/**
 * Perth is eight hours ahead of UTC, so from NOON there are four hours left of the same day for
 * the limits.
 */
const PERTH_MIDNIGHT = Date.parse('2027-01-01T16:00:00.000Z')
const DAY_MS = 24 * 60 * 60_000

let store: CiphertextStore
let caps: AccountGrantCaps
let now: number
beforeEach(() => {
  store = adaAndBob()
  caps = store.accountGrantCaps
  now = NOON
})

/** A grant as it is stored, by which a use costs this much. */
function aStoredGrant(id: string, spendPerUseCents: number, over: Partial<AccessGrant> = {}) {
  const grant = aGrant({ id, spendPerUseCents, unmetered: spendPerUseCents === 0, ...over })
  return store.putAgentGrant('ada', grant).record
}

type Options = Partial<AccountCapOptions>

/**
 * The options come after now, so a test can pass a time of its own. A refusal must not roll back
 * its transaction: the receipt, the pause and the request to the owner are written in it, and
 * later steps read them.
 */
function reserve(grant: AccessGrant, request: Partial<ReservationRequest> = {}, options: Options = {}) {
  const use = () => caps.reserve(grant, aReservationRequest(request), { now, ...options })
  return immediateKeeping(store.db, (error) => error instanceof AccountCapRefusal, use)
}

/** Returns what a use ended with: the code of the refusal, or "used". */
function outcome(...use: Parameters<typeof reserve>): string {
  try {
    reserve(...use)
    return 'used'
  } catch (error) {
    // Any other error ends up here too. If it has no code, the result is undefined, and the
    // comparison in the test fails.
    return (error as AccountCapRefusal).code
  }
}

/**
 * By default the speed limit is as high as it goes, so that only spending can stop a use.
 */
const limit = (dailySpendLimitCents: number, agentUsesPerMinute = 10_000) =>
  caps.setLimits('ada', { version: 1, dailySpendLimitCents, agentUsesPerMinute })

describe('the owner’s limits', () => {
  const common = { version: 1, currency: 'AUD', dayTimeZone: 'Australia/Perth' }

  it('are 50 dollars a day and 30 uses a minute until the owner sets others', () => {
    expect(caps.limits('ada')).toEqual({ ...common, dailySpendLimitCents: 5000, agentUsesPerMinute: 30 })
    limit(0, 1)
    expect(limit(1_000_000_000, 10_000)).toEqual(caps.limits('ada'))
    expect(caps.limits('ada')).toEqual({ ...common, dailySpendLimitCents: 1_000_000_000, agentUsesPerMinute: 10_000 })
    expect(caps.limits('bob').dailySpendLimitCents).toBe(5000)
  })

  // Each entry below spoils one thing about this body. An extra member is refused even though its
  // value is right, and undefined under a known name is judged as a bad amount, not as a wrong
  // shape.
  const sound = { version: 1, dailySpendLimitCents: 100, agentUsesPerMinute: 10 }
  const SPEND = 'spend must be whole AUD cents between 0 and 1000000000'
  const SPEED = 'agentUsesPerMinute must be between 1 and 10000'
  it.each([
    ['null', null, 'invalid account grant limits'],
    ['a list', [sound], 'invalid account grant limits'],
    ['another version', { ...sound, version: 2 }, 'invalid account grant limits'],
    ['one member more', { ...sound, currency: 'AUD' }, 'invalid account grant limits'],
    ['no amount', { ...sound, dailySpendLimitCents: undefined }, SPEND],
    ['half a cent', { ...sound, dailySpendLimitCents: 0.5 }, SPEND],
    ['too much', { ...sound, dailySpendLimitCents: 1_000_000_001 }, SPEND],
    ['no use at all', { ...sound, agentUsesPerMinute: 0 }, SPEED],
    ['too many uses', { ...sound, agentUsesPerMinute: 10_001 }, SPEED],
    ['uses as a text', { ...sound, agentUsesPerMinute: '10' }, SPEED],
  ])('refuse %s', (_about, body, message) => {
    expect(() => caps.setLimits('ada', body)).toThrow(message)
  })
})

describe('what agents spend', () => {
  it('stops at the very cent of the account’s limit, and a use without a cost goes on', () => {
    // With 250 to spend, two uses at 100 leave 50: 51 is refused, 50 fits and then not even 1
    // does. Lowering the limit to 249 puts the account above it, and a use that costs nothing
    // still passes.
    limit(250)
    const dear = aStoredGrant('dear', 100)
    const cheap = aStoredGrant('cheap', 51)
    expect([outcome(dear), outcome(dear), outcome(cheap)]).toEqual(['used', 'used', 'account_daily_spend_limit'])
    expect(reserve(aStoredGrant('exact', 50))).toEqual({ spendCents: 50, currency: 'AUD', stepUpApprovalId: null })
    expect(outcome(aStoredGrant('one-cent', 1))).toBe('account_daily_spend_limit')
    limit(249)
    expect(outcome(aStoredGrant('free', 0))).toBe('used')
  })

  it('starts again at midnight in Perth, and not when the clock is set back', () => {
    limit(100)
    const grant = aStoredGrant('grant', 100)
    const at = (time: number) => outcome(grant, {}, { now: time })
    expect([at(PERTH_MIDNIGHT - 1), at(PERTH_MIDNIGHT - 1)]).toEqual(['used', 'account_daily_spend_limit'])
    expect([at(PERTH_MIDNIGHT), at(PERTH_MIDNIGHT - 1)]).toEqual(['used', 'account_daily_spend_limit'])
    expect([at(PERTH_MIDNIGHT), at(PERTH_MIDNIGHT + DAY_MS)]).toEqual(['account_daily_spend_limit', 'used'])
  })

  it('counts for the present day again once a clock that was a year ahead is right', () => {
    limit(100, 2)
    const grant = aStoredGrant('grant', 50)
    const useUp = () => [outcome(grant), outcome(grant)]
    // Both limits are used up a year ahead: two uses at 50 cents reach 100 cents and two a minute.
    // Neither may hold the agent back once the clock is right.
    now += 365 * DAY_MS
    expect(useUp()).toEqual(['used', 'used'])
    now -= 365 * DAY_MS
    expect(useUp()).toEqual(['used', 'used'])
    // Takes the last two uses out of the minute, so that the refusal can only come from the 100
    // cents spent.
    now += 60_000
    expect(outcome(grant)).toBe('account_daily_spend_limit')
  })

  it('under a grant and everything that was handed on from it counts together', () => {
    const parent = aStoredGrant('parent', 400, { dailySpendLimitCents: 1000 })
    // The children have no limit of their own, so what stops them is the parent's, found through
    // the lineage. 400 + 400 leaves 200 of 1000, so a third use at 400 fails under a child and
    // under the parent itself.
    const child = (id: string) => ({ ...parent, id, parentGrantId: 'parent', dailySpendLimitCents: undefined })
    const useOf = (id: string) => outcome(child(id), {}, { lineage: [child(id), parent] })
    expect([useOf('one'), useOf('two'), useOf('one')]).toEqual(['used', 'used', 'grant_daily_spend_limit'])
    expect(outcome(parent)).toBe('grant_daily_spend_limit')
    expect(outcome(aStoredGrant('other', 400))).toBe('used')
  })

  it('counts for a limit that the grant gets later in the day', () => {
    const grant = aStoredGrant('grant', 100)
    reserve(grant)
    // The 100 cents already spent count against the new limit: another 100 makes 200, which is one
    // over 199 and exactly 200. The changed grant goes straight to reserve, without being stored.
    expect(outcome({ ...grant, dailySpendLimitCents: 199 })).toBe('grant_daily_spend_limit')
    expect(outcome({ ...grant, dailySpendLimitCents: 200 })).toBe('used')
  })
})

describe('an agent that goes too fast', () => {
  let grant: AccessGrant
  beforeEach(() => {
    limit(5000, 2)
    grant = aStoredGrant('grant', 10)
  })

  const uses = (count: number) => Array.from({ length: count }, () => outcome(grant))
  const approve = ({ id }: VaultApproval) => store.decideAgentApproval('ada', id, 'approve', 'user:ada')
  const statusOf = ({ id }: VaultApproval) => store.getAgentApproval('ada', id)

  /** Returns what the owner is asked when the agent is refused. */
  function stepUp(request: Partial<ReservationRequest> = {}, options: Options = {}, under = grant): VaultApproval {
    try {
      reserve(under, request, options)
    } catch (error) {
      // Accepts only the refusal for speed, which has status 429. After a use that went through,
      // or a refusal over money, the function throws, so no test goes on with a pause that isn't
      // there.
      if (error instanceof AccountCapRefusal && error.status === 429 && error.approval) return error.approval
    }
    throw new Error('the agent is not paused')
  }

  it('is paused, and others are not; a use that is a minute old counts no more', () => {
    expect(uses(2)).toEqual(['used', 'used'])
    now += 60_000
    expect(uses(3)).toEqual(['used', 'used', 'agent_velocity_paused'])
    expect(outcome(aStoredGrant('other', 10, { agentId: 'other' }))).toBe('used')
    now += 60_000
    // By now no use is in the last minute, yet the refusal stays: a pause doesn't end by waiting.
    expect(outcome(grant)).toBe('agent_velocity_paused')
  })

  it('makes its uses look no older when the clock is set back', () => {
    uses(2)
    // Now the two uses lie a minute in the future and still count, unlike those of a clock that
    // was a year ahead.
    now -= 60_000
    expect(outcome(grant)).toBe('agent_velocity_paused')
  })

  it('asks the owner once, until it asks for something else', () => {
    uses(2)
    const first = stepUp()
    expect(first).toMatchObject({ status: 'pending', grantId: 'grant', runId: 'run-1', inputSummary: {} })
    expect(stepUp()).toEqual(first)
    const second = stepUp({ runId: 'run-2' })
    expect(statusOf(first)).toMatchObject({ status: 'denied', decidedBy: 'system:account-cap-superseded' })
    expect(store.listAgentApprovals('ada', 'pending')).toEqual([second])
    store.decideAgentApproval('ada', second.id, 'deny', 'user:ada')
    // A no from the owner doesn't settle the matter for good, as it would for the approval of a
    // use: the same request is asked anew under another id.
    expect(stepUp({ runId: 'run-2' }).id).not.toBe(second.id)
  })

  it('can’t fill the owner’s list with what it has asked for meanwhile', () => {
    uses(2)
    const answered = stepUp()
    store.decideAgentApproval('ada', answered.id, 'deny', 'user:ada')
    const forgotten = stepUp({ runId: 'run-0' })
    for (let run = 1; run <= 150; run++) stepUp({ runId: `run-${run}` })
    const asked = store.listAgentApprovals('ada')
    // One that the owner answered, one that waits, and 100 of the 150 that were superseded. Fifty
    // are gone, run-0 among them, while the one with the owner's own answer is kept although it is
    // the oldest.
    expect(asked).toHaveLength(102)
    expect(asked[0]).toMatchObject({ runId: 'run-150', status: 'pending' })
    expect(asked.at(-1)).toEqual(statusOf(answered))

    // The owner may still have the forgotten request on screen, and answer it.
    expect(statusOf(forgotten)).toBeNull()
    // The row of this id is deleted but its tag stays, and the store refuses an id that has a tag.
    // Otherwise a late answer to the old request would decide this new one.
    const another = { ...forgotten, runId: 'another' }
    expect(() => store.requestAgentApproval('ada', another)).toThrow('revision conflict')
  })

  const intentSummary = { intentHash: 'a'.repeat(64), maxSpendCents: 10 }
  it.each<[string, Partial<ReservationRequest>, Options, Partial<AccessGrant>]>([
    ['run', { runId: 'run-2' }, {}, {}],
    ['item', { targetId: 'login-2' }, {}, {}],
    ['signed intent', {}, { intentSummary }, {}],
    ['revision of the grant', {}, {}, { revision: 2 }],
  ])('may not go on with another %s than the owner has approved', (_which, request, options, change) => {
    uses(2)
    const approved = stepUp()
    approve(approved)
    const changed = { ...grant, ...change }
    if (change.revision) store.putAgentGrant('ada', changed, 1)
    const asked = stepUp(request, options, changed)
    expect(asked.id).not.toBe(approved.id)
    expect(statusOf(approved)).toMatchObject({ status: 'approved' })

    // The earlier approval still works for exactly the use it was given for, though a newer
    // request is waiting. With the pause over, that request has no purpose left and is denied.
    expect(reserve(grant).stepUpApprovalId).toBe(approved.id)
    expect(statusOf(approved)).toMatchObject({ status: 'consumed' })
    expect(statusOf(asked)).toMatchObject({ status: 'denied', decidedBy: 'system:account-cap-superseded' })
  })

  it('goes on with the approved use, from zero uses but not from zero cents', () => {
    limit(50, 2)
    uses(2)
    approve(stepUp())
    // The approved use is the first of a new count, the second fills it and the third is refused.
    // Cents go on: 20 before the pause and 20 here, so after the next approval one use reaches 50
    // and another would make 60.
    expect(uses(3)).toEqual(['used', 'used', 'agent_velocity_paused'])
    approve(stepUp())
    expect(uses(2)).toEqual(['used', 'account_daily_spend_limit'])
  })

  it('keeps its pause and the owner’s approval when the use costs too much', () => {
    uses(2)
    const approved = stepUp()
    approve(approved)
    // 20 cents are spent already, so a use at 10 needs a limit of 30. The refusal over money must
    // leave the approval unconsumed, so that it still serves once the limit is raised.
    limit(20, 2)
    expect(outcome(grant)).toBe('account_daily_spend_limit')
    expect(statusOf(approved)).toMatchObject({ status: 'approved' })
    limit(30, 2)
    expect(reserve(grant).stepUpApprovalId).toBe(approved.id)
  })

  it('can’t use the approval of its pause as the approval of a use', () => {
    uses(2)
    const approval = stepUp()
    expect(store.findAgentApproval('ada', approval)).toBeNull()
    approve(approval)
    reserve(grant)
    expect(store.findAgentApproval('ada', approval)).toBeNull()
  })
})

describe('a refusal', () => {
  const signer = aSigner()
  const context = { signer, channel: 'mcp', traceId: 'trace-1', actorId: 'actor-1' } as const

  it('leaves a signed receipt in the chain and a line in the log, and charges nothing', () => {
    limit(100)
    const grant = aStoredGrant('grant', 101)
    expect(outcome(grant, {}, { ...context, validatedShieldApprovalId: 'approval-1' })).toBe(
      'account_daily_spend_limit',
    )
    const about = {
      grantId: 'grant',
      grantRevision: 1,
      actorId: 'actor-1',
      traceId: 'trace-1',
      channel: 'mcp',
      status: 'denied',
      capChallengeId: null,
      validatedShieldApprovalId: 'approval-1',
      unverifiedApprovalCited: false,
      createdAt: '2027-01-01T12:00:00.000Z',
    }
    const [receipt] = store.listAgentReceipts('ada')
    const costs = { spendCents: 0, attemptedSpendCents: 101, currency: 'AUD' }
    expect(receipt).toMatchObject({ ...about, ...costs, error: 'account_daily_spend_limit', signed: true, sequence: 1 })
    expect(store.listAgentAudit('ada')).toMatchObject([
      { ...about, eventType: 'grant.consume_failed', receiptId: receipt?.id, detail: 'account_daily_spend_limit' },
    ])
    // Costs the whole limit of 100, so it passes only if the refused 101 cents were not counted.
    expect(outcome(aStoredGrant('other', 100))).toBe('used')
  })

  it('under a grant that was handed on stays outside the chain, which remains sound', () => {
    limit(0)
    const grant = aStoredGrant('grant', 1)
    const child = { ...grant, id: 'child', parentGrantId: 'grant' }
    outcome(grant, {}, context)
    outcome(child, {}, { ...context, lineage: [child, grant] })
    outcome(grant, {}, context)
    const receipts = store.listAgentReceipts('ada').map(({ grantId, signed }) => [grantId, signed])
    expect(receipts).toEqual([
      ['grant', true],
      ['child', false],
      ['grant', true],
    ])
    // Two are checked, the grant's own: the unsigned receipt between them must not break the link
    // from one to the next.
    expect(verifyAccountChain(store, 'ada', signer.publicKeyInfo.publicKey)).toMatchObject({ ok: true, checked: 2 })
  })
})

it('refuses to charge outside a transaction, or an amount that no grant may have', () => {
  const reserveAlone = () => caps.reserve(aGrant(), aReservationRequest(), { now })
  expect(reserveAlone).toThrow('account caps require the grant transaction')
  // These grants never went through the store, so it is reserve itself that refuses the amounts.
  expect(() => reserve(aGrant({ spendPerUseCents: 0.5 }))).toThrow('spend must be whole AUD cents')
  expect(() => reserve(aGrant({ dailySpendLimitCents: -1 }))).toThrow('spend must be whole AUD cents')
})

it('finds everything by an index, however much the account’s agents have done', () => {
  const prepare = vi.spyOn(store.db, 'prepare')
  new AccountGrantCaps(store)
  const statements = prepare.mock.calls.map(([sql]) => sql)
  prepare.mockRestore()
  const plans = statements.map((sql) => {
    const steps = store.db.prepare(`EXPLAIN QUERY PLAN ${sql}`).all()
    return steps.map(({ detail }) => detail).join('; ')
  })
  // SCAN would be a step that reads a table or an index from end to end, and so takes longer as
  // the history grows.
  expect(plans.join('\n')).not.toContain('SCAN')
  expect(plans).toContainEqual(expect.stringContaining('idx_tavra_cap_uses_age (account_id=? AND used_at<?)'))
  // First the open approvals, then their tags: of these, an agent may have got thousands.
  expect(plans).toContainEqual(expect.stringMatching(/^SEARCH approval USING INDEX idx_vault_approvals_owner_status/))
  // Of the requests that gave way, only those for the same use.
  expect(plans).toContainEqual(expect.stringMatching(/^SEARCH \w+ USING INDEX idx_vault_approvals_binding .*<expr>=/))
  // Which requests are old is found without reading them.
  expect(plans).toContainEqual(expect.stringContaining('USING COVERING INDEX idx_vault_approvals_owner_agent'))
})
