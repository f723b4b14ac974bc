/** Ed25519 signatures (RFC 8032), checked with Web Crypto: in a page and in Node alike. */
import { bytesToHex } from '@noble/hashes/utils.js'
import { type Bytes, base64ToBytes } from './encodings.ts'

/** SubjectPublicKeyInfo as PEM, or a parsed key that may be exported. */
export type PublicKey = string | CryptoKey

const PEM = /^\s*-----BEGIN PUBLIC KEY-----([A-Za-z0-9+/=\s]+)-----END PUBLIC KEY-----\s*$/
/** What stands before the 32 bytes of every Ed25519 key (RFC 8410). */
const KEY_INFO = '302a300506032b6570032100'

/** Returns the 32 bytes of a public key in PEM, and throws when there is none. */
export function publicKeyBytes(pem: string): Bytes {
  const info = base64ToBytes(PEM.exec(pem)?.[1]?.replaceAll(/\s/g, ''))
  if (info?.length !== 44 || !bytesToHex(info).startsWith(KEY_INFO)) {
    throw new TypeError('the public key must be an Ed25519 key in PEM')
  }
  return info.slice(-32)
}

/** Throws only for a key that can't be read. */
export async function verifySignature(publicKey: PublicKey, signature: Bytes, signed: Bytes): Promise<boolean> {
  const key = await crypto.subtle.importKey('raw', await rawKey(publicKey), 'Ed25519', false, ['verify'])
  return crypto.subtle.verify('Ed25519', key, signature, signed)
}

export async function rawKey(publicKey: PublicKey): Promise<Bytes> {
  if (typeof publicKey === 'string') return publicKeyBytes(publicKey)
  return new Uint8Array(await crypto.subtle.exportKey('raw', publicKey))
}
