import { type DecryptedItem, decryptItemRecords, type SyncState, type VaultSession } from '@orvane-tavra/web-core'

export interface OpenedItems {
  items: DecryptedItem[]
  deletedItemIds: readonly string[]
  /** How many live items this device can't open. */
  unreadableCount: number
}

/**
 * Opens the items of the person's own vaults, in the order of the feed. An item that has not changed since `earlier` is
 * taken from there, with the note that `sealedAgain` may have left on it. Whole records are compared: a server that was
 * restored from a backup may have another record under the same revision.
 */
export async function openItems(
  session: VaultSession,
  { vaults, items }: SyncState,
  earlier: DecryptedItem[],
): Promise<OpenedItems> {
  // The session also holds keys of vaults that other people share.
  const ownVaultIds = new Set(session.vaultIds())
  const records = [...items.values()].filter(({ vaultId }) => !vaults.get(vaultId)?.deleted)
  const live = records.filter(({ deleted }) => !deleted)
  const own = live.filter(({ vaultId }) => ownVaultIds.has(vaultId))

  const unchanged = earlier.filter(({ record }) => isSame(record, items.get(record.id)))
  const opened = new Map(unchanged.map((item) => [item.record.id, item]))
  const unopened = own.filter(({ id }) => !opened.has(id))
  for (const item of await decryptItemRecords(session, unopened, { onUnreadable: () => {} })) {
    opened.set(item.record.id, item)
  }

  const readable = own.flatMap(({ id }) => opened.get(id) ?? [])
  const isAllUnchanged = readable.length === earlier.length && readable.every((item, index) => item === earlier[index])
  return {
    // Whatever is worked out from the list stays valid when the very same array is returned.
    items: isAllUnchanged ? earlier : readable,
    deletedItemIds: records.filter(({ deleted, vaultId }) => deleted && ownVaultIds.has(vaultId)).map(({ id }) => id),
    unreadableCount: live.length - readable.length,
  }
}

/** Whether two values read from JSON are the same. */
function isSame(a: unknown, b: unknown): boolean {
  if (a === b) return true
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b) return false
  const [left, right] = [a, b] as Record<string, unknown>[]
  const keys = Object.keys(a)
  return keys.length === Object.keys(b).length && keys.every((key) => isSame(left![key], right![key]))
}
