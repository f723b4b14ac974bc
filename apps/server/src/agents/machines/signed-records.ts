/**
 * The records that an owner signs for a machine: its public key, and the keys of items that are sealed to it.
 *
 * The server checks whose they are and for what. The signatures are for the clients to check: the server only keeps the
 * records and hands them out.
 */
import type { ItemKeyEnvelope, MachinePublicKeyRecord } from '@orvane-tavra/web-core/records'
import { assertKeyId, type PlainObject, ValidationError } from '../../validate/checks.ts'
import { assertSmallObject } from './machine-requests.ts'

const MAX_PUBLIC_KEY_TEXT = 4096
const MAX_ENVELOPE_TEXT = 20_000
const MAX_ENVELOPE_BYTES = 32_768
const BASE64 = /^[A-Za-z0-9+/]+={0,2}$/

type Binding<SignedRecord> = Partial<SignedRecord>

/** Accepts the public key of a machine in this environment of the owner's. */
export function assertPublicKeyRecord(
  record: unknown,
  ownerUserId: string,
  environment: string,
): asserts record is MachinePublicKeyRecord {
  assertBoundRecord<MachinePublicKeyRecord>(record, 'publicKeyRecord', {
    binding: { kind: 'machinePublicKey', version: 1, ownerUserId, environment },
    keyIds: ['keyId', 'signerKeyId'],
    texts: ['hpkePublicKey', 'signature'],
    maxText: MAX_PUBLIC_KEY_TEXT,
  })
}

/** Accepts the key of exactly this item, sealed to exactly this machine. */
export function assertMachineEnvelope(
  record: unknown,
  grant: Pick<ItemKeyEnvelope, 'ownerUserId' | 'recipientUserId' | 'itemId' | 'vaultId' | 'generation'>,
  machineKey: MachinePublicKeyRecord,
): asserts record is ItemKeyEnvelope {
  assertBoundRecord<ItemKeyEnvelope>(record, 'envelopeRecord', {
    binding: { kind: 'itemKeyEnvelope', version: 1, ...grant },
    keyIds: ['recipientKeyId', 'signerKeyId'],
    texts: ['encapsulatedSecret', 'ciphertext', 'signature'],
    maxText: MAX_ENVELOPE_TEXT,
    maxBytes: MAX_ENVELOPE_BYTES,
  })
  if (record.recipientKeyId !== machineKey.keyId || record.signerKeyId !== machineKey.signerKeyId) {
    throw new ValidationError('envelope key binding is invalid')
  }
}

interface RecordForm<SignedRecord> {
  /** The members that must have exactly these values. */
  binding: Binding<SignedRecord>
  keyIds: readonly (keyof SignedRecord & string)[]
  /** The members in base64. */
  texts: readonly (keyof SignedRecord & string)[]
  maxText: number
  maxBytes?: number
}

function assertBoundRecord<SignedRecord>(
  record: unknown,
  name: string,
  { binding, keyIds, texts, maxText, maxBytes }: RecordForm<SignedRecord>,
): asserts record is PlainObject & SignedRecord {
  assertSmallObject(record, name, [...Object.keys(binding), ...keyIds, ...texts], maxBytes)
  const isBound = Object.entries(binding).every(([member, value]) => record[member] === value)
  if (!isBound) throw new ValidationError(`${name} binding is invalid`)
  for (const member of keyIds) assertKeyId(record[member], member)
  for (const member of texts) assertBase64(record[member], member, maxText)
}

function assertBase64(value: unknown, name: string, maxLength: number) {
  const isBase64 = typeof value === 'string' && value.length <= maxLength && BASE64.test(value)
  if (!isBase64) throw new ValidationError(`${name} is invalid`)
}
