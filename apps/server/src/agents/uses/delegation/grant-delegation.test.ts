/*
 * Checks delegation below HTTP, on a store with an owner, Ada, and two agents, the lead and the
 * helper. The usual path is that the owner gives the lead a grant, the lead hands a part of it to
 * the helper, and the helper uses that part and reports the result. Both delegations and uses add
 * signed receipts to the account's chain, which several tests verify at the end. The fixtures are
 * made anew before each test, and a test that needs other options calls `begin` again before it
 * gives any grant. Refusals are checked together with the tables, so that none leaves a trace.
 */
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { beforeEach, describe, expect, it } from 'vitest'
import { query } from '../../../database/query.ts'
import type { AgentPrincipal } from '../../../http/callers.ts'
import type { PassportRules } from '../../access/decision/decision-lookups.ts'
import { verifyAccountChain } from '../../evidence/receipts/receipt-chain.ts'
import { aSigner } from '../../evidence/receipts/test/sample-receipts.ts'
import { AgentUses, type AgentUsesOptions } from '../agent-uses.ts'
import { ADA, adaWithAgents, aUseOf } from '../test/ada-with-agents.ts'

type Ada = ReturnType<typeof adaWithAgents>
type Agent = ReturnType<Ada['anAgent']>

let ada: Ada
let lead: Agent
let helper: Agent
beforeEach(() => begin())

/**
 * Replaces all three fixtures. Agents and grants taken before a second call belong to the earlier
 * store and must not be used after it.
 */
function begin(options: Parameters<typeof adaWithAgents>[0] = {}) {
  ada = adaWithAgents(options)
  lead = ada.anAgent('lead')
  helper = ada.anAgent('helper')
}

/** The server starts again with other settings. */
function replaceUses(options: Partial<AgentUsesOptions>) {
  // Store, credentials and clock stay the same, so grants and receipts from before the restart are
  // still there.
  const { store, credentials, clock } = ada
  const posture = { requireAgentShieldApproval: false, approvalCategories: false }
  ada.uses = new AgentUses({ store, credentials, now: clock.now, ...posture, ...options })
}

const giveLead = (over: Partial<AccessGrant> = {}) => ada.giveGrant({ agentId: 'lead', ...over })
/**
 * Grants in the tests are copies from the moment they were given. Counts, revisions and changes
 * made since then show only in what is read here.
 */
const current = ({ id }: AccessGrant) => ada.store.getAgentGrant('ada', id)!

/** Hands the grant on as it is now. */
function delegate(grant: AccessGrant, { to = helper, from = lead, ...over }: Record<string, unknown> = {}) {
  const { principal } = from as Agent
  // `over` comes last, so a test can replace any field of the request, even the version. `to` and
  // `from` are taken out before and never reach it.
  return ada.uses.delegation.delegate(principal, {
    version: 1,
    parentGrantId: grant.id,
    expectedRevision: current(grant).revision,
    childAgentUid: (to as Agent).principal.agentUid,
    runId: 'run-1',
    ...over,
  })
}

function use(grant: AccessGrant, by = helper, over: object = {}) {
  // A use has two steps: the first returns a handle, and the second reports the result under it
  // and returns the receipt. The agent is identified anew for the report, so its credential must
  // still work by then.
  const { handle } = ada.uses.use(by.principal, aUseOf(current(grant), over))
  return ada.uses.result(ada.credentials.identify(by.credential), handle, { version: 1, status: 'succeeded' })
}

const checkChain = () => verifyAccountChain(ada.store, 'ada', ada.signer.publicKeyInfo.publicKey)

/** Everything that a delegation writes. */
function written() {
  const tables = ['vault_access_grants', 'v1_agent_grant_bindings', 'vault_agent_receipts', 'vault_agent_receipt_heads']
  return tables.map((table) =>
    query<object>(ada.store.db, `SELECT * FROM ${table}`)
      .all()
      .map((row) => ({ ...row })),
  )
}

/** Returns the refusal, and checks that nothing was written. */
function refused(work: () => unknown): string {
  // If nothing is thrown, 'accepted' stands in for the refusal. An accepted delegation already
  // fails at the comparison of the tables, since it has written to them.
  const before = written()
  let refusal = 'accepted'
  try {
    work()
  } catch (error) {
    // Some refusals carry a code and others only a message. The code wins where there is one,
    // which is why the expected texts below come in both forms.
    const { code, message } = error as Error & { code?: string }
    refusal = code ?? message
  }
  expect(written()).toEqual(before)
  return refusal
}

