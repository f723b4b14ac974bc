/**
 * What a holder of the log's public key can check without asking the server: that a receipt is in the log, and that the
 * log only grew since an earlier look. Both take the server's answers as they came, and never throw for a bad one.
 */
import { hexToBytes } from '@noble/hashes/utils.js'
import { type Attestation, isReceiptDigest, repeatsClaims, verifyAttestation } from './attestation.ts'
import { type CheckpointTrust, receiptLogOrigin, type VerifiedCheckpoint, verifyCheckpoint } from './checkpoint.ts'
import { type Bytes, base64ToBytes } from './encodings.ts'
import { verifyMerkleConsistencyProof, verifyMerkleInclusionProof } from './merkle.ts'

/** Shows that a receipt is in the tree that the checkpoint stands for. Hashes are hexadecimal, those of the proof base64. */
export interface InclusionProof {
  receiptId: string
  sequence: number
  digest: string
  leafIndex: number
  treeSize: number
  rootHash: string
  proof: string[]
  checkpoint: string
}

/** Shows that the tree of one checkpoint is the beginning of that of another. */
export interface ConsistencyProof {
  from: number
  to: number
  proof: string[]
  fromCheckpoint: string
  toCheckpoint: string
}

/** What a verifier remembers of a checkpoint that it has verified. */
export interface HeldCheckpoint {
  size: number
  rootHash: string
  origin?: string
}

export interface ProofVerdict {
  ok: boolean
  /** Null when the proof holds. */
  reason: string | null
}

const LOG_ID = /^[0-9a-f]{32}$/

/** Says whether this receipt, as the server stores it, is in a log of its owner that the server has signed. */
export async function verifyReceiptInclusion(
  receipt: Record<string, unknown>,
  inclusion: InclusionProof,
  { expectedOrigin, ...trust }: CheckpointTrust & { expectedOrigin?: string | null },
): Promise<ProofVerdict> {
  try {
    if (!(await verifyAttestation(receipt.attestation, trust.publicKey))) return refused('bad_attestation')
    const { envelope, integrity } = receipt.attestation as Attestation
    if (!Number.isSafeInteger(envelope.sequence)) return refused('not_chained')
    if (!repeatsClaims(receipt)) return refused('outer_mismatch')

    const checkpoint = await verifyCheckpoint(inclusion.checkpoint, trust)
    if (!checkpoint.ok) return refused(`checkpoint_${checkpoint.reason}`)
    const isExpected = expectedOrigin == null || checkpoint.origin === expectedOrigin
    if (!isExpected || !isLogOfOwner(checkpoint.origin, envelope)) return refused('checkpoint_origin_mismatch')

    const { digest, sequence, leafIndex, treeSize, rootHash } = inclusion
    const isOfReceipt =
      digest === integrity.digest && sequence === envelope.sequence && leafIndex === (envelope.sequence as number) - 1
    if (!isOfReceipt) return refused('proof_does_not_match_receipt')
    const isOfCheckpoint = treeSize === checkpoint.size && rootHash === checkpoint.rootHash
    if (!isOfCheckpoint) return refused('proof_does_not_match_checkpoint')

    const [leaf, head] = [hexToBytes(digest), hexToBytes(rootHash)]
    const isIncluded = await verifyMerkleInclusionProof(leaf, leafIndex, treeSize, head, hashesOf(inclusion))
    return isIncluded ? PROVEN : refused('inclusion_proof_failed')
  } catch {
    return refused('malformed')
  }
}

/**
 * Says whether the log only grew since the checkpoint that the verifier holds: a note, or what it remembers of one. It must
 * say itself which newer size it asked for, or the server could go on showing the old one.
 */
export async function verifyConsistency(
  answer: ConsistencyProof,
  { held, expectedTo, ...trust }: CheckpointTrust & { held: string | HeldCheckpoint; expectedTo: number },
): Promise<ProofVerdict> {
  try {
    if (held == null) return refused('no_held_checkpoint')
    if (!Number.isSafeInteger(expectedTo) || expectedTo < 1) return refused('expected_to_required')
    const known = typeof held === 'string' ? sound(await verifyCheckpoint(held, trust)) : held
    if (!known || !Number.isSafeInteger(known.size) || !isReceiptDigest(known.rootHash)) {
      return refused('held_checkpoint_invalid')
    }

    const older = sound(await verifyCheckpoint(answer.fromCheckpoint, trust))
    const newer = sound(await verifyCheckpoint(answer.toCheckpoint, trust))
    if (!older || !newer) return refused('bad_checkpoint')
    // Otherwise the server could show another history that agrees with itself.
    const isHeld =
      older.size === known.size &&
      older.rootHash === known.rootHash &&
      (known.origin == null || older.origin === known.origin)
    if (!isHeld) return refused('from_checkpoint_not_held')
    if (older.origin !== newer.origin) return refused('different_logs')

    const { from = older.size, to = newer.size } = answer
    if (from !== older.size || to !== newer.size || newer.size !== expectedTo) return refused('sizes_mismatch')
    const [oldHead, newHead] = [hexToBytes(older.rootHash), hexToBytes(newer.rootHash)]
    const isConsistent = await verifyMerkleConsistencyProof(older.size, newer.size, oldHead, newHead, hashesOf(answer))
    return isConsistent ? PROVEN : refused('consistency_proof_failed')
  } catch {
    return refused('malformed')
  }
}

const PROVEN: ProofVerdict = Object.freeze({ ok: true, reason: null })

function refused(reason: string): ProofVerdict {
  return { ok: false, reason }
}

/** A text that isn't base64 becomes an empty hash, and no proof holds with one. */
function hashesOf({ proof }: { proof: readonly string[] }): Bytes[] {
  return proof.map((text) => base64ToBytes(text) ?? new Uint8Array())
}

function sound(checkpoint: VerifiedCheckpoint) {
  return checkpoint.ok ? checkpoint : null
}

/** So that no receipt passes for part of another account's log, or of a log under another key. */
function isLogOfOwner(origin: string, { keyId, ownerUserId }: Record<string, unknown>): boolean {
  const logId = origin.slice(-32)
  return (
    LOG_ID.test(logId) && origin === receiptLogOrigin({ keyId: String(keyId), accountId: String(ownerUserId), logId })
  )
}
