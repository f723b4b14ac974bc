/**
 * A machine's public key, as its owner confirmed it for one environment.
 *
 * The owner compared the key id with the fingerprint that the machine shows, and the owner's signature binds the key id
 * to the other fields. A reader can't compute the key id again: the record holds only one of the two keys behind it.
 */
import { withBytes } from '../crypto.ts'
import { type Bytes, base64ToBytes, bytesToBase64, utf8 } from '../encoding.ts'
import { isObject } from '../is-object.ts'
import type { MachinePublicKeyRecord, SharingIdentity } from '../records/index.ts'
import { isSharingKeyId } from '../sharing/ids.ts'
import { assertPrivateIdentity, assertPublicIdentity, type PrivateSharingIdentity } from '../sharing/index.ts'

const KEY_ALGORITHM = { name: 'ECDSA', namedCurve: 'P-256' }
const SIGNATURE_ALGORITHM = { name: 'ECDSA', hash: 'SHA-256' }

/** In the order in which they are signed. */
const SIGNED_FIELDS = ['kind', 'version', 'ownerUserId', 'environment', 'keyId', 'hpkePublicKey', 'signerKeyId']
const FIELD_COUNT = SIGNED_FIELDS.length + 1

/** Signs a machine's public key. The server keeps the record and compares every grant of an item with it. */
export async function machinePublicKeyRecord({
  ownerPrivateIdentity,
  machinePublicIdentity,
  environment,
}: {
  ownerPrivateIdentity: PrivateSharingIdentity
  machinePublicIdentity: SharingIdentity
  environment: string
}): Promise<MachinePublicKeyRecord> {
  assertPrivateIdentity(ownerPrivateIdentity)
  await assertPublicIdentity(machinePublicIdentity)
  if (!isEnvironment(environment)) throw new Error('invalid machine environment')
  const signed = {
    kind: 'machinePublicKey',
    version: 1,
    ownerUserId: ownerPrivateIdentity.userId,
    environment,
    keyId: machinePublicIdentity.keyId,
    hpkePublicKey: machinePublicIdentity.hpkePublicKey,
    signerKeyId: ownerPrivateIdentity.keyId,
  } as const
  const key = await withBytes(strictBase64ToBytes(ownerPrivateIdentity.signingPrivateKey), (bytes) =>
    crypto.subtle.importKey('pkcs8', bytes, KEY_ALGORITHM, false, ['sign']),
  )
  const signature = await crypto.subtle.sign(SIGNATURE_ALGORITHM, key, signedBytes(signed))
  return { ...signed, signature: bytesToBase64(new Uint8Array(signature)) }
}

/** Fails unless the owner has signed this record. It never says which check failed. */
export async function verifyMachinePublicKeyRecord(record: unknown, owner: SharingIdentity): Promise<true> {
  const isSigned = await isSignedBy(owner, record).catch(() => false)
  if (!isSigned) throw new Error('invalid machine public key record')
  return true
}

async function isSignedBy(owner: SharingIdentity, record: unknown): Promise<boolean> {
  await assertPublicIdentity(owner)
  if (!isRecordOf(owner, record)) return false
  strictBase64ToBytes(record.hpkePublicKey)
  const signature = strictBase64ToBytes(record.signature)
  const signingKey = strictBase64ToBytes(owner.signingPublicKey)
  const key = await crypto.subtle.importKey('raw', signingKey, KEY_ALGORITHM, false, ['verify'])
  return crypto.subtle.verify(SIGNATURE_ALGORITHM, key, signature, signedBytes(record))
}

function isRecordOf(owner: SharingIdentity, record: unknown): record is MachinePublicKeyRecord {
  return (
    isObject(record) &&
    Object.keys(record).length === FIELD_COUNT &&
    record.kind === 'machinePublicKey' &&
    record.version === 1 &&
    record.ownerUserId === owner.userId &&
    isEnvironment(record.environment) &&
    isSharingKeyId(record.keyId) &&
    typeof record.hpkePublicKey === 'string' &&
    record.signerKeyId === owner.keyId &&
    typeof record.signature === 'string'
  )
}

function isEnvironment(value: unknown): value is string {
  return typeof value === 'string' && /^[a-z0-9-]{1,32}$/.test(value)
}

function signedBytes(record: Omit<MachinePublicKeyRecord, 'signature'>): Bytes {
  return utf8(JSON.stringify(record, SIGNED_FIELDS))
}

/** The platform's own decoder would also take spaces and missing padding. */
function strictBase64ToBytes(text: unknown): Bytes {
  const isBase64 = typeof text === 'string' && /^([A-Za-z\d+/]{4})*([A-Za-z\d+/]{2}(==|[A-Za-z\d+/]=))?$/.test(text)
  if (!isBase64) throw new Error('invalid machine signature')
  return base64ToBytes(text)
}
