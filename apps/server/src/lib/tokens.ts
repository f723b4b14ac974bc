import { createHash, randomBytes, timingSafeEqual } from 'node:crypto'

/** 32 random bytes in unpadded base64url. */
export function randomToken(): string {
  return randomBytes(32).toString('base64url')
}

export function sha256Hex(text: string | Uint8Array): string {
  return createHash('sha256').update(text).digest('hex')
}

/** Takes the place of a missing digest, so that checking a token takes the same time under an unknown id. */
const NO_DIGEST = '0'.repeat(64)

/** Compares two SHA-256 digests in hexadecimal in constant time; a missing one equals nothing. */
export function sameDigest(given: string, stored: string | null | undefined): boolean {
  const same = timingSafeEqual(digestBytes(given), digestBytes(stored ?? NO_DIGEST))
  return same && stored != null
}

function digestBytes(hex: string): Buffer {
  const bytes = Buffer.from(hex, 'hex')
  if (bytes.length !== 32) throw new TypeError('a SHA-256 digest in hexadecimal is needed')
  return bytes
}

/** Compares two texts. For texts of the same length it takes the same time wherever they differ. */
export function sameText(given: string, expected: string): boolean {
  const [givenBytes, expectedBytes] = [Buffer.from(given), Buffer.from(expected)]
  return givenBytes.length === expectedBytes.length && timingSafeEqual(givenBytes, expectedBytes)
}
