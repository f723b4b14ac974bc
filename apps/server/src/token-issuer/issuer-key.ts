/** The key that signs anonymous tokens: blind RSA with 2048 bits, as RFC 9578 fixes it for token type 2. */
import { constants, createHash, createPublicKey, type KeyObject, privateDecrypt } from 'node:crypto'

/**
 * The first bytes of every token key, before the RSA key itself. They say that the key makes RSASSA-PSS signatures with
 * SHA-384 and a salt of 48 bytes (RFC 9578, section 8.2.2). They fit only keys that `isIssuerKey` accepts.
 */
const TOKEN_KEY_HEADER = Buffer.from(
  '30820152303d06092a864886f70d01010a3030' +
    'a00d300b0609608648016503040202' +
    'a11a301806092a864886f70d010108300b0609608648016503040202' +
    'a2030201300382010f00',
  'hex',
)

export function isIssuerKey({ type, asymmetricKeyType, asymmetricKeyDetails }: KeyObject): boolean {
  const { modulusLength, publicExponent } = asymmetricKeyDetails ?? {}
  return type === 'private' && asymmetricKeyType === 'rsa' && modulusLength === 2048 && publicExponent === 65_537n
}

export function prepareIssuerKey(privateKey: KeyObject) {
  if (!isIssuerKey(privateKey)) throw new Error('the token issuer needs a 2048-bit RSA key')
  const publicKey = createPublicKey(privateKey).export({ type: 'pkcs1', format: 'der' })
  const tokenKey = Buffer.concat([TOKEN_KEY_HEADER, publicKey])
  const keyId = createHash('sha256').update(tokenKey).digest()

  /** Signs a message that the client has blinded (RFC 9474). Node calls the bare private operation a decryption. */
  function signBlinded(message: Buffer): Buffer {
    return privateDecrypt({ key: privateKey, padding: constants.RSA_NO_PADDING }, message)
  }

  return { tokenKey, keyId, signBlinded }
}
