/*
 * Runs uses of grants against the store of a fresh fixture and compares three traces: what the
 * agent gets back, the rows in v1_agent_uses, and the audit lines and receipts. A test gives a
 * grant, tries a use through the helpers below, and then reads the store. The helpers share the
 * variables ada and bot, which are rebuilt before each test. The first half covers single uses and
 * their refusals, and the rest covers agents that go on after being refused, where the number of
 * rows matters as much as the answer.
 */
import type { AccessGrant, VaultApproval } from '@orvane-tavra/agent-broker'
import { beforeEach, describe, expect, it } from 'vitest'
import { refusal } from '../../accounts/test/an-account-service.ts'
import { query } from '../../database/query.ts'
import type { AgentPrincipal } from '../../http/callers.ts'
import { sha256Hex } from '../../lib/tokens.ts'
import { verifyAccountChain } from '../evidence/receipts/receipt-chain.ts'
import { anApproval } from '../test/records.ts'
import { AgentUses } from './agent-uses.ts'
import { ADA, adaWithAgents, aUseOf } from './test/ada-with-agents.ts'

type Ada = ReturnType<typeof adaWithAgents>

/**
 * The helpers read these two when they are called, not when they are defined. A test that builds
 * another ada must therefore take its bot from that one too, or the credential would belong to the
 * former store.
 */
let ada: Ada
let bot: AgentPrincipal
beforeEach(() => {
  ada = adaWithAgents()
  bot = ada.anAgent().principal
})

/**
 * A grant passed here is a snapshot. A use that succeeds raises the revision in the store, so a
 * second use needs either a freshly read grant or an explicit expectedRevision, else it fails as a
 * conflict.
 */
const use = (grant: AccessGrant, over: object = {}, agent = bot) => ada.uses.use(agent, aUseOf(grant, over))
const storedUses = () => query<Record<string, unknown>>(ada.store.db, 'SELECT * FROM v1_agent_uses').all()
const newestEvent = () => ada.store.listAgentAudit('ada', 1)[0]
/**
 * Reads the count from the store, because the grant object in the test's hands doesn't change when
 * it is used.
 */
const countOf = ({ id }: AccessGrant) => ada.store.getAgentGrant('ada', id)?.usedCount

/** Returns the refusal as the agent gets it, and checks that the use left only one line in the log. */
function refused(work: () => unknown) {
  const events = ada.store.listAgentAudit('ada').length
  let thrown: { name?: string; code?: string; status?: number; message?: string } = {}
  try {
    work()
  } catch (error) {
    // If nothing is thrown, this stays an empty object, and the missing status, code and message
    // make the caller's comparison fail.
    thrown = error as typeof thrown
  }
  // The whole table must be empty, so this helper fits only before the first successful use of a
  // test, or after its rows were deleted.
  expect(storedUses()).toEqual([])
  expect(ada.store.listAgentAudit('ada')).toHaveLength(events + 1)
  expect(newestEvent()).toMatchObject({ eventType: 'grant.consume_failed', status: 'denied', agentUid: bot.agentUid })
  // Four places: the HTTP status, or the class name for an error without one, then the code, the
  // message for the agent, and the detail that only the log has. The last two often differ on
  // purpose.
  return [thrown.status ?? thrown.name, thrown.code, thrown.message, newestEvent()?.detail]
}

