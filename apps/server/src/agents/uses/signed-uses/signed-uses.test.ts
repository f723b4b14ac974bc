/*
 * Sends signed intents through `AgentUses` and checks the answers together with the rows,
 * approvals and audit entries that stay behind. `beforeEach` makes a new fixture, then the agent
 * `bot`, then a key that it registers, and the helpers read these three variables when they are
 * called. Time comes from `ada.clock`, which dates the intents and judges them, so a test moves it
 * to let an intent expire or become valid again. Refusals are compared as text, because the
 * wording can show which of several checks has answered.
 */
import type { AccessGrant, VaultApproval } from '@orvane-tavra/agent-broker'
import type { UseIntent } from '@orvane-tavra/web-core/records'
import { beforeEach, describe, expect, it } from 'vitest'
import { query } from '../../../database/query.ts'
import type { AgentPrincipal } from '../../../http/callers.ts'
import { sha256Hex } from '../../../lib/tokens.ts'
import { AgentUses } from '../agent-uses.ts'
import { ADA, adaWithAgents, aUseOf } from '../test/ada-with-agents.ts'
import { AUDIENCE, anIntentFor, anIntentKey } from './test/an-intent-key.ts'

type IntentKey = ReturnType<typeof anIntentKey>

const ON = { useIntentV2: { enabled: true, audience: AUDIENCE } }
/**
 * A use costs 25 cents, exactly the `maxSpendCents` that `anIntentFor` signs, and the budget
 * covers 40 of them. So a plain intent passes, and one cent less in the signed maximum is enough
 * to refuse it.
 */
const SIGNED = { signedUse: true, missionBudgetCents: 1000, spendPerUseCents: 25, unmetered: undefined } as const

let ada: ReturnType<typeof adaWithAgents>
let bot: AgentPrincipal
let key: IntentKey
beforeEach(() => {
  ada = adaWithAgents(ON)
  bot = ada.anAgent().principal
  key = anIntentKey()
  // An agent's first key counts at once. A later one waits for `decide`, so after another
  // `register` for `bot` this key is still the active one.
  register(key)
})

const register = ({ publicKeyJwk }: IntentKey, agent = bot) =>
  ada.uses.intentKeys.register(agent, { version: 2, publicKeyJwk })
const giveGrant = (over: Partial<AccessGrant> = {}) => ada.giveGrant({ ...SIGNED, ...over })
/**
 * The intent carries the revision that `grant` had when it was given. A use raises the stored
 * revision, so a second use in the same test signs `expectedRevision: 2`. The `jti` is random
 * unless `over` fixes it.
 */
const intentFor = (grant: AccessGrant, over: Partial<UseIntent> = {}, signer = key) =>
  signer.signIntent(anIntentFor(grant, ada.clock.now(), over))
const use = (intent: string, over: object = {}, agent = bot) => ada.uses.useV2(agent, { version: 2, intent, ...over })
const ask = (intent: string, agent = bot) => ada.uses.requestApprovalV2(agent, { version: 2, intent }).record
const approve = ({ id }: VaultApproval) => ada.store.decideAgentApproval('ada', id, 'approve', 'user:ada')
const hashOf = (intent: string) => sha256Hex(intent.slice(0, intent.lastIndexOf('.')))
const rowsOf = (table: string) =>
  query<Record<string, unknown>>(ada.store.db, `SELECT * FROM ${table}`)
    .all()
    .map((row) => ({ ...row }))

/** Returns the refusal as the agent gets it. */
function refused(work: () => unknown): string {
  try {
    work()
  } catch (error) {
    // `status` is taken where `statusCode` is undefined. An error with no status and no code gives
    // a text that starts with `undefined undefined`, so a crash isn't mistaken for one of the
    // refusals below.
    const { status, statusCode = status, code, message } = error as Record<string, unknown>
    return `${statusCode} ${code}: ${message}`
  }
  return 'accepted'
}

const USED = '409 intent_already_used: this signed intent was already used'
const EXPIRED = '400 expired: the intent has expired'
const WRONG_KEY = "403 wrong_key: the intent was not signed with this agent's enrolled key"
/**
 * Several causes share this answer, among them a grant that doesn't exist and one of another
 * agent, so the agent can't tell them apart.
 */
const UNAVAILABLE = '403 use_refused: grant unavailable'

