/*
 * Checks the proof that is kept of an agent's use, from its snapshot to an export that can be
 * verified with the public key alone. A use takes the snapshot as it is reserved, reporting the
 * result binds the signed receipt to it, and only then can the proof be loaded and exported. The
 * tests walk this path with real uses, then change the stored row, the captured data or the
 * finished export and expect a particular refusal. They share one account, agent and proofs
 * object, which are built again before each test, and the helpers read them anew at each call.
 */
import {
  type AccessGrant,
  type Attestation,
  type UseProofExport,
  type UseSnapshot,
  type VaultApproval,
  verifyProofExport,
} from '@orvane-tavra/agent-broker'
import { beforeEach, describe, expect, it, onTestFinished } from 'vitest'
import { anAccountService } from '../../../accounts/test/an-account-service.ts'
import type { AuthConfig } from '../../../api/auth-config.ts'
import { query } from '../../../database/query.ts'
import { immediate } from '../../../database/transaction.ts'
import { sha256Hex } from '../../../lib/tokens.ts'
import { createOrvaneTavraServer } from '../../../server.ts'
import type { PassportRules } from '../../access/decision/decision-lookups.ts'
import type { ReceiptRecord } from '../../evidence/receipts/receipt-store.ts'
import { createReceiptWriter, type ServerReceipt } from '../../evidence/receipts/receipt-writer.ts'
import { ReceiptTransparency } from '../../evidence/transparency/receipt-transparency.ts'
import { anApproval } from '../../test/records.ts'
import { AgentUses } from '../agent-uses.ts'
import { deleteApprovals } from '../delete-uses.ts'
import { adaWithAgents, aUseOf } from '../test/ada-with-agents.ts'
import { AgentUseProofExports } from './agent-use-proof-exports.ts'
import type { CapturedUse } from './use-snapshot.ts'

type Ada = ReturnType<typeof adaWithAgents>

/**
 * Grants get an end by default, because one without an end can't be proven: its use is refused
 * with UNSUPPORTED_GRANT_SCOPE.
 */
const TOMORROW = '2027-01-02T12:00:00.000Z'

let ada: Ada
let bot: ReturnType<Ada['anAgent']>
let proofs: AgentUseProofExports
beforeEach(() => begin())

/**
 * The options come after the switch, so a test can override it. A test that needs other options
 * calls this again, which replaces the account, the agent and the proofs together. Grants and
 * handles made before that belong to the former store.
 */
function begin(options: Parameters<typeof adaWithAgents>[0] = {}) {
  ada = adaWithAgents({ localProofValidation: true, ...options })
  bot = ada.anAgent()
  proofs = new AgentUseProofExports(ada.store)
}

const giveGrant = (over: Partial<AccessGrant> = {}) => ada.giveGrant({ expiresAt: TOMORROW, ...over })
const use = (grant: AccessGrant, over: object = {}) => ada.uses.use(bot.principal, aUseOf(grant, over)).handle
/**
 * Identifies the agent by its credential again instead of using the principal from the start.
 * Returns the receipt, and binds it to the snapshot if the use has one.
 */
const report = (handle: string) =>
  ada.uses.result(ada.credentials.identify(bot.credential), handle, { version: 1, status: 'succeeded' })

/** A use that the owner has approved. */
function anApprovedUse() {
  // The grant returned here is as it was before the use, at revision 1 with no uses counted. The
  // use raises the stored one to revision 2, and the snapshot keeps both: the grant at 1, the
  // reservation at 2.
  const grant = giveGrant({ approvalMode: 'per_use', category: 'read' })
  const { id: approvalId } = ada.store.requestAgentApproval('ada', anApproval({ grantId: grant.id })).record
  ada.store.decideAgentApproval('ada', approvalId, 'approve', 'user:ada')
  const handle = use(grant, { approvalId })
  // Proofs are stored and looked up by the hash of the handle, so tests that go to the proofs
  // directly need this and not the handle.
  return { grant, approvalId, handle, handleHash: sha256Hex(handle) }
}

