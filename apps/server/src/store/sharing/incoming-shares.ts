/** What other people have shared with an account, as the account itself may read it. */
import type { IncomingVaultShare, ItemRecord, ItemShare, VaultRecord } from '@orvane-tavra/web-core/records'
import type { Database } from '../../database/open.ts'
import { query } from '../../database/query.ts'
import { AccessDeniedError } from '../errors.ts'

/**
 * The stored JSON text of one record, which `parseRecord` turns back into an object.
 */
interface RecordRow {
  record_json: string
}

/** An active membership, with the envelope of its generation where there is one. */
const ACTIVE_VAULT_SHARES = `
  SELECT membership.record_json AS membership, envelope.record_json AS envelope
  FROM vault_memberships AS membership
  LEFT JOIN vault_key_envelopes AS envelope
    ON envelope.vault_id = membership.vault_id
    AND envelope.recipient_user_id = membership.member_user_id
    AND envelope.generation = membership.generation
  WHERE membership.status = 'active' AND membership.member_user_id = ?`

/**
 * Ownership isn't looked at here: the only right to read is an active membership or an active item
 * share that names the recipient.
 */
export function createIncomingShares(db: Database) {
  // The added condition drops the rows that the LEFT JOIN fills with null, so `listVaults` can
  // parse every envelope.
  const findVaultShares = query<{ membership: string; envelope: string }>(
    db,
    `${ACTIVE_VAULT_SHARES} AND envelope.record_json IS NOT NULL ORDER BY membership.vault_id`,
  )
  // The null is kept here, so that `getVault` can tell a missing envelope from a missing
  // membership.
  const findVaultShare = query<{ membership: string; envelope: string | null }>(
    db,
    `${ACTIVE_VAULT_SHARES} AND membership.vault_id = ?`,
  )
  const findVault = query<RecordRow>(db, 'SELECT record_json FROM vaults WHERE id = ?')
  const findItems = query<RecordRow>(db, 'SELECT record_json FROM vault_items WHERE vault_id = ? ORDER BY id')
  const findItemShares = query<RecordRow>(
    db,
    "SELECT record_json FROM item_shares WHERE recipient_user_id = ? AND status = 'active' ORDER BY item_id",
  )
  const findItemShare = query<RecordRow>(
    db,
    "SELECT record_json FROM item_shares WHERE recipient_user_id = ? AND item_id = ? AND status = 'active'",
  )
  // Neither this statement nor `findVault` or `findItems` knows the recipient, so run them only
  // after a share has been found.
  const findItem = query<RecordRow>(db, 'SELECT record_json FROM vault_items WHERE id = ?')

  /** A share whose envelope is missing can't be opened, and is left out. */
  function listVaults(recipientUserId: string): IncomingVaultShare[] {
    return findVaultShares.all(recipientUserId).map(({ membership, envelope }) => ({
      membership: JSON.parse(membership),
      envelope: JSON.parse(envelope),
    }))
  }

  // The envelope must be of the membership's own generation. With a membership at generation 2 and
  // only an envelope of generation 1, the join gives null: this throws 'share envelope
  // unavailable', and `listVaults` leaves the vault out.
  function getVault(recipientUserId: string, vaultId: string): IncomingVaultShare {
    const share = findVaultShare.get(recipientUserId, vaultId)
    if (!share) throw new AccessDeniedError()
    if (share.envelope === null) throw new AccessDeniedError('share envelope unavailable')
    return { membership: JSON.parse(share.membership), envelope: JSON.parse(share.envelope) }
  }

  /** A shared vault with all its items, deleted ones included. */
  function getVaultSnapshot(recipientUserId: string, vaultId: string) {
    // Comes first because it throws for anybody without an active membership, before the vault or
    // its items are read.
    const share = getVault(recipientUserId, vaultId)
    const stored = findVault.get(vaultId)
    if (!stored) throw new AccessDeniedError('vault unavailable')
    const vault: VaultRecord = JSON.parse(stored.record_json)
    return { ...share, vault, items: findItems.all(vaultId).map(parseRecord<ItemRecord>) }
  }

  function listItems(recipientUserId: string) {
    return findItemShares.all(recipientUserId).map(parseRecord<ItemShare>)
  }

  function getItem(recipientUserId: string, itemId: string) {
    // The share is looked up before the item, so an id that isn't shared with the recipient gets
    // the same error whether or not such an item exists.
    const share = findItemShare.get(recipientUserId, itemId)
    if (!share) throw new AccessDeniedError()
    const item = findItem.get(itemId)
    if (!item) throw new AccessDeniedError('item unavailable')
    return { share: parseRecord<ItemShare>(share), item: parseRecord<ItemRecord>(item) }
  }

  return { listVaults, getVault, getVaultSnapshot, listItems, getItem }
}

/**
 * The type is only asserted: nothing checks that the JSON has the shape of `Entity`.
 */
function parseRecord<Entity>(row: RecordRow): Entity {
  return JSON.parse(row.record_json)
}
