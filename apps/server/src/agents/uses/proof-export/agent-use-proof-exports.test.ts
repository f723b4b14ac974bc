import {
  type AccessGrant,
  type Attestation,
  type UseProofExport,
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
import { createReceiptWriter } from '../../evidence/receipts/receipt-writer.ts'
import { ReceiptTransparency } from '../../evidence/transparency/receipt-transparency.ts'
import { anApproval } from '../../test/records.ts'
import { AgentUses } from '../agent-uses.ts'
import { deleteApprovals } from '../delete-uses.ts'
import { adaWithAgents, aUseOf } from '../test/ada-with-agents.ts'
import { AgentUseProofExports } from './agent-use-proof-exports.ts'

type Ada = ReturnType<typeof adaWithAgents>

const TOMORROW = '2027-01-02T12:00:00.000Z'

let ada: Ada
let bot: ReturnType<Ada['anAgent']>
let proofs: AgentUseProofExports
beforeEach(() => begin())

function begin(options: Parameters<typeof adaWithAgents>[0] = {}) {
  ada = adaWithAgents({ localProofValidation: true, ...options })
  bot = ada.anAgent()
  proofs = new AgentUseProofExports(ada.store)
}

const giveGrant = (over: Partial<AccessGrant> = {}) => ada.giveGrant({ expiresAt: TOMORROW, ...over })
const use = (grant: AccessGrant, over: object = {}) => ada.uses.use(bot.principal, aUseOf(grant, over)).handle
const report = (handle: string) =>
  ada.uses.result(ada.credentials.identify(bot.credential), handle, { version: 1, status: 'succeeded' })

/** A use that the owner has approved, and its result. */
function anApprovedUse() {
  const grant = giveGrant({ approvalMode: 'per_use' })
  const { id: approvalId } = ada.store.requestAgentApproval('ada', anApproval({ grantId: grant.id })).record
  ada.store.decideAgentApproval('ada', approvalId, 'approve', 'user:ada')
  const handle = use(grant, { approvalId })
  return { handleHash: sha256Hex(handle), receipt: report(handle) }
}

function exported(handleHash: string) {
  const { store, signer } = ada
  return proofs.exportProof('ada', handleHash, new ReceiptTransparency({ store, signer }))
}

const verify = (proof: UseProofExport, options: object = {}) =>
  verifyProofExport(proof, { publicKey: ada.signer.publicKeyInfo.publicKey, ...options })

const load = (handle: string) => () => proofs.loadCompleted('ada', sha256Hex(handle))

describe('a use', () => {
  it('can be proven with its receipt and the server’s public key alone', async () => {
    report(use(giveGrant()))
    const { handleHash, receipt } = anApprovedUse()
    const proof = await exported(handleHash)
    expect(proof).toMatchObject({
      version: 'orvane.tavra.agent-use-proof-export.v2',
      captureVersion: 'orvane.tavra.reservation-capture.v2',
      snapshot: {
        grant: { usedCount: 0, revision: 1, approvalMode: 'per_use' },
        policy: { strictMode: false, categoriesMode: false },
        reservation: { reservedAt: ada.clock.now(), useOrdinal: 1, grantRevision: 2 },
        approval: { status: 'consumed', runId: 'run-1' },
        capApproval: null,
      },
      receipt,
      chain: { sequence: 2, inclusion: { treeSize: 2 } },
    })
    const sent: UseProofExport = JSON.parse(JSON.stringify(proof))
    expect(await verify(sent, { requireChain: true })).toEqual({ ok: true, chained: true, reason: null })
  })

  it('that let a paused agent go on is proven with the approval for it', async () => {
    ada.store.accountGrantCaps.setLimits('ada', { version: 1, dailySpendLimitCents: 100, agentUsesPerMinute: 1 })
    use(giveGrant())
    const grant = giveGrant()
    expect(() => use(grant)).toThrow('agent_velocity_paused')
    const [stepUp] = ada.store.listAgentApprovals('ada', 'pending')
    ada.store.decideAgentApproval('ada', stepUp!.id, 'approve', 'user:ada')
    const handle = use(grant)
    report(handle)
    const proof = await exported(sha256Hex(handle))
    expect(proof.snapshot).toMatchObject({ approval: null, capApproval: { id: stepUp!.id, status: 'consumed' } })
    expect(await verify(proof)).toMatchObject({ ok: true, chained: true })
  })

  const allowed: PassportRules = { effectiveMode: () => 'allowed', latest: () => null }
  const vault = { type: 'vault', id: 'home' } as const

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
    const rows = query(ada.store.db, 'SELECT snapshot_json, receipt_id FROM v1_agent_use_proof_exports').all()
    expect(rows).toMatchObject([{ snapshot_json: null, receipt_id: null }])
  })

  it("can't be proven with a grant that another agent has handed on", () => {
    const { principal } = ada.anAgent('lead')
    const parent = giveGrant({ agentId: 'lead' })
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
    ada.uses = new AgentUses({ store, credentials, now: clock.now, signer, ...posture })
    const handle = use(giveGrant())
    ada.uses = uses
    expect(report(handle)).toMatchObject({ status: 'succeeded' })
    expect(load(handle)).toThrow('PROOF_CAPTURE_NOT_FOUND')
  })

  it('has no proof before its result, and none after the vault’s data is deleted', () => {
    const handle = use(giveGrant())
    expect(load(handle)).toThrow('PROOF_CAPTURE_INCOMPLETE')
    expect(() => proofs.loadCompleted('ada', sha256Hex(handle).toUpperCase())).toThrow('PROOF_CAPTURE_NOT_FOUND')
    expect(() => proofs.loadCompleted('bob', sha256Hex(handle))).toThrow('PROOF_CAPTURE_NOT_FOUND')
    deleteApprovals(ada.store.db, 'ada')
    expect(report(handle)).toMatchObject({ status: 'succeeded' })
    expect(load(handle)).toThrow('PROOF_CAPTURE_NOT_FOUND')
  })
})