describe('a use', () => {
  it('is counted, recorded and answered with a handle that only the agent has', () => {
    const grant = ada.giveGrant({ spendPerUseCents: 25, unmetered: undefined })
    const answer = use(grant)
    // Unpadded base64url needs 43 characters for 32 bytes: 256 bits at 6 bits each, rounded up.
    // That also fits the 1 to 64 characters that the result route accepts as a handle.
    expect(answer).toEqual({
      handle: expect.stringMatching(/^[A-Za-z0-9_-]{43}$/),
      grant: { ...grant, usedCount: 1, revision: 2, updatedAt: '2027-01-01T12:00:00.000Z' },
      useOrdinal: 1,
      approvalConsumed: false,
      capApprovalConsumed: false,
      capApprovalId: null,
    })
    expect(ada.store.getAgentGrant('ada', grant.id)).toEqual(answer.grant)
    // The row holds the digest of the handle and not the handle itself, so the later report is
    // matched by hashing what the agent sends. The result stays null until then.
    expect(storedUses()).toEqual([
      expect.objectContaining({
        handle_hash: sha256Hex(answer.handle),
        account_id: 'ada',
        agent_id: 'bot',
        credential_id: bot.credentialId,
        grant_revision: 2,
        use_ordinal: 1,
        trace_id: 'run-1',
        actor_id: 'bot',
        purpose: grant.purpose,
        channel: 'cli',
        created_at: ada.clock.now(),
        result_status: null,
        spend_cents: 25,
      }),
    ])
    expect(newestEvent()).toMatchObject({
      eventType: 'execution.started',
      status: 'running',
      agentUid: bot.agentUid,
      traceId: 'run-1',
      actorId: 'bot',
      useOrdinal: 1,
      approvalId: null,
      detail: `source {"kind":"grant","grantId":"${grant.id}"}`,
    })
  })

  it('belongs to the install that used the grant first, and to no later one of the same name', () => {
    const grant = ada.giveGrant()
    use(grant)
    // The first use left a row, and refused() insists on an empty table. Deleting it doesn't undo
    // the tie between the grant and the first install, which is what this test is about.
    ada.store.db.exec('DELETE FROM v1_agent_uses')
    ada.credentials.revoke(ADA, bot.credentialId)
    bot = ada.anAgent().principal
    // The first use moved the grant from revision 1 to 2. Naming 2 rules out a revision conflict
    // as the reason for the refusal.
    const refusal = refused(() => use(grant, { expectedRevision: 2 }))
    expect(refusal).toEqual([
      'UseRefusal',
      undefined,
      'grant_unavailable',
      `grant_unavailable; source {"kind":"grant","grantId":"${grant.id}"}`,
    ])
  })
})

/**
 * An item outside the grant and one that doesn't exist get this same answer, so an agent can't
 * learn from a refusal which items there are.
 */
const GONE = ['UseRefusal', undefined, 'target_unavailable', 'use_refused']
/**
 * The table below is evaluated before any grant exists, so the id is fixed here and given to the
 * grant in the test.
 */
const byGrant = 'source {"kind":"grant","grantId":"grant-1"}'

// Each row gives the changes to the grant, the changes to the request, and the four places that
// refused() returns. A new grant has revision 1, so expecting 2 is a conflict. An approval that
// was cited without being checked shows in the log's detail, but not in the message.
it.each<[string, Partial<AccessGrant>, object, unknown[]]>([
  ['no such grant', {}, { grantId: 'other' }, [403, 'use_refused', 'grant unavailable', 'grant unavailable']],
  ['the grant of another agent', { agentId: 'x' }, {}, [403, 'use_refused', 'grant unavailable', 'grant unavailable']],
  ['an item outside the grant', {}, { targetId: 'login-2' }, GONE],
  ['an item that does not exist', {}, { targetId: 'nothing' }, GONE],
  ['the same in a grant that names hosts', { allowedHosts: ['api.example.com'] }, { targetId: 'nothing' }, GONE],
  ['the same in a grant for a vault', { target: { type: 'vault', id: 'home' } }, { targetId: 'nothing' }, GONE],
  ['an item in another vault than the agent says', {}, { targetVaultId: 'work' }, GONE],
  [
    'a grant that has changed',
    {},
    { expectedRevision: 2 },
    [409, 'revision_conflict', 'the grant changed', 'revision conflict'],
  ],
  ['another purpose', {}, { purpose: 'Buy' }, [403, 'use_refused', 'purpose mismatch', `purpose mismatch; ${byGrant}`]],
  [
    'an approval that nobody has checked',
    {},
    { purpose: 'Buy', approvalId: 'approval-9' },
    [
      403,
      'use_refused',
      'purpose mismatch',
      `purpose mismatch; unverified approval id cited, not required, ignored; ${byGrant}`,
    ],
  ],
])('a use is refused and logged with %s', (_about, grant, over, expected) => {
  const given = ada.giveGrant({ id: 'grant-1', ...grant })
  expect(refused(() => use(given, over))).toEqual(expected)
  expect(countOf(given)).toBe(0)
})

it('an account that accepts only signed uses refuses any other', () => {
  const grant = ada.giveGrant()
  // The setting is written straight into its table. The requests that use() sends carry no signed
  // intent, so the first one is refused.
  ada.store.db.exec("INSERT INTO tavra_use_intent_settings VALUES ('ada', 1)")
  const code = 'signed_use_required'
  expect(refused(() => use(grant))).toEqual([403, code, code, code])
})

