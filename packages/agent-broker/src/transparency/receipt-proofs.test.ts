/*
 * Runs the verifiers of inclusion, of consistency and of a single attestation against logs of five
 * receipts, signed with a key made for the run. The tables start from an answer that verifies,
 * spoil part of the answer, the receipt or the options, and name the reason that must come back.
 * Since a verifier returns at its first failing check, a row has to satisfy the checks that come
 * before its own. The logs are built once and shared, so the cases spread them into new objects
 * instead of changing them in place.
 */
import { describe, expect, it } from 'vitest'
import {
  type CheckpointTrust,
  type ConsistencyProof,
  type HeldCheckpoint,
  type InclusionProof,
  parseCheckpoint,
  RECEIPT_CONTRACT_VERSION,
  RECEIPT_CONTRACT_VERSION_V1,
  verifyAttestation,
  verifyConsistency,
  verifyReceiptInclusion,
} from '../index.ts'
import { aLog, aSigner, renamed, witnessed } from './test/a-log.ts'

const signer = await aSigner()
const log = await aLog(signer, 'ada')
const ofBob = await aLog(signer, 'bob')
const later = await aLog(signer, 'ada', 'b'.repeat(32))
// Under the same name and as long, but with other receipts in it.
const rewritten = await aLog(signer, 'ada', 'a'.repeat(32), { purpose: 'Read nothing' })
const trust = { publicKey: signer.publicKey }
const proven = { ok: true, reason: null }
const refused = (reason: string) => ({ ok: false, reason })
/**
 * Keeps the origin's length and swaps its tail, which is where the verifier looks for the log id:
 * its last 32 characters. Capital letters there fail the pattern of an id although everything
 * before them fits.
 */
const withLogId = (id: string) => log.origin.slice(0, -id.length) + id
/**
 * Changes the first digit only, `0f` to `1f` and `a3` to `03`, so the result surely differs but is
 * still hexadecimal and as long.
 */
const other = (digits: string) => `${digits.startsWith('0') ? '1' : '0'}${digits.slice(1)}`