it('a signed use is recorded with the intent that the agent has signed', () => {
  const grant = giveGrant()
  const intent = intentFor(grant, { jti: 'a'.repeat(22) })
  const intentHash = hashOf(intent)
  expect(use(intent)).toMatchObject({ useOrdinal: 1, approvalConsumed: false, intentHash })
  expect(rowsOf('v1_agent_uses')).toMatchObject([
    { intent_hash: intentHash, spend_cents: 25, trace_id: 'run-1', actor_id: 'bot' },
  ])
  // The row holds `exp * 1000`, and `exp` is the clock in whole seconds plus 60. That equals
  // `now() + 60_000` as long as the fixture's clock stands on a full second; half a second later
  // the row would be 500 ms short.
  expect(rowsOf('tavra_use_intent_replay')).toEqual([
    {
      account_id: 'ada',
      kid: key.kid,
      jti: 'a'.repeat(22),
      intent_hash: intentHash,
      expires_at: ada.clock.now() + 60_000,
    },
  ])
  const source = `source {"kind":"grant","grantId":"${grant.id}"}`
  expect(ada.store.listAgentAudit('ada', 1)).toMatchObject([{ detail: `intent ${intentHash}; ${source}` }])
})

describe('an intent', () => {
  it('is good for one use, and the same id for one intent', () => {
    const grant = giveGrant()
    const jti = 'b'.repeat(22)
    const intent = intentFor(grant, { jti })
    use(intent)
    const events = ada.store.listAgentAudit('ada').length
    expect(refused(() => use(intent))).toBe(USED)
    // This is another intent with another hash and the revision that would now fit, but it has the
    // old `jti`. The replay table is searched by account, key and `jti`, so the id alone refuses
    // it.
    expect(refused(() => use(intentFor(grant, { jti, expectedRevision: 2 })))).toBe(USED)
    expect(ada.store.listAgentAudit('ada')).toHaveLength(events)
    expect(use(intentFor(grant, { expectedRevision: 2 }))).toMatchObject({ useOrdinal: 2 })
  })

  it('stays used when it has expired and the clock is set back', () => {
    const grant = giveGrant()
    const intent = intentFor(grant)
    use(intent)
    ada.clock.advance(60_000)
    expect(refused(() => use(intent))).toBe(EXPIRED)
    use(intentFor(grant, { expectedRevision: 2 }))
    // The second use has deleted the first intent's row, because its `expires_at` is not later
    // than the clock. The one row left belongs to the new intent.
    expect(rowsOf('tavra_use_intent_replay')).toHaveLength(1)
    ada.clock.advance(-60_000)
    // With the clock set back the intent is in time again, and its replay row is gone. The refusal
    // now rests on `uses.hasIntent`, which finds the hash in the recorded use.
    expect(refused(() => use(intent))).toBe(USED)
  })

  it('is of no use to another install, another agent or another account', () => {
    const grant = giveGrant()
    const intent = intentFor(grant)
    const thief = ada.anAgent('thief').principal
    const none = '403 no_intent_key: register an intent key for this agent first'
    expect(refused(() => use(intent, {}, thief))).toBe(none)
    expect(refused(() => use(intent, {}, { ...bot, userId: 'bob' }))).toBe(none)

    const own = anIntentKey()
    register(own, thief)
    expect(refused(() => use(intent, {}, thief))).toBe(WRONG_KEY)
    // Here the key fits the sender and the signature is right, so the intent itself passes. What
    // stops it is the grant, which belongs to `bot`.
    const stolen = intentFor(grant, {}, own)
    expect(refused(() => use(stolen, {}, thief))).toBe(UNAVAILABLE)
    expect(refused(() => ask(stolen, thief))).toBe(UNAVAILABLE)
  })

  it('that is sent again and again holds no other back', () => {
    const grant = giveGrant()
    const intent = intentFor(grant)
    use(intent)
    for (let time = 0; time < 100; time++) expect(refused(() => use(intent))).toBe(USED)
    expect(use(intentFor(grant, { expectedRevision: 2 }))).toMatchObject({ useOrdinal: 2 })
  })

  it('isn’t used up by a refusal', () => {
    const grant = giveGrant({ allowedHosts: ['api.example.com'] })
    // One use a minute is allowed. The refusal for the missing host doesn't count towards it, the
    // use after that fills it, and the next intent pauses the agent.
    ada.store.accountGrantCaps.setLimits('ada', { version: 1, dailySpendLimitCents: 5000, agentUsesPerMinute: 1 })
    const destination = { type: 'host', value: 'api.example.com' } as const
    expect(refused(() => use(intentFor(grant)))).toContain('destination_not_allowed')
    use(intentFor(grant, { destination }))

    const intent = intentFor(grant, { destination, expectedRevision: 2 })
    expect(refused(() => use(intent))).toContain('agent_velocity_paused')
    const [stepUp] = ada.store.listAgentApprovals('ada', 'pending')
    expect(stepUp?.inputSummary).toEqual({ intentHash: hashOf(intent), maxSpendCents: 25, destination })
    approve(stepUp!)
    // The same intent goes out again without an `approvalId`. Its refusal had left a pending
    // approval behind but hadn't marked the intent as used, and the server finds the approved one
    // itself.
    expect(use(intent)).toMatchObject({ capApprovalId: stepUp?.id, useOrdinal: 2 })
    expect(refused(() => use(intent))).toBe(USED)
  })
})

