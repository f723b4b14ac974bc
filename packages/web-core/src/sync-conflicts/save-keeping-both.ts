/**
 * Saving and deleting without losing what another device wrote.
 *
 * The server accepts a write only when it names the revision that it replaces. An edit that comes too late becomes an
 * item of its own, a conflict copy, and a deletion that comes too late deletes nothing.
 *
 * When the answer to a write is lost, the caller is told of a failure although the server may have stored the write. If
 * the caller just tries again, the second write meets the revision that the first one made, and the same text is kept
 * twice. So the web vault first finds out whether the write was stored, and then passes that record as `existing`.
 */
import type { OrvaneTavraApi } from '../api/index.ts'
import type { ItemPayload } from '../item-types/index.ts'
import type { ItemRecord, LiveItemRecord } from '../records/index.ts'
import type { VaultSession } from '../vault/index.ts'
import { conflictCopyPayload } from './conflict-copy.ts'
import { isRevisionConflict } from './revision-conflict.ts'

export interface ItemSave {
  api: Pick<OrvaneTavraApi, 'putItem'>
  session: Pick<VaultSession, 'createItem' | 'updateItem'>
  /** Where a new item goes. An edited one stays in its vault, and so does its conflict copy. */
  vaultId: string
  /** The record that the person edited; null for a new item. */
  existing: LiveItemRecord | null
  payload: ItemPayload
  /** What the person began with, so that a merge of a conflict copy knows what they have changed. */
  previous?: ItemPayload | null
  /**
   * Returns the newest record if another device has only sealed the item again or confirmed its secret, so that nothing
   * conflicts with the edit, and what the edit is saved as then.
   */
  findResealed?: () => Promise<{ record: LiveItemRecord; payload: ItemPayload } | null>
  newId?: () => string
  now?: () => Date
}

export type SaveResult =
  | { record: LiveItemRecord; conflict: false }
  /** `record` is the conflict copy of the item `originalId`, which stays as the other device left it. */
  | { record: LiveItemRecord; conflict: true; originalId: string }

export interface ItemDeletion {
  api: Pick<OrvaneTavraApi, 'putItem'>
  session: Pick<VaultSession, 'deleteItem'>
  existing: ItemRecord
}

export type DeleteResult = { deleted: true; conflict: false } | { deleted: false; conflict: true }

/** Saves an item. When another device has changed the item since, the edit goes into a conflict copy. */
export async function saveItemKeepingBoth({
  api,
  session,
  vaultId,
  existing,
  payload,
  previous,
  findResealed = async () => null,
  newId = () => crypto.randomUUID(),
  now = () => new Date(),
}: ItemSave): Promise<SaveResult> {
  async function saveAsNew(vaultOfItem: string, newPayload: ItemPayload) {
    const record = await session.createItem(vaultOfItem, newId(), newPayload)
    await api.putItem(record)
    return record
  }

  if (!existing) return { record: await saveAsNew(vaultId, payload), conflict: false }

  /** Returns null when another device's write came first. */
  async function replace(replaced: LiveItemRecord, edit: ItemPayload): Promise<LiveItemRecord | null> {
    const record = await session.updateItem(replaced, edit)
    return (await isOvertaken(api.putItem(record, replaced.revision))) ? null : record
  }

  let record = await replace(existing, payload)
  const resealed = record ? null : await findResealed()
  if (resealed) record = await replace(resealed.record, resealed.payload)
  if (record) return { record, conflict: false }
  const copy = await saveAsNew(existing.vaultId, conflictCopyPayload(payload, existing.id, now(), previous))
  return { record: copy, conflict: true, originalId: existing.id }
}

/** Deletes an item, unless another device has changed it since. */
export async function deleteItemUnlessChanged({ api, session, existing }: ItemDeletion): Promise<DeleteResult> {
  if (await isOvertaken(api.putItem(session.deleteItem(existing), existing.revision))) {
    return { deleted: false, conflict: true }
  }
  return { deleted: true, conflict: false }
}

/** Whether another device's write came first. Every other failure is thrown on. */
async function isOvertaken(write: Promise<unknown>): Promise<boolean> {
  try {
    await write
    return false
  } catch (error) {
    if (isRevisionConflict(error)) return true
    throw error
  }
}