describe('a delegation', () => {
  it('gives a narrower grant to the other install, and a signed receipt tells of both grants', () => {
    const parent = giveLead({ maxUses: 3, target: { type: 'vault', id: 'home' } })
    const { status, grant, receipt } = delegate(parent, { target: { type: 'item', id: 'login-1' } })

    expect(status).toBe('delegated')
    // The request names no number of uses, and the child gets 1, not the 3 of its parent.
    expect(grant).toMatchObject({ agentId: 'helper', maxUses: 1, parentGrantId: parent.id, delegationDepth: 1 })
    expect(current(grant)).toEqual(grant)
    // Handing on changes nothing in the parent, neither its count nor its revision. Uses are
    // counted only when they happen.
    expect(current(parent)).toEqual(parent)
    expect(ada.credentials.grantBoundTo('ada', parent.id)).toBe(lead.principal.agentUid)
    expect(ada.credentials.grantBoundTo('ada', grant.id)).toBe(helper.principal.agentUid)
    // `toEqual` holds the receipt to exactly these fields. The links to a parent receipt are null
    // because the lead's grant came from the owner, and `previousDigest` is null because this is
    // the first receipt in the chain.
    expect(receipt).toEqual({
      kind: 'vaultExecutionReceipt',
      version: 1,
      id: grant.delegationReceiptId,
      receiptId: grant.delegationReceiptId,
      eventType: 'grant.delegated',
      ownerUserId: 'ada',
      grantId: grant.id,
      grantRevision: 1,
      agentId: 'lead',
      actorId: 'lead',
      runId: 'run-1',
      traceId: 'run-1',
      operation: 'DELEGATE',
      targetType: 'item',
      targetId: 'login-1',
      purpose: parent.purpose,
      status: 'succeeded',
      plaintextDisclosed: false,
      channel: 'cli',
      parentGrantId: parent.id,
      parentReceiptId: null,
      parentReceiptDigest: null,
      parentGrant: parent,
      childGrant: grant,
      targetVaultId: 'home',
      createdAt: '2027-01-01T12:00:00.000Z',
      signed: true,
      sequence: 1,
      previousDigest: null,
      attestation: expect.any(Object),
    })
    expect(ada.store.listAgentReceipts('ada')).toEqual([receipt])
  })

  it('can be handed on again, and the chain of receipts proves each use back to the owner’s grant', () => {
    const parent = giveLead({ allowedHosts: ['*.example.org'] })
    const first = delegate(parent, { maxUses: 3 })
    const third = ada.anAgent('third')
    const second = delegate(first.grant, { from: helper, to: third, allowedHosts: ['api.example.org'] })
    // The first delegation's receipt is both the parent and the direct predecessor in the chain,
    // so the two digests are the same here. With another receipt in between they would differ.
    expect(second.receipt).toMatchObject({
      parentReceiptId: first.receipt.id,
      parentReceiptDigest: second.receipt.previousDigest,
    })

    // A refused use is no use of the chain: its receipt stays outside.
    const refusedUse = () => use(second.grant, third, { destination: { type: 'host', value: 'www.example.org' } })
    expect(refusedUse).toThrow('the destination is not allowed by this grant')
    const receipt = use(second.grant, third, { destination: { type: 'host', value: 'api.example.org' } })
    // The two delegations took sequence 1 and 2. The use gets 3, which shows that the refused one
    // before it took no place.
    expect(receipt).toMatchObject({
      sequence: 3,
      parentGrantId: first.grant.id,
      parentReceiptId: second.receipt.id,
      parentReceiptDigest: receipt.previousDigest,
      taskRunId: 'run-1',
      delegationDepth: 2,
    })
    // One use by the third agent counts on its own grant and on both grants above it.
    expect([parent, first.grant, second.grant].map((grant) => current(grant).usedCount)).toEqual([1, 1, 1])
    expect(checkChain()).toMatchObject({ ok: true, checked: 3 })
  })

  it('may say by itself that its uses need no approval, where the agent’s own need none', () => {
    expect(delegate(giveLead(), { approvalMode: 'none' }).grant.approvalMode).toBe('none')
  })

  it('may go to another install of the same name', () => {
    const parent = giveLead()
    delegate(parent)
    ada.credentials.revoke(ADA, lead.principal.credentialId)
    const newLead = ada.anAgent('lead')
    // The helper needs a grant straight from the owner here. The one it got from the old lead
    // stopped working when the lead's credential was revoked.
    const grant = ada.giveGrant({ agentId: 'helper' })
    expect(delegate(grant, { from: helper, to: newLead }).grant.agentId).toBe('lead')
  })
})

