/**
 * The secrets that people's authenticator apps share with the server.
 *
 * Each secret is stored sealed under the server's two-step key, with the account's id as associated data. So a secret
 * that is copied into another account's row doesn't open there.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { Secret, TOTP } from 'otpauth'

export interface SealedSecret {
  secret_iv: Uint8Array
  secret_ciphertext: Uint8Array
  secret_tag: Uint8Array
}

const ISSUER = 'Orvane Tavra'
const TAG_BYTES = 16
/** RFC 6238 with the parameters that every authenticator app knows. */
const TOTP_PARAMETERS = { algorithm: 'SHA1', digits: 6, period: 30 }

/** Reads the two-step key from its setting; without one, operations that need it fail when they are called. */
export function readTwoStepKey(base64: string | undefined): Buffer | null {
  if (!base64) return null
  const key = Buffer.from(base64, 'base64')
  if (key.length !== 32) throw new Error('ORVANE_TAVRA_2FA_KEY must be base64 for exactly 32 random bytes')
  return key
}

export function newSecret(): string {
  return new Secret({ size: 20 }).base32
}

/** What an authenticator app reads from the QR code. */
export function authenticatorLink(secret: string, email: string): string {
  return new TOTP({ ...TOTP_PARAMETERS, issuer: ISSUER, label: email, secret }).toString()
}

export function sealSecret(key: Buffer | null, accountId: string, secret: string): SealedSecret {
  const iv = randomBytes(12)
  const cipher = createCipheriv('aes-256-gcm', configured(key), iv).setAAD(Buffer.from(accountId))
  const ciphertext = Buffer.concat([cipher.update(secret, 'utf8'), cipher.final()])
  return { secret_iv: iv, secret_ciphertext: ciphertext, secret_tag: cipher.getAuthTag() }
}

/**
 * Opens the secret for one comparison. Returns the number of the period whose code this is: the current one, the one
 * before or the one after. Returns null for any other code.
 */
export function periodOfCode(
  key: Buffer | null,
  accountId: string,
  sealed: SealedSecret,
  code: string,
  at: number,
): number | null {
  const text = openSecret(key, accountId, sealed)
  const secret = Secret.fromBase32(text.toString())
  try {
    const distance = TOTP.validate({ ...TOTP_PARAMETERS, secret, token: code, timestamp: at, window: 1 })
    return distance === null ? null : TOTP.counter({ ...TOTP_PARAMETERS, timestamp: at }) + distance
  } finally {
    text.fill(0)
    secret.bytes.fill(0)
  }
}

export function openSecret(key: Buffer | null, accountId: string, sealed: SealedSecret): Buffer {
  const decipher = createDecipheriv('aes-256-gcm', configured(key), sealed.secret_iv, { authTagLength: TAG_BYTES })
  if (sealed.secret_tag.length !== TAG_BYTES) throw new Error('invalid 2FA secret tag')
  decipher.setAAD(Buffer.from(accountId)).setAuthTag(sealed.secret_tag)
  return Buffer.concat([decipher.update(sealed.secret_ciphertext), decipher.final()])
}

function configured(key: Buffer | null): Buffer {
  if (!key) throw new Error('ORVANE_TAVRA_2FA_KEY is not configured on the server')
  return key
}
