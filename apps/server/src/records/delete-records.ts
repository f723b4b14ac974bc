/**
 * What is deleted of an account's records.
 *
 * The account's own vaults are deleted with everything in them, also for the people whom they were shared with. Of
 * vaults that other people own, only the deleted account's access ends.
 *
 * An account can have hundreds of megabytes, and deleting them takes seconds in which nobody else is served. So the first
 * transaction deletes the vaults themselves and a part of the rest, which is everything for most people. What is left is
 * deleted in small steps. Until then nobody gets it: items and shares count only while their vault is there, and changes
 * only after `deletedUpTo`.
 */
import type { Database } from '../database/open-database.ts'
import { sharedQuery } from '../database/query.ts'
import { immediate } from '../database/transaction.ts'

/** What one transaction deletes, in bytes. The first one takes no more than some 50 ms, each later one some 10 ms. */
const FIRST_PART = 10_000_000
const LATER_PART = 2_000_000
/** Deleting a short row takes as long as deleting so many bytes of a long one. */
const BYTES_FOR_ROW = 4000

/** They end every access. */
const DELETE_FIRST = [
  'DELETE FROM item_shares WHERE recipient_user_id = ?',
  'DELETE FROM vault_key_envelopes WHERE recipient_user_id = ?',
  'DELETE FROM vault_memberships WHERE member_user_id = ?',
  'DELETE FROM vaults WHERE user_id = ?',
  'DELETE FROM sharing_identities WHERE user_id = ?',
  'DELETE FROM key_bundles WHERE user_id = ?',
  'DELETE FROM account_storage WHERE user_id = ?',
]

const BEGIN = `
  INSERT INTO deleted_vaults SELECT ?1, coalesce(max(seq), 0) FROM sync_changes WHERE user_id = ?1
  ON CONFLICT (account_id) DO UPDATE SET up_to_seq = max(up_to_seq, excluded.up_to_seq)`

/**
 * Whether the vault of an item or a membership is there. Without it, the row is left of a deletion. SQLite takes four times
 * as long for EXISTS, which it turns into a join.
 */
export const HAS_VAULT = '(SELECT 1 FROM vaults WHERE vaults.id = vault_id) IS NOT NULL'

const DELETE_CHANGE = `
  DELETE FROM sync_changes
  WHERE seq = (SELECT seq FROM sync_changes WHERE user_id = ? AND seq <= ? ORDER BY seq LIMIT 1)
  RETURNING octet_length(record_json) AS bytes`

const DELETE_ITEM = `
  DELETE FROM vault_items
  WHERE id = (SELECT id FROM vault_items WHERE user_id = ? AND NOT (${HAS_VAULT}) LIMIT 1)
  RETURNING octet_length(record_json) AS bytes`

const DELETE_ITEM_SHARE = `
  DELETE FROM item_shares
  WHERE rowid = (
    SELECT rowid FROM item_shares
    WHERE owner_user_id = ? AND NOT EXISTS (SELECT 1 FROM vault_items WHERE id = item_id) LIMIT 1)
  RETURNING octet_length(record_json) AS bytes`

const DELETE_MEMBERSHIP = `
  DELETE FROM vault_memberships
  WHERE rowid = (
    SELECT rowid FROM vault_memberships WHERE owner_user_id = ? AND NOT (${HAS_VAULT}) LIMIT 1)
  RETURNING octet_length(record_json) AS bytes, vault_id, member_user_id`

/**
 * Deletes the account's vaults, items, keys and shares, and returns whether there were any. Needs an open transaction.
 * What is too much for it is left to `deleteNextRecords`.
 */
export function deleteRecords(db: Database, accountId: string): boolean {
  let deleted = 0
  for (const sql of DELETE_FIRST) deleted += sharedQuery(db, sql).run(accountId).changes
  sharedQuery(db, BEGIN).run(accountId)
  return deletePart(db, accountId, FIRST_PART) < FIRST_PART || deleted > 0
}

/** Lets `deleteNextRecords` come to the account again, although no record is left. */
export function keepDeleting(db: Database, accountId: string) {
  sharedQuery(db, 'INSERT INTO deleted_vaults VALUES (?, 0) ON CONFLICT DO NOTHING').run(accountId)
}

/**
 * Deletes a further part of what is left of deleted vaults. Returns false when nothing is left. After the records of an
 * account comes what `deleteMore` deletes, for as long as that returns true.
 */
export function deleteNextRecords(db: Database, deleteMore: (accountId: string) => boolean = () => false): boolean {
  const next = sharedQuery<{ account_id: string }>(db, 'SELECT account_id FROM deleted_vaults LIMIT 1').get()
  if (next) {
    immediate(db, () => {
      const { account_id: accountId } = next
      if (deletePart(db, accountId, LATER_PART) > 0 && deleteMore(accountId)) keepDeleting(db, accountId)
    })
  }
  return next !== undefined
}

/** Returns the last change of the account's deleted vaults while some of them is left, else 0. */
export function deletedUpTo(db: Database, accountId: string): number {
  const find = sharedQuery<{ up_to_seq: number }>(db, 'SELECT up_to_seq FROM deleted_vaults WHERE account_id = ?')
  return find.get(accountId)?.up_to_seq ?? 0
}

/** Deletes so much, and returns how much less there was. */
function deletePart(db: Database, accountId: string, size: number): number {
  let left = size
  function deleteAll(deleteNext: () => { bytes: number } | undefined) {
    while (left > 0) {
      const deleted = deleteNext()
      if (!deleted) return
      left -= deleted.bytes + BYTES_FOR_ROW
    }
  }

  const upToSeq = deletedUpTo(db, accountId)
  deleteAll(() => sharedQuery<{ bytes: number }>(db, DELETE_CHANGE).get(accountId, upToSeq))
  deleteAll(() => sharedQuery<{ bytes: number }>(db, DELETE_ITEM).get(accountId))
  // Shares of items go after the items themselves: a share without its item is one that nobody needs.
  deleteAll(() => sharedQuery<{ bytes: number }>(db, DELETE_ITEM_SHARE).get(accountId))
  deleteAll(() => deleteMembership(db, accountId))
  if (left > 0) sharedQuery(db, 'DELETE FROM deleted_vaults WHERE account_id = ?').run(accountId)
  return Math.max(left, 0)
}

/** Also deletes the keys that were sealed to the member. */
function deleteMembership(db: Database, accountId: string) {
  const membership = sharedQuery<{ bytes: number; vault_id: string; member_user_id: string }>(
    db,
    DELETE_MEMBERSHIP,
  ).get(accountId)
  if (membership) {
    const deleteEnvelopes = 'DELETE FROM vault_key_envelopes WHERE vault_id = ? AND recipient_user_id = ?'
    sharedQuery(db, deleteEnvelopes).run(membership.vault_id, membership.member_user_id)
  }
  return membership
}
