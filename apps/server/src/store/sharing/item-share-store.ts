/*
 * Lets the owner of an item list and write its shares, with one row for each item and recipient.
 * Both ways in start with `assertShareableItem`, which checks the owner and then the vault. A
 * write must also follow the stored revision before it replaces the row.
 */
import type { ItemShare } from '@orvane-tavra/web-core/records'
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { assertNextRevision } from '../revision-rule.ts'
import { AccessDeniedError } from '../store-errors.ts'
import { assertShareableVault } from './assert-shareable.ts'

/**
 * Item and recipient are the primary key, so a later write replaces the earlier row, and only the
 * latest revision is kept.
 */
const SAVE_SHARE = `
  INSERT OR REPLACE INTO item_shares
    (item_id, recipient_user_id, owner_user_id, revision, generation, status, record_json, updated_at)
  VALUES (?, ?, ?, ?, ?, ?, ?, ?)`

/** Single items that people share, each with its Item Key sealed to the recipient. */
export function createItemShares(db: Database) {
  const findItem = query<{ user_id: string; vault_id: string }>(
    db,
    'SELECT user_id, vault_id FROM vault_items WHERE id = ?',
  )
  const findRevision = query<{ revision: number }>(
    db,
    'SELECT revision FROM item_shares WHERE item_id = ? AND recipient_user_id = ?',
  )
  const findRecords = query<{ record_json: string }>(
    db,
    'SELECT record_json FROM item_shares WHERE item_id = ? ORDER BY recipient_user_id',
  )
  const save = query(db, SAVE_SHARE)

  function assertShareableItem(ownerUserId: string, itemId: string) {
    const item = findItem.get(itemId)
    // An unknown item gives undefined, which differs from the owner's id, so it is refused just
    // like somebody else's item.
    if (item?.user_id !== ownerUserId) throw new AccessDeniedError()
    assertShareableVault(item.vault_id)
  }

  /** The shares of an item, revoked ones included. */
  function list(ownerUserId: string, itemId: string): ItemShare[] {
    assertShareableItem(ownerUserId, itemId)
    return findRecords.all(itemId).map((row) => JSON.parse(row.record_json))
  }

  /** Stores a share: a new one, one whose key was sealed again, or one that the owner takes back. */
  function put(
    ownerUserId: string,
    itemId: string,
    recipientUserId: string,
    record: ItemShare,
    ifRevision: number | null,
  ) {
    assertShareableItem(ownerUserId, itemId)
    const { revision, generation, status } = record
    // No row counts as revision 0: a first share needs `ifRevision` null and revision 1, the next
    // write 1 and 2.
    assertNextRevision(findRevision.get(itemId, recipientUserId)?.revision ?? 0, ifRevision, revision)

    const writtenAt = new Date().toISOString()
    save.run(itemId, recipientUserId, ownerUserId, revision, generation, status, JSON.stringify(record), writtenAt)
    return { record }
  }

  return { assertShareableItem, list, put }
}