describe('a delegation is refused', () => {
  // Each row gives what is special about the lead's grant, what is special about the request, and
  // the refusal. The row with USE and EDIT names no operations in its request and is refused all
  // the same.
  it.each<[string, Partial<AccessGrant>, Record<string, unknown>, string]>([
    ['of another agent’s grant', { agentId: 'helper' }, {}, 'grant unavailable'],
    ['of no grant', {}, { parentGrantId: 'nothing' }, 'grant unavailable'],
    ['after the grant has changed', {}, { expectedRevision: 2 }, 'revision conflict'],
    ['to an install that does not exist', {}, { childAgentUid: 'agt_nobody' }, 'agent unavailable'],
    ['for more uses than are left', {}, { maxUses: 6 }, 'consent_required'],
    ['for another item', {}, { target: { type: 'item', id: 'login-2' } }, 'consent_required'],
    ['for showing the secret', { operations: ['USE', 'REVEAL'] }, { operations: ['REVEAL'] }, 'consent_required'],
    ['with everything that the grant allows beside uses', { operations: ['USE', 'EDIT'] }, {}, 'consent_required'],
    [
      'without an approval that the grant needs',
      { approvalMode: 'per_use' },
      { approvalMode: 'none' },
      'consent_required',
    ],
    ['with a secret in it', {}, { runId: 'ota_abcdefgh_12345678' }, 'delegation metadata is unsafe'],
    ['in another form', {}, { version: 2 }, 'invalid delegation request'],
  ])('%s', (_about, grant, over, expected) => {
    const given = giveLead(grant)
    expect(refused(() => delegate(given, over))).toBe(expected)
  })

  it('to the agent itself', () => {
    const parent = giveLead()
    expect(refused(() => delegate(parent, { to: lead }))).toBe('distinct_subagent_required')
    // While the lead's credential works, a second agent of that name counts as the same one. After
    // a revocation it is another install, as the next test shows.
    const sameInstall = ada.anAgent('lead')
    expect(refused(() => delegate(parent, { to: sameInstall }))).toBe('distinct_subagent_required')
  })

  it('by another install of the same name', () => {
    const parent = giveLead()
    // This delegation succeeds, so the later refusal is not due to the grant itself. The grant is
    // bound to the install that got it, and a new install does not inherit it by having the same
    // name.
    delegate(parent)
    ada.credentials.revoke(ADA, lead.principal.credentialId)
    expect(refused(() => delegate(parent, { from: ada.anAgent('lead') }))).toBe('grant unavailable')
  })

  it.each<[string, () => unknown, string]>([
    [
      'the agent’s credential is revoked',
      () => ada.credentials.revoke(ADA, lead.principal.credentialId),
      'unauthorised',
    ],
    ['the other agent’s is', () => ada.credentials.revoke(ADA, helper.principal.credentialId), 'agent unavailable'],
    ['all agents are stopped', () => ada.uses.stopAll(ADA), 'unauthorised'],
  ])('once %s', (_about, stop, expected) => {
    const parent = giveLead()
    stop()
    // The lead's principal was obtained before the stop. The refusal shows that a delegation does
    // not rely on it but looks at the credentials again.
    expect(refused(() => delegate(parent))).toBe(expected)
  })

  it('without a key for receipts, and then no result of a grant that was handed on is taken either', () => {
    const parent = giveLead()
    const { handle } = ada.uses.use(helper.principal, aUseOf(delegate(parent).grant))
    replaceUses({ signer: null })
    // The parent grant does not exist either, yet the missing key is what gets reported. It is
    // checked before the grant is looked up.
    expect(refused(() => delegate(parent, { parentGrantId: 'nothing' }))).toBe('receipts_unsigned')
    const helperNow = ada.credentials.identify(helper.credential)
    const report = () => ada.uses.result(helperNow, handle, { version: 1, status: 'failed' })
    expect(report).toThrow(expect.objectContaining({ code: 'receipts_unsigned', status: 409 }))
  })

  it('to an agent whose passport forbids the item', () => {
    const forbidsHelper: PassportRules = {
      // `helper` is read at each call, not when the rules are written. That matters because
      // `begin` below puts a new helper in its place.
      effectiveMode: (_, agentUid) => (agentUid === helper.principal.agentUid ? 'never' : null),
      latest: () => null,
    }
    begin({ passports: forbidsHelper })
    const parent = giveLead()
    expect(refused(() => delegate(parent))).toBe('passport_never')
  })

  it('wholly, when its receipt can’t be stored', () => {
    const parent = giveLead()
    // The fault strikes at the write to the receipt heads. That the other three tables are
    // unchanged too shows that the grant, its binding and the receipt are written together or not
    // at all.
    ada.store.db.exec(`
      CREATE TRIGGER fault BEFORE INSERT ON vault_agent_receipt_heads BEGIN SELECT RAISE(ABORT, 'no room'); END`)
    expect(refused(() => delegate(parent))).toBe('ERR_SQLITE_ERROR')
  })

  it('while the agent is paused for going too fast', () => {
    const parent = giveLead()
    ada.store.accountGrantCaps.setLimits('ada', { version: 1, dailySpendLimitCents: 0, agentUsesPerMinute: 1 })
    use(parent, lead)
    // With a limit of one use per minute, the second use sets off the pause that the delegation
    // then meets.
    expect(() => use(parent, lead)).toThrow('agent_velocity_paused')
    expect(refused(() => delegate(parent))).toBe('grant_unavailable')
  })

  it('that would bury the owner in grants', () => {
    const parent = giveLead()
    const { grant } = delegate(parent)
    // It makes no difference that they end at once.
    const inVain = () => {
      // Each grant ends one millisecond after it is made, and the clock moves on by one before the
      // next. So at most one of them is alive at any time, yet all of them count.
      ada.clock.advance(1)
      return { expiresAt: new Date(ada.clock.now() + 1).toISOString() }
    }
    // The helper may hand on its grant six times, and the seventh is refused, though the lead
    // still has room.
    for (let count = 1; count <= 6; count++) delegate(grant, { from: helper, to: lead, ...inVain() })
    expect(refused(() => delegate(grant, { from: helper, to: lead }))).toBe('consent_required')
    // The helper has left room for the others.
    for (let count = 8; count <= 36; count++) delegate(parent, inVain())
    // The count is now 1 for the helper's grant, 6 made by the helper and 29 more by the lead, 36
    // in all. The next one is refused.
    expect(refused(() => delegate(parent))).toBe('consent_required')
    // Another grant from the owner has room of its own.
    delegate(giveLead())

    // The helper's grant had a single use. Once that is spent, it makes room for exactly one more.
    use(grant)
    const { grant: usedOnce } = delegate(parent, { maxUses: 2 })
    use(usedOnce)
    // One of its two uses is left, so this grant still takes up its place. Only the revocation
    // below frees it.
    expect(refused(() => delegate(parent))).toBe('consent_required')
    ada.store.revokeAgentGrant('ada', usedOnce.id)
    delegate(parent)
    expect(refused(() => delegate(parent))).toBe('consent_required')
    // An hour later the earlier delegations no longer stand in the way.
    ada.clock.advance(60 * 60_000)
    delegate(parent)
  })

  it('four steps below the owner', () => {
    // The first delegation is step 1. The loop adds step 2, back to the lead, and step 3, to the
    // helper again, so the one after it would be the fourth.
    let { grant } = delegate(giveLead())
    for (const [from, to] of [
      [helper, lead],
      [lead, helper],
    ])
      grant = delegate(grant, { from, to }).grant
    expect(refused(() => delegate(grant, { from: helper, to: lead }))).toBe('delegation_depth_exceeded')
  })
})

