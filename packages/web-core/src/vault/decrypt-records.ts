import { EnvelopePurpose, open, withBytes } from '../crypto.ts'
import type { Bytes } from '../encoding.ts'
import type { ItemPayload } from '../item-types/index.ts'
import { nextTurn } from '../next-turn.ts'
import type { ItemRecord, LiveItemRecord } from '../records/index.ts'
import { itemPayloadContext } from './contexts.ts'
import { decodePayload } from './sealed-items.ts'
import type { VaultSession } from './vault-session.ts'

export interface DecryptedItem {
  record: LiveItemRecord
  payload: ItemPayload
}

/** After this time other work gets the thread. The core module never frees it, and a page must react within 50 ms. */
const TURN_MS = 12

/**
 * Decrypts the live items of the vaults whose keys the session has, in the given order. An item that can't be
 * opened goes to `onUnreadable`. Without `onUnreadable` such an item makes the whole call fail.
 */
export async function decryptItemRecords(
  session: VaultSession,
  records: readonly ItemRecord[],
  { onUnreadable }: { onUnreadable?: (record: LiveItemRecord) => void } = {},
): Promise<DecryptedItem[]> {
  const items: DecryptedItem[] = []
  let turnEndsAt = performance.now() + TURN_MS
  for (const record of records) {
    // A locked session has no vaults, so every item would be skipped without an error.
    session.assertUnlocked()
    if (record.deleted || !session.hasVault(record.vaultId)) continue
    try {
      items.push({ record, payload: await session.decryptItem(record) })
    } catch (error) {
      session.assertUnlocked()
      if (!onUnreadable) throw error
      onUnreadable(record)
    }
    if (performance.now() >= turnEndsAt) {
      await nextTurn()
      turnEndsAt = performance.now() + TURN_MS
    }
  }
  session.assertUnlocked()
  return items
}

/** Returns the payload of an item that somebody shared, or null if it is deleted. The caller zero-fills `itemKey`. */
export async function decryptSharedItem(record: ItemRecord, itemKey: Bytes): Promise<ItemPayload | null> {
  if (record.deleted) return null
  if (!(itemKey instanceof Uint8Array) || itemKey.length !== 32) throw new Error('shared item key must be 32 bytes')
  const plaintext = await open(
    itemKey,
    EnvelopePurpose.itemPayload,
    itemPayloadContext(record),
    record.encryptedPayload,
  )
  return withBytes(plaintext, decodePayload)
}