describe('that a receipt is in the log', async () => {
  const receipt = log.receipts[2]!
  const proof = await log.inclusion(3)

  it('is proven by the server’s answer, for every receipt and every later size', async () => {
    for (const [index, stored] of log.receipts.entries()) {
      // A tree must have at least `index + 1` leaves to hold this receipt. That makes 5 + 4 + 3 +
      // 2 + 1 = 15 proofs, the smallest for a tree of one leaf.
      for (let size = index + 1; size <= 5; size++) {
        const answer = await log.inclusion(index + 1, size)
        expect(await verifyReceiptInclusion(stored, answer, { ...trust, expectedOrigin: log.origin })).toEqual(proven)
      }
    }
  })

  // Apart from `malformed`, rows follow the order of the checks in `verifyReceiptInclusion`. Bob's
  // answer is correctly signed and falls only at the origin, while `leafIndex: 3` falls because
  // sequence 3 belongs at 2. A hash that isn't base64 is turned into an empty one and fails the
  // proof, but a missing list throws and gives `malformed`.
  it.each<
    [string, Record<string, unknown>, Partial<InclusionProof>, Partial<CheckpointTrust & { expectedOrigin: string }>]
  >([
    ['bad_attestation', {}, {}, {}],
    ['bad_attestation', receipt, {}, { publicKey: (await aSigner()).publicKey }],
    ['not_chained', { attestation: await signer.attest({ contractVersion: RECEIPT_CONTRACT_VERSION_V1 }) }, {}, {}],
    ['checkpoint_malformed', receipt, { checkpoint: '' }, {}],
    ['checkpoint_bad_signature', receipt, { checkpoint: renamed(proof.checkpoint) }, {}],
    ['checkpoint_not_enough_witnesses', receipt, {}, { minWitnesses: 1 }],
    ['checkpoint_origin_mismatch', receipt, await ofBob.inclusion(3), {}],
    ['checkpoint_origin_mismatch', receipt, { checkpoint: await log.checkpoint(5, 'another/log') }, {}],
    ['checkpoint_origin_mismatch', receipt, { checkpoint: await log.checkpoint(5, withLogId('A'.repeat(32))) }, {}],
    ['checkpoint_origin_mismatch', receipt, {}, { expectedOrigin: later.origin }],
    ['proof_does_not_match_receipt', receipt, { leafIndex: 3 }, {}],
    ['proof_does_not_match_receipt', receipt, { sequence: 4 }, {}],
    ['proof_does_not_match_receipt', log.receipts[1]!, {}, {}],
    ['proof_does_not_match_checkpoint', receipt, { treeSize: 4 }, {}],
    ['proof_does_not_match_checkpoint', receipt, { rootHash: other(proof.rootHash) }, {}],
    ['inclusion_proof_failed', receipt, { proof: proof.proof.slice(1) }, {}],
    ['inclusion_proof_failed', receipt, { proof: proof.proof.with(0, 'no base64!') }, {}],
    ['malformed', receipt, { proof: undefined }, {}],
    ['malformed', receipt, {}, { publicKey: 'no key' }],
  ])('is refused with "%s"', async (reason, stored, changed, options) => {
    const verdict = verifyReceiptInclusion(stored, { ...proof, ...changed }, { ...trust, ...options })
    expect(await verdict).toEqual(refused(reason))
  })

  describe('says nothing of a receipt whose readers learn something else than was signed', async () => {
    const { integrity } = log.receipts[4]!.attestation
    const place = { contractVersion: RECEIPT_CONTRACT_VERSION, sequence: 3, previousDigest: integrity.digest }
    const said = {
      id: 'one',
      ownerUserId: 'ada',
      status: 'failed',
      error: null,
      spendCents: 5,
      childGrant: { uses: [1] },
    }
    // Signed with ada as owner and under the log's key id, so the origin check passes and only the
    // copies or the digest can be at fault.
    const attestation = await signer.attest({ ...place, ...said })
    const { contractVersion: _, ...copies } = { ...place, ...said }
    const stored = { ...copies, signed: true, attestation }
    const reasonFor = async (read: Record<string, unknown>) => (await verifyReceiptInclusion(read, proof, trust)).reason

    it('but accepts it as it is stored, and its signed part alone', async () => {
      // It isn't the receipt of this proof: that is tested next.
      for (const read of [stored, JSON.parse(JSON.stringify(stored)), { attestation }]) {
        // This check comes after the comparison of the copies and after the checkpoint, so getting
        // this reason means that both were accepted. The pass through JSON shows that nested
        // claims are compared by content, not by identity.
        expect(await reasonFor(read)).toBe('proof_does_not_match_receipt')
      }
    })

    const { status: _status, ...withoutStatus } = stored
    const { error: _error, ...withoutError } = stored
    it.each<[string, Record<string, unknown>]>([
      ...Object.keys(copies).map((name): [string, Record<string, unknown>] => [name, { ...stored, [name]: 'other' }]),
      ['a nested member', { ...stored, childGrant: { uses: [2] } }],
      ['one more member', { ...stored, afterRevocation: null }],
      ['one member less', withoutStatus],
      ['one member less, which was signed as null', withoutError],
      ['the contract', { ...stored, contractVersion: RECEIPT_CONTRACT_VERSION_V1 }],
      ['whether it is signed', { ...stored, signed: false }],
    ])('changed: %s', async (_what, read) => {
      expect(await reasonFor(read)).toBe('outer_mismatch')
    })
  })

  it('is refused for something that is no answer', async () => {
    // Reading `attestation` of null throws inside the verifier, whose catch turns that into a
    // verdict. The second call gets further, through the checks of the receipt, and throws at
    // `inclusion.checkpoint`.
    expect(await verifyReceiptInclusion(null as never, proof, trust)).toEqual(refused('malformed'))
    expect(await verifyReceiptInclusion(receipt, null as never, trust)).toEqual(refused('malformed'))
  })
})

