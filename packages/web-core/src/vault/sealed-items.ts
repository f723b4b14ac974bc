/**
 * Items: a payload sealed under the item's own key, and that key under the vault's.
 *
 * Both envelopes are bound to the item's revision, so every revision is sealed anew. Each function answers a new
 * record and leaves the given one as it was.
 */
import { withBytes } from '../crypto.ts'
import { type Bytes, utf8, utf8Decoder } from '../encoding.ts'
import { isObject } from '../is-object.ts'
import type { ItemPayload } from '../item-types/index.ts'
import type { KeyAdapter } from '../key-adapter.ts'
import type { ItemRecord, ItemTombstone, LiveItemRecord } from '../records/index.ts'
import { type ItemPlace, itemKeyContext, itemPayloadContext } from './contexts.ts'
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

/** The next revision of an item, under the Item Key that it has. */
export async function updateItem(keys: Keyring, record: LiveItemRecord, payload: object): Promise<LiveItemRecord> {
  const vaultKey = keys.sealingKey(record.vaultId)
  const next = nextRevision(record)
  const envelopes = await withItemKey(keys, record, (itemKey, isUnderOldKey) =>
    withBytes(encodePayload(payload), (plaintext) =>
      // Whoever left the vault with its old key can open an Item Key under it, so what comes now needs another.
      isUnderOldKey
        ? sealUnderNewKey(keys.adapter, vaultKey, next, plaintext)
        : sealItem(keys.adapter, vaultKey, itemKey, next, plaintext),
    ),
  )
  return { ...next, ...envelopes }
}

/** The next revision of an item with the same payload, under a new Item Key and the given Vault Key. */
export async function rekeyItem<Key>(
  keys: Keyring<Key>,
  vaultKey: Key,
  record: LiveItemRecord,
): Promise<LiveItemRecord> {
  const next = nextRevision(record)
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

export function nextRevision(record: LiveItemRecord): LiveItemRecord {
  return { ...record, revision: record.revision + 1, deleted: false }
}

/**
 * Opens the Item Key of a record, for the caller to release. The vault's newest key is tried first; the older ones
 * are for what another device sealed before it learned of a rotation.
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

async function sealUnderNewKey<Key>(adapter: KeyAdapter<Key>, vaultKey: Key, place: ItemPlace, plaintext: Bytes) {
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

function encodePayload(payload: object): Bytes {
  return utf8(JSON.stringify(payload))
}

export function decodePayload(plaintext: Bytes): ItemPayload {
  let payload: unknown
  try {
    payload = JSON.parse(utf8Decoder.decode(plaintext))
  } catch {
    // The parser's own message quotes what was decrypted.
  }
  if (!isObject(payload)) throw new Error('malformed item payload')
  return payload
}