/** A use for which the owner has let a paused agent go on. */
function aUseAfterAPause() {
  // With one use a minute, the first use takes up the limit and the second is refused. That
  // refusal leaves a pending approval behind, and once the owner has approved it, the same use
  // goes through and consumes it.
  ada.store.accountGrantCaps.setLimits('ada', { version: 1, dailySpendLimitCents: 100, agentUsesPerMinute: 1 })
  use(giveGrant())
  const grant = giveGrant()
  expect(() => use(grant)).toThrow('agent_velocity_paused')
  const [stepUp] = ada.store.listAgentApprovals('ada', 'pending')
  ada.store.decideAgentApproval('ada', stepUp!.id, 'approve', 'user:ada')
  return { handle: use(grant), capApprovalId: stepUp!.id }
}

/** Puts another snapshot in the place of the one that was taken, as a server of another version would have. */
function replaceSnapshot(handleHash: string, change: (snapshot: UseSnapshot) => void, version: string) {
  // The row is deleted and inserted again because the table refuses to change a snapshot in place.
  // The new row names no receipt, so this has to happen before the result is reported.
  const { db } = ada.store
  const taken = query<{ snapshot_json: string }>(
    db,
    'DELETE FROM v1_agent_use_proof_exports WHERE handle_hash = ? RETURNING snapshot_json',
  ).get(handleHash)
  const snapshot: UseSnapshot = JSON.parse(taken!.snapshot_json)
  change(snapshot)
  query(
    db,
    `INSERT INTO v1_agent_use_proof_exports (handle_hash, account_id, version, snapshot_json) VALUES (?, 'ada', ?, ?)`,
  ).run(handleHash, version, JSON.stringify(snapshot))
}

function exported(handleHash: string) {
  const { store, signer } = ada
  return proofs.exportProof('ada', handleHash, new ReceiptTransparency({ store, signer }))
}

const verify = (proof: UseProofExport, options: object = {}) =>
  verifyProofExport(proof, { publicKey: ada.signer.publicKeyInfo.publicKey, ...options })

/**
 * Returns a function, so that expect can catch what loading throws.
 */
const load = (handle: string) => () => proofs.loadCompleted('ada', sha256Hex(handle))