describe('that the log only grew', async () => {
  const answer = await log.consistency(3, 5)
  const held = answer.fromCheckpoint
  const { note: cosigned, witness } = await witnessed(held)
  // Every inclusion proof for size 3 carries the same root, so it doesn't matter that this one is
  // for receipt 1. No origin is remembered, which makes the verifier skip that comparison.
  const remembered = { size: 3, rootHash: (await log.inclusion(1, 3)).rootHash }

  it('is proven from a kept note, and from what the verifier remembers of it', async () => {
    for (let from = 1; from <= 5; from++) {
      const grown = await log.consistency(from, 5)
      const verdict = verifyConsistency(grown, { ...trust, held: grown.fromCheckpoint, expectedTo: 5 })
      expect(await verdict).toEqual(proven)
    }
    expect(await verifyConsistency(answer, { ...trust, held: remembered, expectedTo: 5 })).toEqual(proven)
    expect(parseCheckpoint(held).origin).toBe(log.origin)
  })

  interface Options extends CheckpointTrust {
    held: string | HeldCheckpoint
    expectedTo: number
  }
  // With `cosigned` held and one witness demanded, the held note passes but the answer's own notes
  // carry no witness, hence `bad_checkpoint`. `rewritten` has the same origin and size as `log`,
  // so only its root gives it away.
  it.each<[string, Partial<ConsistencyProof>, Partial<Options>]>([
    ['no_held_checkpoint', {}, { held: undefined }],
    ['expected_to_required', {}, { expectedTo: undefined }],
    ['expected_to_required', {}, { expectedTo: 0 }],
    ['held_checkpoint_invalid', {}, { held: renamed(held) }],
    ['held_checkpoint_invalid', {}, { held: { ...remembered, rootHash: remembered.rootHash.toUpperCase() } }],
    ['held_checkpoint_invalid', {}, { held: { ...remembered, size: 2.5 } }],
    ['bad_checkpoint', { fromCheckpoint: renamed(held) }, {}],
    ['bad_checkpoint', { toCheckpoint: renamed(answer.toCheckpoint) }, {}],
    ['bad_checkpoint', {}, { held: cosigned, witnesses: [witness], minWitnesses: 1 }],
    ['from_checkpoint_not_held', await log.consistency(4, 5), {}],
    ['from_checkpoint_not_held', await rewritten.consistency(3, 5), {}],
    ['from_checkpoint_not_held', {}, { held: { ...remembered, size: 2 } }],
    ['from_checkpoint_not_held', await later.consistency(3, 5), {}],
    ['from_checkpoint_not_held', {}, { held: { ...remembered, origin: later.origin } }],
    ['different_logs', { toCheckpoint: await later.checkpoint(5) }, {}],
    ['sizes_mismatch', { from: 2 }, {}],
    ['sizes_mismatch', { to: 6 }, {}],
    ['sizes_mismatch', {}, { expectedTo: 6 }],
    // The server can't go on showing the old log to somebody who asks for a newer one.
    ['sizes_mismatch', await log.consistency(3, 3), {}],
    ['consistency_proof_failed', { proof: answer.proof.slice(1) }, {}],
    ['malformed', { proof: null as never }, {}],
  ])('is refused with "%s"', async (reason, changed, options) => {
    const verdict = verifyConsistency({ ...answer, ...changed }, { ...trust, held, expectedTo: 5, ...options })
    expect(await verdict).toEqual(refused(reason))
  })
})

it('a receipt is genuine only as it was signed', async () => {
  const { envelope, integrity } = log.receipts[0]!.attestation
  expect(await verifyAttestation({ envelope, integrity }, signer.key)).toBe(true)
  expect(await verifyAttestation({ envelope: { ...envelope, more: 1 }, integrity }, signer.key)).toBe(false)
  // The padding adds nothing to the signature's bytes, yet the altered text must be refused. The
  // digest, left as it was, covers the text of `sig`.
  expect(await verifyAttestation({ envelope, integrity: { ...integrity, sig: `${integrity.sig}=` } }, signer.key)).toBe(
    false,
  )
})
