import { randomBytes, withBytes } from '../crypto.ts'
import { type Bytes, base64urlToBytes, bytesToBase64url } from '../encoding.ts'
import { CredentialReason, refuse } from './reasons.ts'

export { bytesToBase64url as encodeBase64Url } from '../encoding.ts'

/** 32 bytes in base64url. The last character has two spare bits, which must be zero: each nonce has one spelling. */
const NONCE = /^[\w-]{42}[AEIMQUYcgkosw048]$/

export function newNonce(): string {
  return bytesToBase64url(randomBytes(32))
}

export function assertNonce(nonce: unknown): asserts nonce is string {
  if (typeof nonce !== 'string' || !NONCE.test(nonce)) refuse(CredentialReason.NONCE, 'nonce is invalid')
}

export function decodeNonce(nonce: unknown): Bytes {
  assertNonce(nonce)
  return base64urlToBytes(nonce)
}

/** The hash that is stored in place of the nonce. */
export async function hashNonce(nonce: unknown): Promise<string> {
  return withBytes(decodeNonce(nonce), sha256)
}

/** SHA-256 in unpadded base64url. */
export async function sha256(bytes: Bytes): Promise<string> {
  try {
    return bytesToBase64url(new Uint8Array(await crypto.subtle.digest('SHA-256', bytes)))
  } catch {
    return refuse(CredentialReason.STORAGE, 'WebCrypto is required')
  }
}
