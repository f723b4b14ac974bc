import type { OrvaneTavraApi } from '../api/index.ts'
import { isObject } from '../is-object.ts'
import type { ItemPayload } from '../item-types/index.ts'
import type { LiveItemRecord } from '../records/index.ts'
import { withoutConflictMarks } from '../sync-conflicts/conflict-copy.ts'
import type { VaultSession } from '../vault/index.ts'
import { ownVaultId, VaultKind } from '../vault/vault-ids.ts'

export interface NewItems {
  api: Pick<OrvaneTavraApi, 'putItem'>
  session: VaultSession
  items: Iterable<ItemPayload>
  /** The person's own vault, unless another is named. */
  vaultId?: string
  newId?: () => string
  /** Called for every item that the server has stored. */
  onSaved?: (record: LiveItemRecord) => void
}

/**
 * Saves payloads as new items, one after another. It stops at the first failure, and what was saved until then stays.
 *
 * The payloads are saved as they are, but without conflict marks. A mark names an item of the day of the backup. If that
 * item is still in the vault, a merge would put the old password of the copy over the item's present one.
 */
export async function restoreBackupItems({
  api,
  session,
  items,
  // Without an own vault the id is empty. No vault has that id, so `createItem` fails.
  vaultId = ownVaultId(session.vaultIds(), VaultKind.personal) ?? '',
  newId = () => crypto.randomUUID(),
  onSaved,
}: NewItems): Promise<LiveItemRecord[]> {
  const saved: LiveItemRecord[] = []
  for (const payload of items) {
    // A damaged entry is skipped, since no client could read an item made of it.
    if (!isObject(payload)) continue
    const record = await session.createItem(vaultId, newId(), withoutConflictMarks(payload))
    await api.putItem(record)
    saved.push(record)
    onSaved?.(record)
  }
  return saved
}