describe('an approval that the agent needs for its own use', () => {
  const asksTheLead: PassportRules = {
    effectiveMode: (_, agentUid) => (agentUid === lead.principal.agentUid ? 'ask' : null),
    latest: () => null,
  }

  // Each row names one source of the need for approval: the options of the server, a change to the
  // lead's principal, or a change to its grant.
  it.each<[string, Parameters<typeof begin>[0], Partial<AgentPrincipal>, Partial<AccessGrant>]>([
    ['by its grant', {}, {}, { approvalMode: 'per_use' }],
    ['by its passport', { passports: asksTheLead }, {}, {}],
    ['since it is hosted', {}, { hosted: true }, {}],
    ['by the server', { requireAgentShieldApproval: true }, {}, {}],
    ['for the grant’s category', { approvalCategories: true }, {}, { category: 'money' }],
  ])('%s stays with what it hands on', (_about, options, principal, grant) => {
    begin(options)
    // This has to follow `begin`, which makes a new lead.
    Object.assign(lead.principal, principal)
    const parent = giveLead(grant)
    expect(refused(() => delegate(parent, { approvalMode: 'none' }))).toBe('consent_required')
    const child = delegate(parent).grant
    expect(child.approvalMode).toBe('per_use')
    // The helper itself is neither hosted nor asked by its passport in these rows. The need comes
    // from the lead and travels with the grant.
    expect(() => use(child)).toThrow('approval required')
  })

  it('can’t be avoided by handing on a whole vault in place of the item', () => {
    const asksForLogin: PassportRules = {
      ...asksTheLead,
      effectiveMode: (...[account, agentUid, operation, type, id]) =>
        id === 'login-1' ? asksTheLead.effectiveMode(account, agentUid, operation, type, id) : null,
    }
    begin({ passports: asksForLogin })
    const child = delegate(giveLead({ target: { type: 'vault', id: 'home' } }), { maxUses: 2 }).grant
    // The passport asks for login-1 and says nothing of the vault, so at the time of the
    // delegation there is nothing to pass on. The lead's passport must therefore be looked at
    // again when an item is used.
    expect(child.approvalMode).toBe('none')
    expect(() => use(child)).toThrow('approval required')
    // The ordinal is 1, so the use that was refused before has not been counted.
    expect(use(child, helper, { targetId: 'login-2' })).toMatchObject({ useOrdinal: 1 })
  })
})