describe('the key', () => {
  it('that waits for the owner signs nothing, and the one before it nothing afterwards', () => {
    const grant = giveGrant()
    const next = anIntentKey()
    register(next)
    const [old, early] = [intentFor(grant), intentFor(grant, {}, next)]
    expect(refused(() => use(early))).toBe(WRONG_KEY)
    ada.uses.intentKeys.decide(ADA, next.kid, { version: 2, decision: 'approve' })
    expect(refused(() => use(old))).toBe(WRONG_KEY)
    expect(use(early)).toMatchObject({ useOrdinal: 1 })
  })

  /** Sends an intent and runs `meanwhile` when it is verified, before its use or its approval begins. */
  function sendDuring(send: 'useV2' | 'requestApprovalV2', intent: string, meanwhile: () => void) {
    const { store, credentials, clock } = ada
    let isFirst = true
    // The first reading of the clock is in `verify`, just after the active key was fetched. The
    // time is taken before `meanwhile` runs, so verification still works with the old key and the
    // old time, and later checks meet the new ones.
    const now = () => {
      const time = clock.now()
      if (isFirst) meanwhile()
      isFirst = false
      return time
    }
    return new AgentUses({ store, credentials, now, ...ON })[send](bot, { version: 2, intent })
  }

  it('and the time are checked again when the use begins', () => {
    const intent = intentFor(giveGrant())
    const expire = () => ada.clock.advance(60_000)
    expect(refused(() => sendDuring('useV2', intent, expire))).toBe(EXPIRED)
    ada.clock.advance(-60_000)
    expect(refused(() => sendDuring('requestApprovalV2', intent, expire))).toBe(UNAVAILABLE)
    ada.clock.advance(-60_000)

    const next = anIntentKey()
    register(next)
    const replace = () => void ada.uses.intentKeys.decide(ADA, next.kid, { version: 2, decision: 'approve' })
    // The words `active key`, where `WRONG_KEY` says `enrolled key`, show that `assertUsable` has
    // refused inside the transaction and not the verification before it.
    expect(refused(() => sendDuring('useV2', intent, replace))).toBe(
      "403 wrong_key: the intent was not signed with this agent's active key",
    )
    expect(rowsOf('v1_agent_uses')).toEqual([])
  })
})

// A use costs 25 cents, so a signed maximum of 24 and a budget of 24 both miss by one. The
// signature was accepted by then, yet no replay row may stay, or a refusal would use up the
// intent.
it.each<[string, Partial<AccessGrant>, Partial<UseIntent>, string]>([
  ['on a grant for unsigned uses', { signedUse: undefined, missionBudgetCents: undefined }, {}, 'grant_not_signed_use'],
  ['that costs a cent more than was signed', {}, { maxSpendCents: 24 }, 'cost_above_signed_max'],
  ['beyond the budget', { missionBudgetCents: 24 }, {}, 'mission_budget_exhausted'],
])('a signed use %s is refused', (_about, grant, over, code) => {
  expect(refused(() => use(intentFor(giveGrant(grant), over)))).toBe(`403 ${code}: ${code}`)
  expect(rowsOf('tavra_use_intent_replay')).toEqual([])
})

it('an account that accepts only signed uses accepts them', () => {
  const grant = giveGrant()
  ada.uses.intentKeys.setSignedOnly(ADA, { version: 2, signedOnly: true })
  expect(refused(() => ada.uses.use(bot, aUseOf(grant)))).toContain('signed_use_required')
  expect(use(intentFor(grant))).toMatchObject({ useOrdinal: 1 })
})

