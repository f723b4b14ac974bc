/*
 * Stores and lists the shares of single items, one row for each pair of item and recipient. Both
 * `listText` and `put` first go through `assertShareableItem`, so nothing is read or written for
 * an item that the caller doesn't own. `put` then compares the new record with the stored row,
 * checks revision and limits, counts the bytes and saves last.
 */
import type { ItemShare } from '@orvane-tavra/web-core/records'
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { AccessDeniedError } from '../../lib/refusals.ts'
import { assertNextRevision } from '../../lib/revision-rule.ts'
import type { AccountStorage } from '../account-storage.ts'
import { HAS_VAULT } from '../delete-records.ts'
import { assertShareableVault } from './assert-shareable.ts'
import { type ListedRow, ROWS_AT_ONCE, recordListText, rowsInParts } from './record-list.ts'
import { createShareLimits } from './share-limits.ts'

/** Sharing again keeps the row, whose number tells who has shared the longest. */
const SAVE_SHARE = `
  INSERT INTO item_shares
    (item_id, recipient_user_id, owner_user_id, revision, generation, status, record_json, updated_at)
  VALUES (?, ?, ?, ?, ?, ?, ?, ?)
  ON CONFLICT (item_id, recipient_user_id) DO UPDATE SET
    owner_user_id = excluded.owner_user_id, revision = excluded.revision, generation = excluded.generation,
    status = excluded.status, record_json = excluded.record_json, updated_at = excluded.updated_at`

/** Single items that people share, each with its Item Key sealed to the recipient. */
export function createItemShares(db: Database, storage: AccountStorage) {
  const findItem = query<{ user_id: string; vault_id: string }>(
    db,
    `SELECT user_id, vault_id FROM vault_items WHERE id = ? AND ${HAS_VAULT}`,
  )
  // `octet_length` counts bytes, as `Buffer.byteLength` does in `put`, so that the two can be
  // subtracted. A count of characters would differ as soon as a record holds text beyond ASCII.
  const findShare = query<Pick<ItemShare, 'revision' | 'status'> & { bytes: number }>(
    db,
    'SELECT revision, status, octet_length(record_json) AS bytes FROM item_shares WHERE item_id = ? AND recipient_user_id = ?',
  )
  const findRecords = query<ListedRow>(
    db,
    `SELECT recipient_user_id AS id, record_json FROM item_shares
     WHERE item_id = ? AND recipient_user_id > ? ORDER BY recipient_user_id LIMIT ${ROWS_AT_ONCE}`,
  )
  const save = query(db, SAVE_SHARE)
  const assertRoom = createShareLimits(db, 'item')

  function assertShareableItem(ownerUserId: string, itemId: string) {
    const item = findItem.get(itemId)
    // An item that isn't found gives undefined here, and so gets the same refusal as an item of
    // somebody else.
    if (item?.user_id !== ownerUserId) throw new AccessDeniedError()
    assertShareableVault(item.vault_id)
  }

  /** Returns the shares of an item, revoked ones included, as JSON text in pieces. */
  function* listText(ownerUserId: string, itemId: string): Generator<string, void> {
    // In a generator this check runs when the first piece is asked for, not when `listText` is
    // called.
    assertShareableItem(ownerUserId, itemId)
    yield* recordListText(rowsInParts((id) => findRecords.all(itemId, id)))
  }

  /** Stores a share: a new one, one whose key was sealed again, or one that the owner takes back. */
  function put(
    ownerUserId: string,
    itemId: string,
    recipientUserId: string,
    record: ItemShare,
    ifRevision: number | null,
  ) {
    // Opens no transaction of its own, though `assertRoom` needs the one that stores the share.
    // The caller has to hold it around the whole call.
    assertShareableItem(ownerUserId, itemId)
    const { revision, generation, status } = record
    const stored = findShare.get(itemId, recipientUserId)
    // A share without a row counts as revision 0.
    assertNextRevision(stored?.revision ?? 0, ifRevision, revision)
    assertRoom(stored, { id: itemId, ownerUserId, userId: recipientUserId, status })
    // Only a first share asks for the reserve, so sealing again and taking back skip this check.
    if (!stored) storage.assertReserve(ownerUserId)

    const writtenAt = new Date().toISOString()
    const recordJson = JSON.stringify(record)
    // Only the difference is counted: a record of 950 bytes that replaces one of 900 adds 50, and
    // a shorter one gives bytes back.
    storage.count(ownerUserId, Buffer.byteLength(recordJson) - (stored?.bytes ?? 0))
    save.run(itemId, recipientUserId, ownerUserId, revision, generation, status, recordJson, writtenAt)
    return { record }
  }

  return { assertShareableItem, listText, put }
}