describe('a grant that was handed on', () => {
  /** Writes what no request could. */
  function tamper({ id }: AccessGrant, over: Partial<AccessGrant>) {
    const record = { ...ada.store.getAgentGrant('ada', id), ...over }
    // Writes the record directly, so neither the check of the revision nor any rule about grants
    // applies. Only the receipt can still tell that the grant was changed.
    query(ada.store.db, 'UPDATE vault_access_grants SET record_json = ? WHERE id = ?').run(JSON.stringify(record), id)
  }

  it('shares the uses that its parent has left with all others', () => {
    const parent = giveLead({ maxUses: 3 })
    const children = [delegate(parent, { maxUses: 3 }).grant, delegate(parent, { maxUses: 3 }).grant]
    const [first, second] = children as [AccessGrant, AccessGrant]
    use(first)
    use(second)
    use(first)
    // The parent's three uses are gone: two by the first child and one by the second. The second
    // child has used only 1 of its own 3, but that no longer helps it.
    expect(() => use(second)).toThrow('grant_unavailable')
    expect(() => use(parent, lead)).toThrow('target_unavailable')
    expect(refused(() => delegate(parent))).toBe('target_unavailable')
    // Two delegations and three uses make five receipts.
    expect(checkChain()).toMatchObject({ ok: true, checked: 5 })
  })

  it('hands on no more uses than every grant above it has left', () => {
    const parent = giveLead({ maxUses: 3 })
    const { grant } = delegate(parent, { maxUses: 3 })
    // The lead's own use leaves 2 of the parent's 3. The child is still untouched at 3, so its own
    // count alone would allow too much.
    use(parent, lead)
    const again = (maxUses: number) => () => delegate(grant, { from: helper, to: lead, maxUses })
    expect(refused(again(3))).toBe('consent_required')
    expect(again(2)().grant.maxUses).toBe(2)
  })

  it('stays usable when the owner takes something away from it', () => {
    const { grant } = delegate(giveLead(), { maxUses: 3 })
    const expiresAt = '2027-01-01T12:30:00.000Z'
    // The receipt still says 3 uses, and the owner's change to 2 with an earlier end is less than
    // that, so the receipt goes on vouching for the grant.
    ada.store.putAgentGrant('ada', { ...grant, maxUses: 2, expiresAt, revision: 2 }, 1)
    const again = delegate(grant, { from: helper, to: lead, maxUses: 2 }).grant
    use(grant)
    use(again, lead)
    expect(checkChain()).toMatchObject({ ok: true, checked: 4 })
  })

  // Each change breaks a different link in the proof: the grant, its receipt, the grant or agent
  // above it, or the server's key. The child must be given 3 uses below, because one row replaces
  // that very number in the stored receipt.
  it.each<[string, (child: AccessGrant) => unknown]>([
    ['it was widened', (child) => tamper(child, { maxUses: 4 })],
    ['it was given another run', (child) => tamper(child, { taskRunId: 'run-2' })],
    ['its receipt is gone', () => ada.store.db.exec('DELETE FROM vault_agent_receipts')],
    [
      'its receipt was changed',
      () =>
        ada.store.db.exec(
          `UPDATE vault_agent_receipts SET record_json = replace(record_json, '"maxUses":3', '"maxUses":4')`,
        ),
    ],
    ['the owner revokes its parent', (child) => ada.store.revokeAgentGrant('ada', String(child.parentGrantId))],
    ['the agent above has no credential left', () => ada.credentials.revoke(ADA, lead.principal.credentialId)],
    ['the server has another key', () => replaceUses({ signer: aSigner('key-2') })],
    ['the server has no key', () => replaceUses({ signer: null })],
  ])('can neither be used nor handed on once %s', (_about, change) => {
    const { grant } = delegate(giveLead(), { maxUses: 3 })
    const third = ada.anAgent('third')
    change(grant)
    // Read after the change, so that in the row with another run the request names the run the
    // grant now claims. Otherwise it could be refused just for naming the wrong run.
    const runId = String(current(grant).taskRunId)
    expect(() => use(grant, helper, { runId })).toThrow(/^(grant|ancestor|target)_unavailable$/)
    const refusal = refused(() => delegate(grant, { from: helper, to: third, runId }))
    expect(refusal).toMatch(/unavailable$|^delegation receipt mismatch$|^receipts_unsigned$/)
    expect(current(grant).usedCount).toBe(0)
  })

  it('leaves the chain sound when it is used up and has made room for others before the result comes', () => {
    const { grant } = delegate(giveLead())
    // The `use` helper would report the result at once. Here the grant has to disappear between
    // the use and its report.
    const { handle } = ada.uses.use(helper.principal, aUseOf(grant))
    query(ada.store.db, 'DELETE FROM vault_access_grants WHERE id = ?').run(grant.id)
    const report = { version: 1, status: 'succeeded' }
    const receipt = ada.uses.result(ada.credentials.identify(helper.credential), handle, report)
    // The grant can no longer be read at this point, so the receipt has to come from what was kept
    // when the use began.
    expect(receipt).toMatchObject({ signed: true, grantId: grant.id, useOrdinal: 1 })
    expect(checkChain()).toMatchObject({ ok: true, firstBreak: null })
  })

  it('keeps its run, its hour and its hosts however often it is handed on', () => {
    const first = delegate(giveLead({ allowedHosts: ['*.example.org'] }), { allowedHosts: ['api.example.org'] }).grant
    // The first child has one use, the run 'run-1' and a single host. The wildcard is refused
    // although the owner's grant has it, since the measure is the grant being handed on.
    const again = (over: object) => refused(() => delegate(first, { from: helper, to: lead, ...over }))
    expect(again({ runId: 'run-2' })).toBe('consent_required')
    expect(again({ allowedHosts: ['*.example.org'] })).toBe('consent_required')
    expect(again({ maxUses: 2 })).toBe('consent_required')
    // The clock now stands at 12:30. An end at 13:30 would be an hour from now, but handing a
    // grant on does not start a new hour.
    ada.clock.advance(30 * 60_000)
    expect(again({ expiresAt: '2027-01-01T13:30:00.000Z' })).toBe('consent_required')
  })
})
