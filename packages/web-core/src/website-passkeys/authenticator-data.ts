/**
 * What an authenticator tells a website about itself and a passkey.
 *
 * All devices of a person have the vault's passkeys, so each passkey is marked as backed up. Its sign count stays 0,
 * since the devices can't keep a common count. The website doesn't learn which authenticator it is.
 */
import { type Bytes, concatBytes, encodeU32, utf8 } from '../encoding.ts'
import { type CborValue, cborEncode } from './cbor.ts'
import { ES256 } from './record.ts'

const USER_PRESENT = 0x01
const USER_VERIFIED = 0x04
const BACKUP_ELIGIBLE = 0x08
const BACKED_UP = 0x10
const HAS_CREDENTIAL = 0x40

const NO_MODEL = new Uint8Array(16)

// The members of a public key in COSE (RFC 9053), and their values for a point on P-256.
const COSE_KEY_TYPE = 1
const COSE_POINT = 2
const COSE_ALGORITHM = 3
const COSE_CURVE = -1
const COSE_P256 = 1
const COSE_X = -2
const COSE_Y = -3

interface Authentication {
  rpId: string
  userVerified: boolean
  crypto: Pick<Crypto, 'subtle'>
}

interface NewCredential {
  credentialId: Uint8Array
  /** The point: 0x04, then x and y. */
  publicKey: Uint8Array
}

export async function authenticatorData(
  { rpId, userVerified, crypto }: Authentication,
  created?: NewCredential,
): Promise<Bytes> {
  const rpIdHash = new Uint8Array(await crypto.subtle.digest('SHA-256', utf8(rpId)))
  const flags =
    USER_PRESENT | BACKUP_ELIGIBLE | BACKED_UP | (userVerified ? USER_VERIFIED : 0) | (created ? HAS_CREDENTIAL : 0)
  const signCount = encodeU32(0)
  return concatBytes(rpIdHash, Uint8Array.of(flags), signCount, ...(created ? attestedCredential(created) : []))
}

/** Without any statement about who made the authenticator. */
export function attestationObject(authData: Bytes): Bytes {
  return cborEncode(
    new Map<string, CborValue>([
      ['fmt', 'none'],
      ['attStmt', new Map()],
      ['authData', authData],
    ]),
  )
}

function attestedCredential({ credentialId, publicKey }: NewCredential): Uint8Array[] {
  const idLength = Uint8Array.of(credentialId.length >> 8, credentialId.length)
  return [NO_MODEL, idLength, credentialId, coseKey(publicKey)]
}

function coseKey(point: Uint8Array): Bytes {
  return cborEncode(
    // In the order that CTAP2 wants.
    new Map<number, CborValue>([
      [COSE_KEY_TYPE, COSE_POINT],
      [COSE_ALGORITHM, ES256],
      [COSE_CURVE, COSE_P256],
      [COSE_X, point.subarray(1, 33)],
      [COSE_Y, point.subarray(33)],
    ]),
  )
}
