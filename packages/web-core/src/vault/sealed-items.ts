/**
 * Items: a payload sealed under the item's own key, and that key under the vault's.
 *
 * Both envelopes are bound to the item's revision, so every revision is sealed anew. Each function returns a new
 * record and leaves the given one unchanged.
 */
import { withBytes } from '../crypto.ts'
import { type Bytes, utf8, utf8Decoder } from '../encoding.ts'
import { isObject } from '../is-object.ts'
import type { ItemPayload } from '../item-types/index.ts'
import type { ItemRecord, ItemTombstone, LiveItemRecord } from '../records/index.ts'
import { type ItemPlace, itemKeyContext, itemPayloadContext } from './contexts.ts'
import type { KeyAdapter } from './key-adapter.ts'
import { type Keyring, withKey } from './keyring.ts'
import { isAuthenticationFailure } from './vault-errors.ts'

export async function createItem(
  keys: Keyring,
  userId: string,
  place: ItemPlace,
  payload: object,
): Promise<LiveItemRecord> {
  const vaultKey = keys.sealingKey(place.vaultId)
  const envelopes = await withBytes(encodePayload(payload), (plaintext) =>
    sealUnderNewKey(keys.adapter, vaultKey, place, plaintext),
  )
  const { id, vaultId, revision } = place
  return { kind: 'item', id, vaultId, userId, revision, ...envelopes, deleted: false }
}

export function openItem(keys: Keyring, record: LiveItemRecord) {
  return withItemKey(keys, record, async (itemKey, isUnderOldKey) => ({
    payload: await withBytes(await decrypt(keys, itemKey, record), decodePayload),
    isUnderOldKey,
  }))
}

/**
 * Returns an item's next revision with a new payload. Only an item under an old Vault Key gets a new Item Key, and one
 * whose sealed Item Key is among `replacedItemKeys`.
 */
export async function updateItem(
  keys: Keyring,
  record: LiveItemRecord,
  payload: object,
  replacedItemKeys: ReadonlySet<string>,
): Promise<LiveItemRecord> {
  const vaultKey = keys.sealingKey(record.vaultId)
  const next = atNextRevision(record)
  const envelopes = await withItemKey(keys, record, (itemKey, isUnderOldKey) =>
    withBytes(encodePayload(payload), (plaintext) =>
      // Somebody who lost access may have the old Vault Key or this Item Key. The new payload needs a key of its own.
      isUnderOldKey || replacedItemKeys.has(record.encryptedItemKey.ciphertext)
        ? sealUnderNewKey(keys.adapter, vaultKey, next, plaintext)
        : sealItem(keys.adapter, vaultKey, itemKey, next, plaintext),
    ),
  )
  return { ...next, ...envelopes }
}

/** Returns an item's next revision with the same payload, under a new Item Key and the given Vault Key. */
export async function rekeyItem<Key>(
  keys: Keyring<Key>,
  vaultKey: Key,
  record: LiveItemRecord,
): Promise<LiveItemRecord> {
  const next = atNextRevision(record)
  const envelopes = await withItemKey(keys, record, async (itemKey) =>
    withBytes(await decrypt(keys, itemKey, record), (plaintext) =>
      sealUnderNewKey(keys.adapter, vaultKey, next, plaintext),
    ),
  )
  return { ...next, ...envelopes }
}

/** What stays of a deleted item. */
export function tombstoneOf({ id, vaultId, userId, revision }: ItemRecord): ItemTombstone {
  return { kind: 'item', id, vaultId, userId, revision: revision + 1, deleted: true }
}

/** Returns the record with the revision that a write replaces it with. Its envelopes are still those of the old one. */
export function atNextRevision(record: LiveItemRecord): LiveItemRecord {
  return { ...record, revision: record.revision + 1, deleted: false }
}

/**
 * Opens the Item Key of a record, for the caller to release. The vault's newest key is tried first. The older keys
 * open items that another device sealed before it learned of a rotation.
 */
export async function openItemKey<Key>(keys: Keyring<Key>, record: LiveItemRecord) {
  const vaultKeys = keys.vaultKeys(record.vaultId)
  const context = itemKeyContext(record)
  let refusal: unknown
  for (const vaultKey of vaultKeys) {
    try {
      const itemKey = await keys.adapter.unwrap('unwrapItemKey', vaultKey, record.encryptedItemKey, context)
      return { itemKey, isUnderOldKey: vaultKey !== vaultKeys[0] }
    } catch (error) {
      refusal = error
      if (!isAuthenticationFailure(error)) break
    }
  }
  throw refusal
}

async function withItemKey<Key, T>(
  keys: Keyring<Key>,
  record: LiveItemRecord,
  use: (itemKey: Key, isUnderOldKey: boolean) => Promise<T>,
): Promise<T> {
  const { itemKey, isUnderOldKey } = await openItemKey(keys, record)
  try {
    return await use(itemKey, isUnderOldKey)
  } finally {
    keys.adapter.free(itemKey)
  }
}

function decrypt<Key>({ adapter }: Keyring<Key>, itemKey: Key, record: LiveItemRecord): Promise<Bytes> {
  return adapter.decrypt(itemKey, record.encryptedPayload, itemPayloadContext(record))
}

export async function sealUnderNewKey<Key>(
  adapter: KeyAdapter<Key>,
  vaultKey: Key,
  place: ItemPlace,
  plaintext: Bytes,
) {
  return withKey(adapter, await adapter.randomKey('ItemKey'), (itemKey) =>
    sealItem(adapter, vaultKey, itemKey, place, plaintext),
  )
}

async function sealItem<Key>(
  adapter: KeyAdapter<Key>,
  vaultKey: Key,
  itemKey: Key,
  place: ItemPlace,
  plaintext: Bytes,
) {
  return {
    encryptedItemKey: await adapter.wrap('wrapItemKey', vaultKey, itemKey, itemKeyContext(place)),
    encryptedPayload: await adapter.encrypt(itemKey, plaintext, itemPayloadContext(place)),
  }
}

export function encodePayload(payload: object): Bytes {
  return utf8(JSON.stringify(payload))
}

export function decodePayload(plaintext: Bytes): ItemPayload {
  let payload: unknown
  try {
    payload = JSON.parse(utf8Decoder.decode(plaintext))
  } catch {
    // The parser's own message would quote the decrypted text.
  }
  if (!isObject(payload)) throw new Error('malformed item payload')
  return payload
}