describe('a credential that ends while the request is still arriving', () => {
  it('is refused, and the log says so', () => {
    const grant = ada.giveGrant()
    // The principal was obtained before the revocation and is still passed on, as happens when a
    // slow body outlasts its credential. Only a check within the use itself can notice.
    ada.credentials.revoke(ADA, bot.credentialId)
    const cited = { approvalId: 'approval-1' }
    const [name, , message, detail] = refused(() => use(grant, cited))
    expect([name, message]).toEqual(['AuthError', 'unauthorised'])
    // The log names the cause, while the agent hears no more than that it is unauthorised.
    expect(detail).toBe('credential_not_live; unverified approval id cited')
  })

  it('leaves nothing behind when the whole account was deleted', () => {
    const grant = ada.giveGrant()
    ada.store.db.exec("DELETE FROM accounts WHERE id = 'ada'")
    // This can't go through refused(), which demands one new audit line. With the account gone,
    // the log must stay empty.
    expect(refusal(() => use(grant))).toBe('401 unauthorised: unauthorised')
    expect(ada.store.listAgentAudit('ada')).toEqual([])
  })
})

describe('an approval', () => {
  // Ties the approval to the grant's id and to the revision of the snapshot passed in; anything in
  // over wins over both.
  const asked = (grant: AccessGrant, over: Partial<VaultApproval> = {}) => {
    const { revision: grantRevision } = grant
    return ada.store.requestAgentApproval('ada', anApproval({ grantId: grant.id, grantRevision, ...over })).record
  }

  it('is needed where the grant asks for it, and serves one use', () => {
    const grant = ada.giveGrant({ approvalMode: 'per_use' })
    const source = `source {"kind":"grant","grantId":"${grant.id}"}`
    expect(refused(() => use(grant))).toEqual([
      'ApprovalRequiredError',
      'approval_required',
      'approval required',
      `approval required; ${source}`,
    ])

    const { id: approvalId } = asked(grant)
    ada.store.decideAgentApproval('ada', approvalId, 'approve', 'user:ada')
    expect(use(grant, { approvalId })).toMatchObject({ approvalConsumed: true, capApprovalId: null })
    expect(storedUses()).toMatchObject([{ approval_id: approvalId }])
    expect(newestEvent()).toMatchObject({ approvalId, detail: source })
    // Revision 2 is the right one after the first use, so what fails here is the approval, which
    // is already spent.
    expect(() => use(grant, { approvalId, expectedRevision: 2 })).toThrow('approval_mismatch')
    const detail = `approval_mismatch; unverified approval id cited; ${source}`
    // The approvalId field is filled only when the approval was really consumed. One that was
    // merely cited is mentioned in the detail, and the field stays null.
    expect(newestEvent()).toMatchObject({ approvalId: null, detail })
  })

  it('that is cited for nothing stays as it is', () => {
    const grant = ada.giveGrant()
    const { id: approvalId } = asked(grant)
    ada.store.decideAgentApproval('ada', approvalId, 'approve', 'user:ada')
    expect(use(grant, { approvalId })).toMatchObject({ approvalConsumed: false })
    // The grant needs no approval, so the one cited is not spent and its status remains approved.
    expect(ada.store.getAgentApproval('ada', approvalId)?.status).toBe('approved')
    expect(newestEvent()?.detail).toMatch(/^unverified approval id cited, not required, ignored; source /)
  })
})

it('what the owner approved for an install behind the hosted endpoint serves no other, even where none is needed', () => {
  const grant = ada.giveGrant()
  // Ties approval-1 to the bot's credential and approval-2 to that of another install. The grant
  // asks for no approval, yet citing the other install's is still refused, while citing its own
  // passes without consuming anything.
  ada.store.db.exec(`
    INSERT INTO remote_mcp_operations (operation_id, account_id, credential_id, grant_id, target_id, run_id, approval_id,
      created_at)
    VALUES ('one', 'ada', '${bot.credentialId}', '', '', '', 'approval-1', 0),
      ('two', 'ada', '${ada.anAgent('other').principal.credentialId}', '', '', '', 'approval-2', 0)`)
  expect(refused(() => use(grant, { approvalId: 'approval-2' }))).toContain('approval_mismatch')
  expect(use(grant, { approvalId: 'approval-1' })).toMatchObject({ approvalConsumed: false })
})

