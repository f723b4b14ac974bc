/**
 * Signed notes as C2SP's signed-note defines them, with Ed25519: a text, an empty line, and a line for each signature.
 * Whoever signs such a note adds a line and leaves everything before it as it is.
 */
import { sha256 } from '@noble/hashes/sha2.js'
import { type PublicKey, publicKeyBytes, rawKey, verifySignature } from './ed25519.ts'
import { type Bytes, base64ToBytes, bytesToBase64 } from './encodings.ts'

/** What signs notes. The server's signer of receipts is one. */
export interface NoteSigner {
  readonly publicKeyInfo: { readonly publicKey: string }
  signBytes(bytes: Uint8Array): Uint8Array
}

export interface NoteSignature {
  name: string
  /** Four bytes that stand for name and key, then the signature. Empty when the line holds no base64. */
  blob: Bytes
}

/** A text is not the note that it should be. */
export class ValidationError extends Error {
  override name = 'ValidationError'
}

const LINE_START = '— '
const KEY_HASH_BYTES = 4
const ED25519 = 1

/** The text of a note ends with a line feed, and so do the lines of its signatures. */
export function splitNote(note: unknown): { body: string; signatureLines: string[] } {
  if (typeof note !== 'string') throw new ValidationError('a checkpoint note must be text')
  const bodyEnd = note.indexOf('\n\n') + 1
  if (bodyEnd === 0) throw new ValidationError('a checkpoint note has no signature block')
  const signatureLines = note.slice(bodyEnd).split('\n')
  return { body: note.slice(0, bodyEnd), signatureLines: signatureLines.filter((line) => line !== '') }
}

export function readSignatureLine(line: string): NoteSignature {
  const nameEnd = line.lastIndexOf(' ')
  if (!line.startsWith(LINE_START) || nameEnd <= LINE_START.length) {
    throw new ValidationError('malformed checkpoint signature line')
  }
  const blob = base64ToBytes(line.slice(nameEnd + 1)) ?? new Uint8Array()
  return { name: line.slice(LINE_START.length, nameEnd), blob }
}

/** Returns the line by which the signer, under this name, signs a note with this text. */
export function signatureLine(body: string, { signer, name }: { signer: NoteSigner; name: string }): string {
  const hash = keyHash(name, publicKeyBytes(signer.publicKeyInfo.publicKey))
  const signature = signer.signBytes(new TextEncoder().encode(body))
  return `${LINE_START}${name} ${bytesToBase64(Uint8Array.of(...hash, ...signature))}\n`
}

/** A signature that can't be checked, or a key that can't be read, counts as none. */
export async function isSignedBy(
  { body, signatures }: { body: string; signatures: readonly NoteSignature[] },
  { name, publicKey }: { name: string; publicKey: PublicKey },
): Promise<boolean> {
  try {
    const hash = keyHash(name, await rawKey(publicKey))
    for (const { name: signedName, blob } of signatures) {
      const isOfKey = signedName === name && hash.every((byte, index) => byte === blob[index])
      const signature = blob.slice(KEY_HASH_BYTES)
      if (isOfKey && (await verifySignature(publicKey, signature, new TextEncoder().encode(body)))) return true
    }
  } catch {
    // Falls through: nothing was proven.
  }
  return false
}

function keyHash(name: string, publicKey: Bytes): Uint8Array {
  const named = new TextEncoder().encode(`${name}\n`)
  return sha256(Uint8Array.of(...named, ED25519, ...publicKey)).slice(0, KEY_HASH_BYTES)
}