describe('a use', () => {
  it('can be proven with its receipt and the server’s public key alone', async () => {
    // Another receipt goes into the log first, so that the one to be proven has place 2 in a tree
    // of size 2 and not the trivial first place.
    report(use(giveGrant()))
    const { grant, approvalId, handle, handleHash } = anApprovedUse()
    const receipt = report(handle)
    const proof = await exported(handleHash)
    // The fields taken out here and from the approval below aren't part of a snapshot. The
    // comparison is exact, so it fails if one of them turns up in an export with a value.
    const { unmetered, ...shownGrant } = grant
    const { kind, inputSummary, inputDigest, decidedBy, ...shownApproval } = ada.store.getAgentApproval(
      'ada',
      approvalId,
    )!
    expect(proof).toMatchObject({
      version: 'orvane.tavra.agent-use-proof-export.v2',
      captureVersion: 'orvane.tavra.reservation-capture.v2',
      receipt,
      chain: { sequence: 2, inclusion: { treeSize: 2 } },
    })
    const { purpose } = grant
    expect(proof.snapshot).toEqual({
      grant: shownGrant,
      request: { ownerUserId: 'ada', agentId: 'bot', itemId: 'login-1', purpose, runId: 'run-1', operation: 'USE' },
      principal: { userId: 'ada', agentId: 'bot', hosted: false },
      policy: { strictMode: false, categoriesMode: false },
      reservation: { reservedAt: ada.clock.now(), useOrdinal: 1, grantRevision: 2 },
      approval: shownApproval,
      capApproval: null,
    })
    // A reader gets the proof as JSON, so it has to verify after a round trip in which fields that
    // are undefined are lost.
    const sent: UseProofExport = JSON.parse(JSON.stringify(proof))
    expect(await verify(sent, { requireChain: true })).toEqual({ ok: true, chained: true, reason: null })
  })

  it('that let a paused agent go on is proven with the approval for it', async () => {
    const { handle, capApprovalId } = aUseAfterAPause()
    report(handle)
    const proof = await exported(sha256Hex(handle))
    // The grant itself asks for no approval, so only the one that ended the pause is there. The
    // two are kept apart because each is checked against its own claim in the receipt.
    expect(proof.snapshot).toMatchObject({ approval: null, capApproval: { id: capApprovalId, status: 'consumed' } })
    expect(proof.snapshot.capApproval).not.toHaveProperty('inputSummary')
    expect(await verify(proof)).toMatchObject({ ok: true, chained: true })
  })

  const allowed: PassportRules = { effectiveMode: () => 'allowed', latest: () => null }
  const vault = { type: 'vault', id: 'home' } as const

  // Each row gives the expected reason, then what differs in the grant, in the use and in the
  // passports. The first row also has a list of origins, which shows that the passport is named as
  // the reason before the origins are.
  it.each<[string, string, Partial<AccessGrant>, object?, PassportRules?]>([
    ['a passport', 'UNSUPPORTED_PASSPORT_POLICY', { allowedOrigins: ['https://example.org'] }, {}, allowed],
    ['a list of origins', 'UNSUPPORTED_DESTINATION_BOUND_GRANT', { allowedOrigins: ['https://example.org'] }],
    ['a grant for a vault', 'UNSUPPORTED_GRANT_SCOPE', { target: vault }],
    ['a grant without an end', 'UNSUPPORTED_GRANT_SCOPE', { expiresAt: null }],
    ['a grant for more than uses', 'UNSUPPORTED_GRANT_OPERATIONS', { operations: ['USE', 'REVEAL'] }],
    ['a secret in the run’s name', 'REDACTION_ALTERED_METADATA', {}, { runId: 'ota_abcdefgh_12345678' }],
  ])("can't be proven with %s, but still gets its receipt", (_about, reason, grant, over, passports) => {
    begin({ passports })
    const handle = use(giveGrant(grant), over)
    expect(report(handle)).toMatchObject({ status: 'succeeded', signed: true })
    expect(load(handle)).toThrow(`PROOF_CAPTURE_UNSUPPORTED:${reason}`)
    // A use that can't be proven still has a row, without snapshot or receipt. That is how loading
    // can give the reason instead of saying that nothing was found.
    const rows = query(ada.store.db, 'SELECT snapshot_json, receipt_id FROM v1_agent_use_proof_exports').all()
    expect(rows).toMatchObject([{ snapshot_json: null, receipt_id: null }])
  })

  it("can't be proven with a grant that another agent has handed on", () => {
    const { principal } = ada.anAgent('lead')
    const parent = giveGrant({ agentId: 'lead' })
    // A new grant has revision 1, and delegating compares that with the expected one. The parent
    // has to belong to the agent that hands it on, and the child agent has to be another install,
    // or the delegation is refused before there is a use.
    const { grant } = ada.uses.delegation.delegate(principal, {
      version: 1,
      parentGrantId: parent.id,
      expectedRevision: 1,
      childAgentUid: bot.principal.agentUid,
      runId: 'run-1',
    })
    expect(load(use(grant))).toThrow('PROOF_CAPTURE_UNSUPPORTED:UNSUPPORTED_DELEGATED_GRANT')
  })

  it('from before the proofs were switched on still takes its result', () => {
    const { store, credentials, clock, signer, uses } = ada
    const posture = { requireAgentShieldApproval: false, approvalCategories: false }
    // These uses share the store and credentials but don't have the switch, so the use is reserved
    // without a snapshot. The former uses are put back before the result comes, and have to accept
    // it although there is nothing to bind.
    ada.uses = new AgentUses({ store, credentials, now: clock.now, signer, ...posture })
    const handle = use(giveGrant())
    ada.uses = uses
    expect(report(handle)).toMatchObject({ status: 'succeeded' })
    expect(load(handle)).toThrow('PROOF_CAPTURE_NOT_FOUND')
  })

  it('has no proof before its result, and none after the vault’s data is deleted', () => {
    const handle = use(giveGrant())
    expect(load(handle)).toThrow('PROOF_CAPTURE_INCOMPLETE')
    // The hash is compared exactly, so capital letters don't match. Another account gets the same
    // answer as for a handle that doesn't exist, and so doesn't learn of the use.
    expect(() => proofs.loadCompleted('ada', sha256Hex(handle).toUpperCase())).toThrow('PROOF_CAPTURE_NOT_FOUND')
    expect(() => proofs.loadCompleted('bob', sha256Hex(handle))).toThrow('PROOF_CAPTURE_NOT_FOUND')
    // This deletes the snapshots but not the uses, so the agent can still report its result, and
    // only the proof is gone.
    deleteApprovals(ada.store.db, 'ada')
    expect(report(handle)).toMatchObject({ status: 'succeeded' })
    expect(load(handle)).toThrow('PROOF_CAPTURE_NOT_FOUND')
  })
})

