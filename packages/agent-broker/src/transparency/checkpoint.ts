/**
 * Checkpoints of a log of receipts: signed notes that say how many receipts an account had and which they were.
 *
 * They have the form of C2SP's tlog-checkpoint. The first line, the origin, names the log; the second holds the size of
 * its tree, the third the tree's head. Witnesses can sign a checkpoint too, so that a server can't show different logs to
 * different people.
 */
import { sha256 } from '@noble/hashes/sha2.js'
import { bytesToHex } from '@noble/hashes/utils.js'
import type { PublicKey } from './ed25519.ts'
import { type Bytes, base64ToBytes, bytesToBase64 } from './encodings.ts'
import {
  isSignedBy,
  type NoteSignature,
  type NoteSigner,
  readSignatureLine,
  signatureLine,
  splitNote,
  ValidationError,
} from './signed-note.ts'

const LOG_NAME = 'orvane-tavra/agent-use-receipts'
const OWNER_LABEL = 'orvane-tavra/owner/'

const SIZE = /^(?:0|[1-9][0-9]{0,15})$/
const WITNESS_NAME = /^[^\s+]+$/

export interface Checkpoint {
  origin: string
  size: number
  rootHash: Uint8Array
}

export interface ParsedCheckpoint extends Checkpoint {
  /** What the signatures cover. */
  body: string
  rootHash: Bytes
  signatures: NoteSignature[]
}

export interface Witness {
  /** Under this name the witness signs. */
  name: string
  publicKey: PublicKey
}

/** Whom the verifier trusts. */
export interface CheckpointTrust {
  /** The log's key. */
  publicKey: PublicKey
  witnesses?: readonly Witness[]
  /** How many of the witnesses must have signed. */
  minWitnesses?: number
}

export type VerifiedCheckpoint =
  | { ok: true; origin: string; size: number; rootHash: string; witnessed: number }
  | { ok: false; reason: 'malformed' | 'bad_signature' }
  | { ok: false; reason: 'not_enough_witnesses'; witnessed: number }

/** Returns the name of a log. It tells outsiders nothing about the account: they only see whether it is the same. */
export function receiptLogOrigin({ keyId, accountId, logId }: { keyId: string; accountId: string; logId: string }) {
  const owner = bytesToHex(sha256(new TextEncoder().encode(OWNER_LABEL + accountId))).slice(0, 32)
  return `${LOG_NAME}/${keyId}/${owner}/${logId}`
}

/** Returns the note with the log's own signature. The same tree under the same key always gives the same text. */
export function signCheckpoint({ signer, origin, size, rootHash }: Checkpoint & { signer: NoteSigner }): string {
  const body = `${origin}\n${size}\n${bytesToBase64(rootHash)}\n`
  return `${body}\n${signatureLine(body, { signer, name: origin })}`
}

/** Returns the note with one more signature, that of a witness. The signatures before it aren't verified. */
export function cosignCheckpoint(note: string, { signer, name }: { signer: NoteSigner; name: string }): string {
  if (typeof name !== 'string' || !WITNESS_NAME.test(name)) {
    throw new ValidationError('a witness name has no spaces or plus signs')
  }
  const { body } = splitNote(note)
  return `${note}${note.endsWith('\n') ? '' : '\n'}${signatureLine(body, { signer, name })}`
}

export function parseCheckpoint(note: unknown): ParsedCheckpoint {
  const { body, signatureLines } = splitNote(note)
  // Later lines are for others: the standard lets logs add some.
  const [origin, size = '', root] = body.split('\n')
  if (!origin || !SIZE.test(size) || !root) throw new ValidationError('malformed checkpoint')
  const rootHash = base64ToBytes(root)
  if (rootHash?.length !== 32) throw new ValidationError('malformed checkpoint root hash')
  return { body, origin, size: Number(size), rootHash, signatures: signatureLines.map(readSignatureLine) }
}

/** Never throws. `name` is the log's name in its signature line: the origin, unless the log says otherwise. */
export async function verifyCheckpoint(
  note: unknown,
  { publicKey, name, witnesses = [], minWitnesses = 0 }: CheckpointTrust & { name?: string },
): Promise<VerifiedCheckpoint> {
  let checkpoint: ParsedCheckpoint
  try {
    checkpoint = parseCheckpoint(note)
  } catch {
    return { ok: false, reason: 'malformed' }
  }
  const { origin, size, rootHash } = checkpoint
  const logName = name ?? origin
  if (!(await isSignedBy(checkpoint, { name: logName, publicKey }))) return { ok: false, reason: 'bad_signature' }

  let witnessed = 0
  for (const witness of witnesses) {
    // The log is no witness of its own.
    if (witness.name !== logName && (await isSignedBy(checkpoint, witness))) witnessed++
  }
  if (witnessed < minWitnesses) return { ok: false, reason: 'not_enough_witnesses', witnessed }
  return { ok: true, origin, size, rootHash: bytesToHex(rootHash), witnessed }
}
