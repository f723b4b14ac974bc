/** Signed texts in the compact form of RFC 7515, with the Ed25519 signatures of RFC 8037. */
import { type KeyObject, verify } from 'node:crypto'
import { base64urlToBytes } from '@orvane-tavra/agent-broker'

export interface CompactJws {
  header: Uint8Array
  payload: Uint8Array
  signature: Uint8Array
  /** The text that the signature is about: the header and the payload as they were sent. */
  signedText: string
}

const SIGNATURE_BYTES = 64

/** Takes the text apart, and returns null when it has another form. What its parts say isn't looked at. */
export function readCompactJws(text: string): CompactJws | null {
  const parts = text.split('.')
  if (parts.length !== 3) return null
  const [header, payload, signature] = parts.map(base64urlToBytes)
  if (!header?.length || !payload?.length || signature?.length !== SIGNATURE_BYTES) return null
  return { header, payload, signature, signedText: text.slice(0, text.lastIndexOf('.')) }
}

/** The key must be an Ed25519 key. The text can't choose another algorithm, since its header isn't asked. */
export function isSignedBy({ signedText, signature }: CompactJws, publicKey: KeyObject): boolean {
  return verify(null, Buffer.from(signedText), publicKey, signature)
}