describe('the snapshot of an older server', () => {
  const older = 'orvane.tavra.reservation-capture.v1'

  it('gets no receipt with an approval that it can’t know', () => {
    const { handle } = aUseAfterAPause()
    // The receipt names the approval that ended the pause, and a snapshot without that field can't
    // confirm it. The binding throws, and the report fails with it.
    replaceSnapshot(sha256Hex(handle), (snapshot) => delete snapshot.capApproval, older)
    expect(() => report(handle)).toThrow('PROOF_RECEIPT_BINDING_MISMATCH')
  })

  it('doesn’t say where the secret may go, so the grant is asked', () => {
    const grant = giveGrant()
    const handle = use(grant)
    const { id } = giveGrant({ allowedOrigins: ['https://example.org'] })
    // The snapshot now points to a stored grant that has origins, while its own copy shows none.
    // Loading must look the grant up by its id to notice. No result was reported either, so this
    // reason comes before that of an incomplete proof.
    replaceSnapshot(sha256Hex(handle), (snapshot) => Object.assign(snapshot.grant, { id }), older)
    expect(load(handle)).toThrow('PROOF_CAPTURE_UNSUPPORTED:UNSUPPORTED_DESTINATION_BOUND_GRANT')
  })

  it('is read only in a version that is known', () => {
    const handle = use(giveGrant())
    replaceSnapshot(sha256Hex(handle), () => {}, 'orvane.tavra.reservation-capture.v3')
    expect(load(handle)).toThrow('PROOF_CAPTURE_VERSION_UNSUPPORTED')
  })
})

