/**
 * Recipient pins: which sharing key a person has confirmed for each recipient.
 *
 * When the server's key directory later names another key for a recipient, the client reports the key as changed, and
 * the person must confirm it before anything is sealed to it. The pins lie in an item of the owner's system vault.
 * Devices that save pins at the same time can leave several such items: the client merges them whenever it reads them,
 * and the next save puts everything into the newest item. A user id may equal a name that all objects inherit, such as
 * "constructor", so only an object's own keys count.
 */
import type { OrvaneTavraApi } from '../api/index.ts'
import type { LiveItemRecord, SharingIdentity } from '../records/index.ts'
import type { DecryptedItem, VaultSession } from '../vault/index.ts'
import { isVaultOfKind, ownVaultId, VaultKind } from '../vault/vault-ids.ts'
import { isSharingKeyId, isUserId } from './ids.ts'

export const RECIPIENT_PINS_TYPE = '__recipient_pins'
export const RECIPIENT_PINS_VERSION = 1

export interface RecipientPin {
  keyId: string
  /** When this key was first confirmed, and when it was confirmed last. */
  firstSeen: string
  verifiedAt: string
  /** Set when merged items disagree about the key. Never stored. */
  conflict?: boolean
}

export interface RecipientPins {
  type: typeof RECIPIENT_PINS_TYPE
  version: typeof RECIPIENT_PINS_VERSION
  pins: Record<string, RecipientPin>
}

export interface FoundRecipientPins {
  /** The newest of the items; null when there is none yet. */
  record: LiveItemRecord | null
  extraRecords: LiveItemRecord[]
  payload: RecipientPins
}

export type RecipientPinStatus = { status: 'new'; pin: null } | { status: 'match' | 'changed'; pin: RecipientPin }

type Identity = Pick<SharingIdentity, 'userId' | 'keyId'>

export function emptyRecipientPins(): RecipientPins {
  return pinSet([])
}

export function assertRecipientPins(payload: unknown): RecipientPins {
  const { type, version, pins } = Object(payload)
  if (type !== RECIPIENT_PINS_TYPE || version !== RECIPIENT_PINS_VERSION) {
    throw new Error('unsupported recipient pin record')
  }
  const isObject = typeof pins === 'object' && pins !== null && !Array.isArray(pins)
  if (!isObject || !Object.entries(pins).every(([userId, pin]) => isUserId(userId) && isPin(pin))) {
    throw new Error('malformed recipient pins')
  }
  return payload as RecipientPins
}

/** Finds and merges the pins among decrypted items. Throws when a single item with pins is malformed. */
export function findRecipientPins(items: readonly DecryptedItem[] = []): FoundRecipientPins {
  const copies = items.filter(
    ({ record, payload }) =>
      isVaultOfKind(record.vaultId, VaultKind.system) && !record.deleted && payload.type === RECIPIENT_PINS_TYPE,
  )
  const merged = new Map<string, RecipientPin>()
  for (const { payload } of copies) {
    for (const [userId, pin] of Object.entries(assertRecipientPins(payload).pins)) {
      const earlier = merged.get(userId)
      if (!earlier) merged.set(userId, { ...pin })
      else if (earlier.keyId !== pin.keyId) earlier.conflict = true
    }
  }

  const records = copies.map(({ record }) => record)
  // The sort is stable: of equal revisions the first stays first.
  const [newest = null] = records.toSorted((a, b) => b.revision - a.revision)
  return { record: newest, extraRecords: records.filter((record) => record !== newest), payload: pinSet(merged) }
}

export function recipientPinStatus(
  pins: RecipientPins | null | undefined,
  { userId, keyId }: Identity,
): RecipientPinStatus {
  const pin = pinOf(pins, userId)
  if (!pin) return { status: 'new', pin: null }
  return { status: pin.conflict || pin.keyId !== keyId ? 'changed' : 'match', pin }
}

/** Returns the pins with the key of this identity as confirmed. The caller has asked the person to confirm it. */
export function withRecipientPin(
  pins: RecipientPins | null | undefined,
  identity: Identity,
  now = new Date().toISOString(),
): RecipientPins {
  const { userId, keyId } = identity
  if (!isUserId(userId) || !isSharingKeyId(keyId)) throw new Error('recipient identity is malformed')
  const { status, pin } = recipientPinStatus(pins, identity)
  const firstSeen = status === 'match' ? pin.firstSeen : now
  return pinSet([...Object.entries(pins?.pins ?? {}), [userId, { keyId, firstSeen, verifiedAt: now }]])
}

/** Stores the pins in their newest item, then deletes the other items. Returns the item that was written. */
export async function saveRecipientPins({
  api,
  session,
  record,
  extraRecords = [],
  payload,
}: {
  api: Pick<OrvaneTavraApi, 'putItem'>
  session: Pick<VaultSession, 'createItem' | 'updateItem' | 'deleteItem' | 'vaultIds'>
  record: LiveItemRecord | null
  extraRecords?: readonly LiveItemRecord[]
  payload: RecipientPins
}): Promise<LiveItemRecord> {
  const { pins, ...rest } = assertRecipientPins(payload)
  const stored = Object.entries(pins).map(([userId, { keyId, firstSeen, verifiedAt }]) => {
    return [userId, { keyId, firstSeen, verifiedAt }] as const
  })
  const storedPayload = { ...rest, pins: Object.fromEntries(stored) }

  if (!record) {
    const vaultId = ownVaultId(session.vaultIds(), VaultKind.system)
    if (!vaultId) throw new Error('the system vault is unavailable')
    const created = await session.createItem(vaultId, crypto.randomUUID(), storedPayload)
    await api.putItem(created)
    return created
  }

  const updated = await session.updateItem(record, storedPayload)
  await api.putItem(updated, record.revision)
  for (const extra of extraRecords) await api.putItem(session.deleteItem(extra), extra.revision)
  return updated
}

function pinSet(pins: Iterable<readonly [userId: string, pin: RecipientPin]>): RecipientPins {
  return { type: RECIPIENT_PINS_TYPE, version: RECIPIENT_PINS_VERSION, pins: Object.fromEntries(pins) }
}

function pinOf(pins: RecipientPins | null | undefined, userId: string): RecipientPin | undefined {
  return pins && Object.hasOwn(pins.pins, userId) ? pins.pins[userId] : undefined
}

function isPin(pin: unknown): boolean {
  const { keyId, firstSeen, verifiedAt } = Object(pin)
  return isSharingKeyId(keyId) && typeof firstSeen === 'string' && typeof verifiedAt === 'string'
}
