/** What signs the id_tokens: JSON web tokens under RS256 (RFC 7515 and 7518). */
import { createPrivateKey, createPublicKey, KeyObject, sign } from 'node:crypto'

export interface OidcSigner {
  readonly keyId: string
  /** The public half, as relying parties fetch it. */
  readonly jwk: Readonly<Record<string, string>>
  /** Returns the payload as a signed token. */
  sign: (payload: object) => string
}

const MIN_MODULUS_BITS = 2048

export function isKeyId(value: string): boolean {
  return /^[A-Za-z0-9._:-]{1,128}$/.test(value)
}

export function assertSigningKey({ asymmetricKeyType, asymmetricKeyDetails }: KeyObject) {
  if (asymmetricKeyType !== 'rsa') throw new Error('the OIDC signing key must be RSA')
  if (asymmetricKeyDetails!.modulusLength! < MIN_MODULUS_BITS) {
    throw new Error(`the OIDC signing key must be at least ${MIN_MODULUS_BITS} bits`)
  }
}

/** `privateKey` is a PEM text or a key object. */
export function createOidcSigner({
  privateKey,
  keyId,
}: {
  privateKey: string | Buffer | KeyObject
  keyId: string
}): OidcSigner {
  const key = privateKey instanceof KeyObject ? privateKey : createPrivateKey(privateKey)
  assertSigningKey(key)
  if (!isKeyId(keyId)) throw new Error('the OIDC key id must be 1-128 characters of A-Z, a-z, 0-9, . _ : -')

  const { n, e } = createPublicKey(key).export({ format: 'jwk' }) as { n: string; e: string }
  const header = encoded({ alg: 'RS256', kid: keyId, typ: 'JWT' })
  return {
    keyId,
    jwk: { kty: 'RSA', n, e, kid: keyId, use: 'sig', alg: 'RS256' },
    sign(payload) {
      const signed = `${header}.${encoded(payload)}`
      return `${signed}.${sign('sha256', Buffer.from(signed), key).toString('base64url')}`
    },
  }
}

function encoded(value: object): string {
  return Buffer.from(JSON.stringify(value)).toString('base64url')
}