describe('a snapshot', () => {
  it('never changes, and keeps its first receipt', () => {
    const handle = use(giveGrant())
    // The update goes straight to the database, past the class, so the refusal has to come from
    // the table itself.
    const change = (what: string) => () => ada.store.db.exec(`UPDATE v1_agent_use_proof_exports SET ${what}`)
    expect(change("snapshot_json = '{}'")).toThrow('PROOF_CAPTURE_IMMUTABLE')
    report(handle)
    expect(change("receipt_id = 'other'")).toThrow('PROOF_RECEIPT_IMMUTABLE')
    expect(change('receipt_id = NULL')).toThrow('PROOF_RECEIPT_IMMUTABLE')
  })

  it('takes only the stored receipt of its own use', () => {
    const { store, signer } = ada
    const [one, other] = [use(giveGrant()), use(giveGrant())]
    // Takes off what signing and the log have added. What is left is plain content that can be
    // written again as another receipt.
    const { attestation, sequence, previousDigest, signed, ...receipt } = report(other)
    const bind = (given: ReceiptRecord) => immediate(store.db, () => proofs.bindReceipt('ada', sha256Hex(one), given))
    const write = createReceiptWriter({ receipts: store, signer })
    const writeAnother = (over: object) =>
      immediate(store.db, () => write({ ...receipt, id: crypto.randomUUID(), ...over } as typeof receipt))

    // The refusals follow the order of the checks: a transaction, a stored receipt, the right
    // grant, a valid amount. Each attempt passes the checks before it and fails at the next.
    expect(() => proofs.bindReceipt('ada', sha256Hex(one), receipt)).toThrow('PROOF_CAPTURE_TRANSACTION_REQUIRED')
    expect(() => bind(receipt)).toThrow('PROOF_RECEIPT_NOT_PERSISTED')
    expect(() => bind(writeAnother({}))).toThrow('PROOF_RECEIPT_BINDING_MISMATCH')
    // With the grant of the first use, a copy of the other receipt gets past the check of the
    // grant, so that the amount is what it fails on.
    const { grantId } = query<{ grantId: string }>(
      store.db,
      'SELECT grant_id AS grantId FROM v1_agent_uses WHERE handle_hash = ?',
    ).get(sha256Hex(one))!
    expect(() => bind(writeAnother({ grantId, spendCents: -1 }))).toThrow('PROOF_RECEIPT_SPEND_INVALID')
    // Everything in it is signed, but as the content of another receipt.
    const borrowed = store.saveAgentReceipt('ada', { ...writeAnother({ grantId }), id: 'borrowed' }).record
    expect(() => bind(borrowed)).toThrow('PROOF_RECEIPT_BINDING_MISMATCH')

    // Reporting has already bound this receipt. Binding the same one again changes nothing and
    // succeeds, while a different one is refused even if it fits the use.
    const own = report(one)
    expect([bind(own), bind(own)]).toEqual([{ status: 'completed' }, { status: 'completed' }])
    expect(() => bind(writeAnother({ grantId }))).toThrow('PROOF_RECEIPT_MISMATCH')
  })

  it('is exported without a place in the log when its receipt stands alone, and not without its receipt', async () => {
    const { store, signer } = ada
    const grant = giveGrant()
    const handle = use(grant)
    // Only the other use is reported. A result for the first would bind a receipt from the log,
    // and the one that stands alone would then be refused.
    const { attestation, sequence, previousDigest, signed, ...receipt } = report(use(giveGrant()))
    const write = createReceiptWriter({ receipts: store, signer })
    const own = { ...receipt, id: 'alone', grantId: grant.id } as ServerReceipt
    immediate(store.db, () => proofs.bindReceipt('ada', sha256Hex(handle), write(own, 'alone')))
    expect(await exported(sha256Hex(handle))).toMatchObject({ chain: null, checkpoint: null })

    store.db.exec("DELETE FROM vault_agent_receipts WHERE id = 'alone'")
    expect(load(handle)).toThrow('PROOF_RECEIPT_NOT_FOUND')
  })

  describe('is only taken', () => {
    let captured: CapturedUse
    let capture: (over?: object, accountId?: string) => unknown
    let handleHash: string
    beforeEach(() => {
      const { grant, approvalId, ...used } = anApprovedUse()
      handleHash = used.handleHash
      // The use has taken its own snapshot already. It is removed so that each test can capture
      // the same reservation by hand.
      ada.store.db.exec('DELETE FROM v1_agent_use_proof_exports')
      const { purpose } = grant
      // What the reservation really was: a grant at revision 1 with no uses counted, which became
      // use 1 and revision 2. The approval is read after the use, so it is already consumed.
      captured = {
        grant,
        request: { ownerUserId: 'ada', agentId: 'bot', itemId: 'login-1', purpose, runId: 'run-1', operation: 'USE' },
        principal: { userId: 'ada', agentId: 'bot', hosted: false },
        policy: { strictMode: false, categoriesMode: false, passportMode: null },
        reservation: { reservedAt: ada.clock.now(), useOrdinal: 1, grantRevision: 2 },
        approval: ada.store.getAgentApproval('ada', approvalId),
        capApproval: null,
      }
      capture = (over = {}, accountId = 'ada') =>
        immediate(ada.store.db, () => proofs.capture(accountId, handleHash, { ...captured, ...over }))
    })

    it.each<[keyof CapturedUse, object]>([
      ['grant', { ownerUserId: 'bob' }],
      ['grant', { id: 'grant-2' }],
      ['grant', { revision: 2 }],
      ['grant', { usedCount: 1 }],
      ['request', { ownerUserId: 'bob' }],
      ['request', { agentId: 'eve' }],
      ['request', { itemId: 'login-2' }],
      ['request', { purpose: 'Pay' }],
      ['request', { runId: 'run-2' }],
      ['request', { operation: 'REVEAL' }],
      ['principal', { userId: 'bob' }],
      ['principal', { agentId: 'eve' }],
      ['reservation', { reservedAt: 0 }],
      ['reservation', { useOrdinal: 2 }],
      ['reservation', { grantRevision: 3 }],
    ])('of the use that was reserved, and not with another %s: %j', (part, other) => {
      // Changes one field and keeps the rest of its part, so the refusal can only come from that
      // field. A use count of 1, for example, doesn't fit a use that is itself number 1.
      expect(() => capture({ [part]: { ...captured[part], ...other } })).toThrow('PROOF_CAPTURE_RESERVATION_MISMATCH')
    })

    it('of the account’s own use, and under switches that are on or off', () => {
      expect(() => capture({}, 'bob')).toThrow('PROOF_CAPTURE_RESERVATION_MISMATCH')
      expect(() => capture({ policy: { ...captured.policy, strictMode: 1 } })).toThrow('PROOF_CAPTURE_POLICY_INVALID')
      expect(() => proofs.capture('ada', handleHash, captured)).toThrow('PROOF_CAPTURE_TRANSACTION_REQUIRED')
      expect(capture()).toEqual({ status: 'captured', reason: null })
    })

    it.each<[string, (approval: VaultApproval) => object]>([
      ['is missing', () => ({ approval: null })],
      ['is another', (approval) => ({ approval: { ...approval, id: 'approval-2' } })],
      ['wasn’t consumed', (approval) => ({ approval: { ...approval, status: 'approved' } })],
      ['was consumed at no time', (approval) => ({ approval: { ...approval, consumedAt: null } })],
      ['let no pause end', (approval) => ({ capApproval: approval })],
    ])('with the approvals that the use has consumed, and not when one %s', (_what, over) => {
      const reason = 'UNCONSUMED_APPROVAL_REFERENCE'
      // Unlike a wrong reservation, this doesn't throw: the capture is recorded as unsupported,
      // with its reason.
      expect(capture(over(captured.approval!))).toEqual({ status: 'unsupported', reason })
    })
  })
})

