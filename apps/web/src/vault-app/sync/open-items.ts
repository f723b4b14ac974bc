import { type DecryptedItem, decryptItemRecords, type SyncState, type VaultSession } from '@orvane-tavra/web-core'
import { ownedTombstoneIds } from '@orvane-tavra/web-core/agent-console'

export interface OpenedItems {
  items: DecryptedItem[]
  deletedItemIds: readonly string[]
  /** How many live items this device can't open. */
  unreadableCount: number
}

/** The vaults as they were when each session last opened items. */
const lastVaults = new WeakMap<VaultSession, SyncState['vaults']>()

/**
 * Opens the items of the person's own vaults, in the order of the feed. An item that has not changed since `earlier` is
 * taken from there. Whole records are compared: a server that was restored from a backup may have another record under
 * the same revision.
 *
 * When a vault has got a new key, all of its items are opened again. Only then does the session know which of them are
 * still under an old key, such as one that this device had saved before it heard of the new key.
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
  const ownRecords = records.filter(({ vaultId }) => ownVaultIds.has(vaultId))
  const own = ownRecords.filter(({ deleted }) => !deleted)

  const knownVaults = lastVaults.get(session) ?? vaults
  const withNewKey = new Set([...vaults.keys()].filter((id) => !isSame(knownVaults.get(id), vaults.get(id))))
  const isUnchanged = ({ record }: DecryptedItem) =>
    !withNewKey.has(record.vaultId) && isSame(record, items.get(record.id))
  const unchanged = earlier.filter(isUnchanged)
  const opened = new Map(unchanged.map((item) => [item.record.id, item]))
  const unopened = own.filter(({ id }) => !opened.has(id))
  for (const item of await decryptItemRecords(session, unopened, { onUnreadable: () => {} })) {
    opened.set(item.record.id, item)
  }
  lastVaults.set(session, vaults)

  const readable = own.flatMap(({ id }) => opened.get(id) ?? [])
  const isAllUnchanged = readable.length === earlier.length && readable.every((item, index) => item === earlier[index])
  return {
    // Whatever is worked out from the list stays valid when the very same array is returned.
    items: isAllUnchanged ? earlier : readable,
    deletedItemIds: ownedTombstoneIds(session, ownRecords),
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