describe('an approval that is asked for with an intent', () => {
  it('serves that intent alone', () => {
    const grant = giveGrant({ approvalMode: 'per_use' })
    const [intent, other] = [intentFor(grant), intentFor(grant)]
    expect(refused(() => use(intent))).toContain('approval required')

    const asked = ask(intent)
    expect(asked).toMatchObject({
      status: 'pending',
      grantRevision: 1,
      agentId: 'bot',
      inputSummary: { intentHash: hashOf(intent), maxSpendCents: 25 },
    })
    expect(ada.store.listAgentAudit('ada', 1)).toMatchObject([
      {
        eventType: 'approval.requested',
        status: 'awaiting_approval',
        agentUid: bot.agentUid,
        approvalId: asked.id,
        detail: `intent ${hashOf(intent)}`,
      },
    ])
    expect(ada.credentials.grantBoundTo('ada', grant.id), 'no other install can take it over').toBe(bot.agentUid)
    const again = ask(intent)
    expect(ada.store.listAgentApprovals('ada', 'pending')).toHaveLength(2)

    for (const approval of [asked, again]) approve(approval)
    const cited = { approvalId: asked.id }
    expect(refused(() => use(other, cited))).toContain('approval_mismatch')
    expect(refused(() => ada.uses.use(bot, aUseOf(grant, cited)))).toContain('approval_mismatch')
    expect(use(intent, cited)).toMatchObject({ approvalConsumed: true })
    // `again` is approved and unspent, so this refusal comes from the used intent and not from the
    // approval.
    expect(refused(() => use(intent, { approvalId: again.id }))).toBe(USED)
  })

  it.each<[string, Partial<AccessGrant>, Partial<UseIntent>, string]>([
    ['a grant that doesn’t exist', {}, { grantId: 'other' }, UNAVAILABLE],
    ['another agent’s grant', { agentId: 'other' }, {}, UNAVAILABLE],
    ['a grant that has changed', {}, { expectedRevision: 2 }, UNAVAILABLE],
    ['a login outside the grant', {}, { targetId: 'login-2' }, UNAVAILABLE],
    ['a login in another vault than the agent says', {}, { targetVaultId: 'work' }, UNAVAILABLE],
    ['no host, where the grant names hosts', { allowedHosts: ['api.example.com'] }, {}, UNAVAILABLE],
    ['another purpose', {}, { purpose: 'Buy' }, '403 use_refused: approval does not match the grant'],
    [
      'a grant for unsigned uses',
      { signedUse: undefined, missionBudgetCents: undefined },
      {},
      '403 grant_not_signed_use: grant_not_signed_use',
    ],
  ])('isn’t made for %s, and nothing stays of it', (_about, over, changes, expected) => {
    const grant = giveGrant(over)
    expect(refused(() => ask(intentFor(grant, changes)))).toBe(expected)
    expect([ada.store.listAgentApprovals('ada'), ada.store.listAgentAudit('ada')]).toEqual([[], []])
    // A request that succeeds binds the grant to the asking install. After a refused one it has to
    // stay unbound, or a failed request could still claim the grant.
    expect(ada.credentials.grantBoundTo('ada', grant.id)).toBeNull()
  })

  it('isn’t made for a grant from another agent once nobody vouches for it', () => {
    const helper = ada.anAgent('helper').principal
    const own = anIntentKey()
    register(own, helper)
    const { id: parentGrantId } = giveGrant({ maxUses: 5 })
    const handedOn = { version: 1, parentGrantId, expectedRevision: 1, childAgentUid: helper.agentUid, runId: 'run-1' }
    const intent = intentFor(ada.uses.delegation.delegate(bot, handedOn).grant, {}, own)

    const { store, credentials, clock } = ada
    // It shares the store and the credentials with `ada.uses` but is given no signer, and it
    // refuses the handed-on grant. The same intent goes through `ada.uses` afterwards, so the
    // grant and the intent are in order.
    const withoutSigner = new AgentUses({ store, credentials, now: clock.now, ...ON })
    expect(refused(() => withoutSigner.requestApprovalV2(helper, { version: 2, intent }))).toBe(UNAVAILABLE)
    expect(ask(intent, helper)).toMatchObject({ status: 'pending', agentId: 'helper' })
  })

  it('isn’t made for a grant of another install, or with a credential that has ended', () => {
    const grant = giveGrant()
    ada.credentials.bindGrant('ada', grant.id, ada.anAgent('other').principal.agentUid)
    expect(refused(() => ask(intentFor(grant)))).toBe(UNAVAILABLE)
    const intent = intentFor(giveGrant())
    // `bot` is still the principal from before the revocation, as when a body arrives late. The
    // request has to read the credential again to notice.
    ada.credentials.revoke(ADA, bot.credentialId)
    expect(refused(() => ask(intent))).toBe('401 unauthorised: unauthorised')
  })
})

it('while signed uses are off, nothing else is looked at', () => {
  const { uses } = adaWithAgents()
  const off = '404 intent_v2_disabled: signed USE intents are not enabled'
  // `null` is no valid body either, so the 404 shows that the setting is asked first.
  expect(refused(() => uses.useV2(bot, null))).toBe(off)
  expect(refused(() => uses.requestApprovalV2(bot, null))).toBe(off)
})

// Leaving the setting out means off, as in the test above, but `null` is an error. The last
// address is refused with its 615 characters, and the one before the `ftp` address for its closing
// slash.
it.each([
  null,
  {},
  { enabled: 'yes', audience: AUDIENCE },
  { enabled: true, audience: null },
  { enabled: true, audience: `${AUDIENCE}/` },
  { enabled: true, audience: 'ftp://vault.example' },
  { enabled: true, audience: `https://${'vault.'.repeat(100)}example` },
])('a host can’t start the server with the setting %j', (useIntentV2) => {
  expect(() => adaWithAgents({ useIntentV2: useIntentV2 as never })).toThrow(
    'useIntentV2 must be { enabled, audience }',
  )
})