describe('an export', () => {
  let proof: UseProofExport
  beforeEach(async () => {
    const { handle, handleHash } = anApprovedUse()
    report(handle)
    // The rows below change the proof in place. It holds the first receipt of a new log, so its
    // sequence is 1 and its leaf index 0, and a 2 or a 1 there is wrong.
    proof = structuredClone(await exported(handleHash))
  })

  const legacy = 'orvane.tavra.reservation-capture.v1'

  /** Signs the claims again, so that only their content speaks against them. */
  function claim(over: object) {
    // Only the attestation is replaced. The fields of the receipt around it stay as they were, and
    // a test that needs them to agree has to change them too.
    const { envelope } = proof.receipt.attestation as Attestation
    proof.receipt.attestation = ada.signer.attest({ ...envelope, ...over })
  }

  /** What an older server kept of an approval. */
  function keepAsApproved() {
    const { consumedAt: _, ...approval } = proof.snapshot.approval as VaultApproval
    proof.snapshot.approval = { ...approval, status: 'approved' }
  }

  it.each<[string, () => unknown, string | null]>([
    ['another version', () => Object.assign(proof, { version: 'v1' }), 'export_version_unsupported'],
    [
      'a changed claim',
      () => Object.assign((proof.receipt.attestation as Attestation).envelope, { useOrdinal: 2 }),
      'bad_attestation',
    ],
    ['an amount without a currency', () => claim({ currency: undefined }), 'invalid_receipt_spend'],
    [
      'an approval that an older snapshot can’t know',
      () => {
        delete proof.snapshot.capApproval
        claim({ capApprovalId: 'approval-2' })
      },
      'receipt_binding_mismatch',
    ],
    ['an unknown snapshot', () => Object.assign(proof, { captureVersion: 'v3' }), 'capture_version_unsupported'],
    ['an approval that wasn’t consumed', keepAsApproved, 'shield_approval_binding_mismatch'],
    [
      'the same in an older snapshot',
      () => {
        keepAsApproved()
        // The first format accepts an approval that is merely approved, where the current one
        // demands that it was consumed. The same change therefore verifies here and fails in the
        // row before.
        proof.captureVersion = legacy
      },
      null,
    ],
    [
      'the approval of another run',
      () => Object.assign(proof.snapshot.approval!, { runId: 'run-2' }),
      'shield_approval_binding_mismatch',
    ],
    [
      'no item in the request and in the receipt',
      () => {
        // Request and receipt still agree, as both lack the item, so it is the approval that has
        // to reveal the change.
        Object.assign(proof.snapshot.request, { itemId: undefined })
        claim({ targetId: undefined })
      },
      'shield_approval_binding_mismatch',
    ],
    [
      'an approval for a paused agent that the receipt doesn’t name',
      () => Object.assign(proof.snapshot, { capApproval: proof.snapshot.approval }),
      'cap_approval_binding_mismatch',
    ],
    [
      'an empty list of hosts',
      () => Object.assign(proof.snapshot.grant, { allowedHosts: [] }),
      'destination_bound_unsupported',
    ],
    [
      'another person’s agent',
      () => Object.assign(proof.snapshot.principal, { userId: 'bob' }),
      'receipt_binding_mismatch',
    ],
    [
      'another number of the use',
      () => Object.assign(proof.snapshot.reservation, { useOrdinal: 2 }),
      'receipt_binding_mismatch',
    ],
    ['no place in the log', () => Object.assign(proof, { chain: null }), 'chain_missing'],
    ['another place', () => Object.assign(proof.chain!, { sequence: 2 }), 'chain_fields_mismatch'],
    ['another checkpoint', () => Object.assign(proof, { checkpoint: `${proof.checkpoint}\n` }), 'checkpoint_mismatch'],
    [
      'another place in the tree',
      () => Object.assign(proof.chain!.inclusion, { leafIndex: 1 }),
      'proof_does_not_match_receipt',
    ],
    ['no snapshot', () => Object.assign(proof, { snapshot: null }), 'malformed'],
  ])('with %s', async (_about, change, reason) => {
    change()
    expect(await verify(proof)).toEqual({ ok: reason === null, chained: reason === null, reason })
  })

  it('of a receipt outside the log proves as much as its reader asks for', async () => {
    // Turns the receipt into one outside the log, then clears what contradicts that step by step:
    // first the chain and checkpoint of the export, then the chain fields around the attestation.
    // Only then does it verify, as not chained, which a reader who requires the chain still
    // refuses.
    claim({ contractVersion: 'orvane.tavra.usage-receipt.v1', sequence: undefined, previousDigest: undefined })
    expect(await verify(proof)).toMatchObject({ reason: 'chain_fields_on_unchained_receipt' })
    Object.assign(proof, { chain: null, checkpoint: null })
    expect(await verify(proof)).toMatchObject({ ok: false, reason: 'outer_mismatch' })
    Object.assign(proof.receipt, { sequence: undefined, previousDigest: undefined })
    expect(await verify(proof)).toEqual({ ok: true, chained: false, reason: null })
    expect(await verify(proof, { requireChain: true })).toMatchObject({ ok: false, reason: 'receipt_not_chained' })
  })
})