describe('a snapshot', () => {
  it('never changes, and keeps its first receipt', () => {
    const handle = use(giveGrant())
    const change = (what: string) => () => ada.store.db.exec(`UPDATE v1_agent_use_proof_exports SET ${what}`)
    expect(change("snapshot_json = '{}'")).toThrow('PROOF_CAPTURE_IMMUTABLE')
    report(handle)
    expect(change("receipt_id = 'other'")).toThrow('PROOF_RECEIPT_IMMUTABLE')
    expect(change('receipt_id = NULL')).toThrow('PROOF_RECEIPT_IMMUTABLE')
  })

  it('takes only the stored receipt of its own use', () => {
    const { store, signer } = ada
    const [one, other] = [use(giveGrant()), use(giveGrant())]
    const { attestation, sequence, previousDigest, signed, ...receipt } = report(other)
    const bind = (given: ReceiptRecord) => immediate(store.db, () => proofs.bindReceipt('ada', sha256Hex(one), given))
    const write = createReceiptWriter({ receipts: store, signer })
    const writeAnother = (over: object) =>
      immediate(store.db, () => write({ ...receipt, id: crypto.randomUUID(), ...over } as typeof receipt))

    expect(() => proofs.bindReceipt('ada', sha256Hex(one), receipt)).toThrow('PROOF_CAPTURE_TRANSACTION_REQUIRED')
    expect(() => bind(receipt)).toThrow('PROOF_RECEIPT_NOT_PERSISTED')
    expect(() => bind(writeAnother({}))).toThrow('PROOF_RECEIPT_BINDING_MISMATCH')
    const { grantId } = query<{ grantId: string }>(
      store.db,
      'SELECT grant_id AS grantId FROM v1_agent_uses WHERE handle_hash = ?',
    ).get(sha256Hex(one))!
    expect(() => bind(writeAnother({ grantId, spendCents: -1 }))).toThrow('PROOF_RECEIPT_SPEND_INVALID')

    const own = report(one)
    expect([bind(own), bind(own)]).toEqual([{ status: 'completed' }, { status: 'completed' }])
    expect(() => bind(writeAnother({ grantId }))).toThrow('PROOF_RECEIPT_MISMATCH')
  })

  it('is only taken of the use that was reserved', () => {
    const grant = giveGrant()
    const handleHash = sha256Hex(use(grant))
    ada.store.db.exec('DELETE FROM v1_agent_use_proof_exports')
    const captured = {
      grant,
      request: {
        ownerUserId: 'ada',
        agentId: 'bot',
        itemId: 'login-1',
        purpose: grant.purpose,
        runId: 'run-1',
        operation: 'USE',
      },
      principal: { userId: 'ada', agentId: 'bot', hosted: false },
      policy: { strictMode: false, categoriesMode: false, passportMode: null },
      reservation: { reservedAt: ada.clock.now(), useOrdinal: 1, grantRevision: 2 },
    } as const
    const capture = (over: object = {}) =>
      immediate(ada.store.db, () => proofs.capture('ada', handleHash, { ...captured, ...over }))

    expect(() => capture({ grant: { ...grant, usedCount: 1 } })).toThrow('PROOF_CAPTURE_RESERVATION_MISMATCH')
    expect(() => capture({ request: { ...captured.request, runId: 'run-2' } })).toThrow('RESERVATION_MISMATCH')
    expect(() => capture({ policy: { ...captured.policy, strictMode: 1 } })).toThrow('PROOF_CAPTURE_POLICY_INVALID')
    expect(capture({ approval: anApproval() })).toEqual({
      status: 'unsupported',
      reason: 'UNCONSUMED_APPROVAL_REFERENCE',
    })
  })
})

describe('an export', () => {
  let proof: UseProofExport
  beforeEach(async () => {
    proof = structuredClone(await exported(anApprovedUse().handleHash))
  })

  const legacy = 'orvane.tavra.reservation-capture.v1'

  /** Signs the claims again, so that only their content speaks against them. */
  function claim(over: object) {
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
    expect(() => begin({ localProofValidation: 1 as never })).toThrow('localProofValidation must be boolean')
  })

  it.each<[string, object, unknown]>([
    ['in production', { production: true }, true],
    ['that doesn’t say whether it is in production', {}, true],
    ['without accounts', { mode: 'dev-token', token: 'token', production: false }, true],
    ['with anything but a switch', { production: false }, 'false'],
  ])('are refused on a server %s', (_about, settings, localProofValidation) => {
    const accounts = anAccountService().service
    onTestFinished(() => accounts.close())
    const auth = { mode: 'accounts', accounts, ...settings } as AuthConfig
    const options = { auth, receiptSigner: ada.signer, localProofValidation: localProofValidation as boolean }
    const refusal = 'local proof validation is restricted to non-production accounts instances'
    expect(() => createOrvaneTavraServer(ada.store, options)).toThrow(refusal)
  })
})