describe('a grant that names hosts', () => {
  const host = (value: string) => ({ destination: { type: 'host', value } })

  it.each([
    ['no destination', {}],
    ['an origin', { destination: { type: 'origin', value: 'https://api.example.com' } }],
    ['another host', host('api.example.org')],
  ])('refuses %s, which only costs the agent a receipt', (_about, over) => {
    // Only a destination of type host is compared with the list: the origin in the second case has
    // the permitted host name and is refused all the same.
    const grant = ada.giveGrant({ allowedHosts: ['api.example.com'] })
    const answer = refused(() => use(grant, { ...over, approvalId: 'approval-1' }))
    expect(answer).toEqual([
      403,
      'destination_not_allowed',
      'the destination is not allowed by this grant',
      'destination_not_allowed; unverified approval id cited',
    ])
    expect(ada.store.getAgentGrant('ada', grant.id)).toEqual(grant)
    // A refusal over the destination doesn't tie the grant to this install. A refusal by the
    // owner's limits does, as a later test shows.
    expect(ada.credentials.grantBoundTo('ada', grant.id)).toBeNull()
    const [receipt] = ada.store.listAgentReceipts('ada')
    expect(receipt).toMatchObject({
      status: 'denied',
      error: 'destination_not_allowed',
      useOrdinal: null,
      spendCents: 0,
      signed: true,
      sequence: 1,
    })
    // The receipt must name neither the host that was asked for nor those of the grant; both
    // contain this word.
    expect(JSON.stringify(receipt)).not.toContain('example')
    expect(newestEvent()?.receiptId).toBe(receipt?.id)
    expect(verifyAccountChain(ada.store, 'ada', ada.signer.publicKeyInfo.publicKey)).toMatchObject({ ok: true })
  })

  it('releases to those hosts', () => {
    const grant = ada.giveGrant({ allowedHosts: ['*.example.com'] })
    expect(use(grant, host('api.example.com'))).toMatchObject({ useOrdinal: 1 })
  })
})

/**
 * Stands outside the tests because the table below needs it before they run. The id is the one
 * that anApproval gives by default.
 */
const cited = { approvalId: 'approval-1' }

it('a refusal by the owner’s limits keeps its records and the install, and counts nothing', () => {
  // No use came before, so this single price is enough to go beyond the limit of the day.
  const grant = ada.giveGrant({ spendPerUseCents: 5001, unmetered: undefined })
  expect(() => use(grant)).toThrow('account_daily_spend_limit')
  expect(ada.store.listAgentAudit('ada')).toMatchObject([{ detail: 'account_daily_spend_limit' }])
  expect(ada.store.listAgentReceipts('ada')).toMatchObject([{ status: 'denied', signed: true }])
  // The limits are checked after the grant was tied to the install, and that tie is kept although
  // the use is neither counted nor stored.
  expect(ada.credentials.grantBoundTo('ada', grant.id)).toBe(bot.agentUid)
  expect([countOf(grant), storedUses()]).toEqual([0, []])
})

it.each<[string, AccessGrant['approvalMode'], object, object]>([
  ['none', 'none', {}, { unverifiedApprovalCited: false, validatedShieldApprovalId: null }],
  ['one that nobody has checked', 'none', cited, { unverifiedApprovalCited: true, validatedShieldApprovalId: null }],
  ['the owner’s', 'per_use', cited, { unverifiedApprovalCited: false, validatedShieldApprovalId: 'approval-1' }],
])(
  'the receipt of a use beyond a limit tells of the approval that was cited: %s',
  (_which, approvalMode, over, told) => {
    const grant = ada.giveGrant({ approvalMode, spendPerUseCents: 5001, unmetered: undefined })
    // The approval is requested and approved in all three cases. What the receipt says depends on
    // whether the grant needs one and whether the use cites it: under the mode none, even an
    // approved one counts as unverified.
    ada.store.requestAgentApproval('ada', anApproval({ grantId: grant.id }))
    ada.store.decideAgentApproval('ada', 'approval-1', 'approve', 'user:ada')
    expect(() => use(grant, over)).toThrow('account_daily_spend_limit')
    expect(ada.store.listAgentReceipts('ada')).toMatchObject([told])
  },
)