describe('proofs', () => {
  it('need signed receipts', () => {
    expect(() => begin({ signer: null })).toThrow('local proof validation requires signed receipts')
    // A value that merely counts as true isn't enough, and the refusal comes when the uses are set
    // up, not at the first use.
    expect(() => begin({ localProofValidation: 1 as never })).toThrow('localProofValidation must be boolean')
  })

  // The settings must say outright that this isn't production: leaving it out is refused just as
  // production is. The text "false" is refused too, and doesn't count as switched off.
  it.each<[string, object, unknown]>([
    ['in production', { production: true }, true],
    ['that doesn’t say whether it is in production', {}, true],
    ['without accounts', { mode: 'dev-token', token: 'token', production: false }, true],
    ['with anything but a switch', { production: false }, 'false'],
  ])('are refused on a server %s', (_about, settings, localProofValidation) => {
    const accounts = anAccountService().service
    onTestFinished(() => accounts.close())
    // The settings come last, so that a row can replace the mode with one that has no accounts.
    const auth = { mode: 'accounts', accounts, ...settings } as AuthConfig
    const options = { auth, receiptSigner: ada.signer, localProofValidation: localProofValidation as boolean }
    const refusal = 'local proof validation is restricted to non-production accounts instances'
    expect(() => createOrvaneTavraServer(ada.store, options)).toThrow(refusal)
  })
})