describe('the server’s own rules about approvals', () => {
  it('ask the owner about everything, or about everything but reading', () => {
    ada = adaWithAgents({ requireAgentShieldApproval: true })
    bot = ada.anAgent().principal
    expect(() => use(ada.giveGrant())).toThrow(expect.objectContaining({ reason: 'shield_strict' }))

    ada = adaWithAgents({ approvalCategories: true })
    bot = ada.anAgent().principal
    expect(() => use(ada.giveGrant({ category: 'money' }))).toThrow(
      expect.objectContaining({ reason: 'shield_category' }),
    )
    expect(newestEvent()).toMatchObject({ category: 'money' })
    expect(use(ada.giveGrant({ category: 'read' }))).toMatchObject({ category: 'read' })
    expect(newestEvent()).toMatchObject({ category: 'read' })
  })

  it.each([
    [{ requireAgentShieldApproval: '0' as never }, 'Agent Shield strict mode must be boolean'],
    [{ approvalCategories: 1 as never }, 'Agent approval categories mode must be boolean'],
  ])('are never anything but on or off', (wrong, message) => {
    // The one wrong setting is spread over two right ones, so the message must be about that one.
    // A string such as '0' would be truthy if it were let through.
    const { store, credentials } = ada
    const right = { requireAgentShieldApproval: false, approvalCategories: false }
    expect(() => new AgentUses({ store, credentials, ...right, ...wrong })).toThrow(message)
  })
})

describe('an agent that is refused without end', () => {
  // Makes the attempts without moving the clock, so they all fall within the same minute. Each
  // result is the text of the refusal, or 'accepted'.
  const tryOften = (times: number, grant: AccessGrant, over: object = {}) =>
    Array.from({ length: times }, () => refusal(() => use(grant, over)))
  const countRows = (table: string) =>
    query<{ count: number }>(ada.store.db, `SELECT count(*) AS count FROM ${table}`).get()!.count
  const approve = ({ id }: Pick<VaultApproval, 'id'>) => ada.store.decideAgentApproval('ada', id, 'approve', 'user:ada')
  const WAIT = 'too many uses were refused; wait a minute, then retry'

  // The last column is how many receipts the first 60 refusals leave: none for a wrong purpose,
  // one each for a wrong host or a limit.
  it.each<[string, Partial<AccessGrant>, object, number]>([
    ['for another purpose', {}, { purpose: 'Buy' }, 0],
    ['for another host', { allowedHosts: ['api.example.com'] }, {}, 60],
    ['beyond a limit', { spendPerUseCents: 6000, unmetered: undefined }, {}, 60],
  ])('%s has to wait, so that all it has tried stands in the log', (_why, over, asked, receipts) => {
    const grant = ada.giveGrant(over)
    expect(tryOften(60, grant, asked)).not.toContain(WAIT)
    // The limit holds for the grant, whatever the reason: even a request without the earlier fault
    // has to wait now.
    expect(new Set(tryOften(500, grant))).toEqual(new Set([WAIT]))
    // 560 attempts leave 61 lines: 60 with their real reason and one for all 500 that had to wait.
    // Those that wait leave no receipt.
    expect([countRows('vault_agent_audit'), countRows('vault_agent_receipts')]).toEqual([61, receipts])
    expect(newestEvent()).toMatchObject({ grantId: grant.id, status: 'denied' })
    expect(newestEvent()?.detail).toMatch(/^not_tried_after_many_refusals\b/)

    // Neither another grant of the same agent nor another agent is held up. The other agent is
    // refused only because the grant isn't its own.
    expect(tryOften(1, ada.giveGrant()), 'under another grant').toEqual(['accepted'])
    const other = ada.anAgent('other').principal
    expect(refusal(() => use(grant, {}, other))).toBe('grant unavailable')
    expect(newestEvent()).toMatchObject({ agentId: 'other', detail: 'grant unavailable' })

    ada.clock.advance(60_000)
    expect(tryOften(1, grant, asked)).not.toContain(WAIT)
  })

  it('can’t go on by naming ever more grants that it can’t use', () => {
    const free = ada.giveGrant()
    // Three kinds of grant that can't serve: another agent's, one that expired an hour before the
    // fixture's noon, and one whose id was made up anew for each round.
    const useless = (count: number) => [
      ada.giveGrant({ agentId: 'other' }),
      ada.giveGrant({ expiresAt: '2027-01-01T11:00:00.000Z' }),
      { ...free, id: `invented-${count}` },
    ]
    const refusals = Array.from({ length: 50 }, (_, count) => useless(count))
      .flat()
      .flatMap((grant) => tryOften(1, grant))
    // Of 150 attempts on 150 different grants, the first 60 get their real reason, which is 20
    // rounds of three. Grants that the agent can't use thus share one count, where each usable
    // grant has its own.
    expect(refusals.indexOf(WAIT)).toBe(60)
    expect(new Set(refusals.slice(60))).toEqual(new Set([WAIT]))
    expect(countRows('vault_agent_audit')).toBe(61)
    expect(tryOften(1, free)).toEqual(['accepted'])
  })

  it('under many grants leaves no more than ten of them would', () => {
    const refusals = Array.from({ length: 15 }, () => tryOften(60, ada.giveGrant(), { purpose: 'Buy' })).flat()
    // 15 grants with 60 attempts each make 900. Each grant alone stays within its 60, so what
    // stops the agent at 600 is a second limit over all its grants together.
    expect(refusals.indexOf(WAIT)).toBe(600)
    expect(countRows('vault_agent_audit')).toBe(601)
  })

  it('because many grants have changed leaves no more lines than for one', () => {
    const refusals = Array.from({ length: 15 }, () => tryOften(60, ada.giveGrant(), { expectedRevision: 9 })).flat()
    // A changed grant is an honest reason to retry, so the answer never turns into a wait. Only
    // the log is capped: 900 attempts leave 60 lines, whatever the number of grants.
    expect(new Set(refusals)).toEqual(new Set(['the grant changed']))
    expect(countRows('vault_agent_audit')).toBe(60)
  })

  /** A grant that the agent has used too fast, so that it is paused, and another. */
  function twoGrantsOfPausedAgent() {
    // Both allow 100 uses, so that the 30 below are stopped by the pace and not by the grant's own
    // count.
    const [grant, another] = [ada.giveGrant({ maxUses: 100 }), ada.giveGrant({ maxUses: 100 })]
    // Each use raises the revision, so the grant is read again before the next one.
    const latest = () => ada.store.getAgentGrant('ada', grant.id)!
    for (let count = 1; count <= 30; count++) use(latest())
    return { another, latest }
  }
  const PAUSED = 'this agent is paused until the account owner lets it go on'

  it('because it is paused can retry two jobs each second for a day, and leaves two receipts', () => {
    const { another, latest } = twoGrantsOfPausedAgent()
    const asked = new Set<string>()
    // 3600 rounds of 23 seconds are 82,800 seconds, or 23 hours. Even rounds try the first grant
    // and odd ones the other.
    for (let second = 0; second < 3600; second++) {
      expect(tryOften(1, second % 2 ? another : latest())).toEqual(['agent_velocity_paused'])
      const [question, ...more] = ada.store.listAgentApprovals('ada', 'pending')
      // At most one question is open at a time, although the two jobs take turns in asking.
      expect(more).toEqual([])
      asked.add(question!.id)
      ada.clock.advance(23_000)
    }
    expect(asked.size).toBe(2)
    // The 30 lines are the uses that succeeded. Each of the two jobs adds one line and one
    // receipt, however often it retries.
    expect([countRows('vault_agent_audit'), countRows('vault_agent_receipts')]).toEqual([30 + 2, 2])
  })

  it('because it is paused can’t bury its owner in receipts by asking for ever more, and goes on when it may', () => {
    const { another, latest } = twoGrantsOfPausedAgent()
    const refusals = Array.from({ length: 150 }, (_, run) => tryOften(1, latest(), { runId: `run-${run}` })).flat()
    expect(new Set(refusals)).toEqual(new Set(['agent_velocity_paused', PAUSED]))
    // Each run is a new use to ask about. The first 60, run-0 to run-59, still replace the
    // question to the owner; from then on the answer is only that the agent is paused.
    expect(refusals.indexOf(PAUSED)).toBe(60)
    // Of the 150 refusals, only 20 leave a line and a receipt.
    expect([countRows('vault_agent_audit'), countRows('vault_agent_receipts')]).toEqual([30 + 20, 20])

    // The last use that was tried is the one about which the owner is asked.
    ada.store.listAgentApprovals('ada', 'pending').forEach(approve)
    // The owner's yes is for the one use that was asked about, not for the agent as a whole, so
    // another grant stays paused.
    expect(tryOften(1, another)).toEqual([PAUSED])
    expect(tryOften(1, latest(), { runId: 'run-59' })).toEqual(['accepted'])
    expect(newestEvent()?.detail).toMatch(/^account cap approval [\w-]+; source /)
    // The use of run-59 was the first of a new series, and these 29 bring it to 30 again, which
    // pauses the agent anew.
    for (let count = 2; count <= 30; count++) use(latest())
    expect(tryOften(1, latest()), 'paused again, it asks its owner again').toEqual(['agent_velocity_paused'])
    expect(ada.store.listAgentApprovals('ada', 'pending')).toHaveLength(1)
    expect(countRows('vault_agent_receipts')).toBe(21)
  })

  it('for other reasons while it is paused learns those, and still has its owner asked about another use', () => {
    const [grant, another] = [ada.giveGrant({ maxUses: 100 }), ada.giveGrant()]
    const latest = () => ada.store.getAgentGrant('ada', grant.id)!
    for (let count = 1; count <= 30; count++) use(latest())
    expect(tryOften(1, latest())).toEqual(['agent_velocity_paused'])
    // A wrong purpose is told as such even during the pause, and it uses up the attempts of this
    // grant alone. The other grant can still put its question to the owner.
    expect(new Set(tryOften(100, latest(), { purpose: 'Buy' }))).toEqual(new Set(['purpose mismatch', WAIT]))
    expect(tryOften(1, another)).toEqual(['agent_velocity_paused'])
  })

  it('because an approval is missing goes on as soon as its owner has approved the use', () => {
    const grant = ada.giveGrant({ approvalMode: 'per_use', allowedHosts: ['api.example.com'] })
    const destination = { type: 'host', value: 'api.example.com' }
    const { record } = ada.store.requestAgentApproval('ada', anApproval({ grantId: grant.id }))
    const asked = { approvalId: record.id, destination }
    // The approval is requested but not yet decided, so citing it doesn't help, and the attempts
    // run out.
    expect(new Set(tryOften(100, grant, asked))).toEqual(new Set(['approval required', WAIT]))
    approve(record)

    // An approval is no way around the limit, neither for its own use nor for another.
    const other = ada.giveGrant()
    tryOften(60, other, { purpose: 'Buy' })
    // The approval belongs to the first grant. Citing it under another one that has used up its
    // attempts changes nothing.
    expect(tryOften(1, other, { approvalId: record.id })).toEqual([WAIT])
    // Once approved, the use gets 60 attempts of its own, although its grant had already run out.
    // These fail for want of a destination, each with a receipt, and they don't spend the
    // approval.
    expect(tryOften(500, grant, { approvalId: record.id }).indexOf(WAIT)).toBe(60)
    expect(countRows('vault_agent_receipts')).toBe(60)
    ada.clock.advance(60_000)
    tryOften(100, grant, { destination })
    // The 100 attempts without the approval ran out again, but they count apart from the approved
    // use, which passes at once.
    expect(tryOften(1, grant, asked)).toEqual(['accepted'])
  })

  it('because its grant has changed goes on, and can hide nothing behind that', () => {
    const grant = ada.giveGrant({ target: { type: 'vault', id: 'home' } })
    const targets = ['login-1', 'nothing', 'bobs-login']
    // The revision is compared before the target is looked at, so three different targets get one
    // and the same answer and the agent learns nothing about them.
    const refusals = targets.flatMap((targetId) => tryOften(100, grant, { expectedRevision: 9, targetId }))
    expect(new Set(refusals)).toEqual(new Set(['the grant changed']))
    expect(countRows('vault_agent_audit')).toBe(60)
    expect(newestEvent()?.detail).toMatch(/^revision conflict; further refusals within a minute are not listed$/)

    expect(use(grant).useOrdinal).toBe(1)
    // Revision 2 is current after the use above. The refusal is now about the target and gets its
    // own line, though the conflicts of the same minute are no longer listed.
    tryOften(1, grant, { expectedRevision: 2, targetId: 'nothing' })
    expect(newestEvent()).toMatchObject({ targetId: 'nothing', status: 'denied' })
  })
})
