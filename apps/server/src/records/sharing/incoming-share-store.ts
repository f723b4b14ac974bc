/** Reads what other people have shared with an account. */
import type { IncomingVaultShare, ItemRecord, ItemShare, VaultRecord } from '@orvane-tavra/web-core/records'
import type { Database } from '../../database/open-database.ts'
import { type Query, query } from '../../database/query.ts'
import { AccessDeniedError } from '../../lib/refusals.ts'
import { PIECE_LENGTH } from '../change-feed.ts'
import { HAS_VAULT } from '../delete-records.ts'
import { type ListedRow, ROWS_AT_ONCE, recordListText, rowsInParts } from './record-list.ts'
import { createSharers, type Sharer } from './sharers.ts'

type SharedVault = IncomingVaultShare & { vault: VaultRecord; items: ItemRecord[] }

interface RecordRow {
  record_json: string
}

/** Active memberships, each with the envelope of its generation where there is one. */
const ACTIVE_VAULT_SHARES = `
  FROM vault_memberships AS membership
  LEFT JOIN vault_key_envelopes AS envelope
    ON envelope.vault_id = membership.vault_id
    AND envelope.recipient_user_id = membership.member_user_id
    AND envelope.generation = membership.generation
  WHERE membership.status = 'active' AND membership.member_user_id = ?`

export function createIncomingShares(db: Database) {
  const findVaultShares = query<ListedRow>(
    db,
    `SELECT membership.vault_id AS id,
       '{"membership":' || membership.record_json || ',"envelope":' || envelope.record_json || '}' AS record_json
     ${ACTIVE_VAULT_SHARES} AND owner_user_id = ? AND membership.vault_id > ? AND envelope.record_json IS NOT NULL
     ORDER BY membership.vault_id LIMIT ?`,
  )
  const findVaultShare = query<{ membership: string; envelope: string | null }>(
    db,
    `SELECT membership.record_json AS membership, envelope.record_json AS envelope
     ${ACTIVE_VAULT_SHARES} AND membership.vault_id = ?`,
  )
  const findVault = query<RecordRow>(db, 'SELECT record_json FROM vaults WHERE id = ?')
  const findItemIds = query<{ id: string }>(db, 'SELECT id FROM vault_items WHERE vault_id = ? ORDER BY id')
  const findItemOf = query<RecordRow>(db, 'SELECT record_json FROM vault_items WHERE vault_id = ? AND id = ?')
  const findItemShares = query<ListedRow>(
    db,
    `SELECT item_id AS id, record_json FROM item_shares
     WHERE recipient_user_id = ? AND status = 'active' AND owner_user_id = ? AND item_id > ? ORDER BY item_id LIMIT ?`,
  )
  const findItemShare = query<RecordRow>(
    db,
    "SELECT record_json FROM item_shares WHERE recipient_user_id = ? AND item_id = ? AND status = 'active'",
  )
  const findItem = query<RecordRow>(db, `SELECT record_json FROM vault_items WHERE id = ? AND ${HAS_VAULT}`)
  const sharersOfVaults = createSharers(db, 'vault')
  const sharersOfItems = createSharers(db, 'item')

  /** Returns the vaults as JSON text in pieces. A share whose envelope is missing can't be opened, and is left out. */
  function vaultListText(recipientUserId: string) {
    return recordListText(rowsFromAll(recipientUserId, sharersOfVaults(recipientUserId), findVaultShares))
  }

  function getVault(recipientUserId: string, vaultId: string): IncomingVaultShare {
    const share = findVaultShare.get(recipientUserId, vaultId)
    if (!share) throw new AccessDeniedError()
    if (share.envelope === null) throw new AccessDeniedError('share envelope unavailable')
    return { membership: JSON.parse(share.membership), envelope: JSON.parse(share.envelope) }
  }

  /** A shared vault with all its items, deleted ones included. */
  function getVaultSnapshot(recipientUserId: string, vaultId: string): SharedVault {
    return JSON.parse([...readVaultText(recipientUserId, vaultId)].join(''))
  }

  /**
   * Returns the same as JSON text, in pieces between which other work may run. When the owner gives the vault new keys
   * meanwhile or takes it back, reading fails: the keys that were sent don't open the items that would follow.
   */
  function* readVaultText(recipientUserId: string, vaultId: string): Generator<string, void> {
    const { membership, envelope } = getVault(recipientUserId, vaultId)
    const vault = findVault.get(vaultId)?.record_json
    if (!vault) throw new AccessDeniedError('vault unavailable')
    const share = `"membership":${JSON.stringify(membership)},"envelope":${JSON.stringify(envelope)}`
    let text = `{${share},"vault":${vault},"items":[`
    let separator = ''
    for (const { id } of findItemIds.all(vaultId)) {
      if (text.length >= PIECE_LENGTH) {
        yield text
        text = ''
        getVault(recipientUserId, vaultId)
        if (findVault.get(vaultId)?.record_json !== vault) throw new Error('the vault got new keys while it was read')
      }
      const item = findItemOf.get(vaultId, id)
      // The item may have moved to another vault meanwhile.
      if (!item) continue
      text += separator + item.record_json
      separator = ','
    }
    yield `${text}]}`
  }

  /** Returns the shares of single items as JSON text in pieces. */
  function itemListText(recipientUserId: string) {
    return recordListText(rowsFromAll(recipientUserId, sharersOfItems(recipientUserId), findItemShares))
  }

  function getItem(recipientUserId: string, itemId: string) {
    const share = findItemShare.get(recipientUserId, itemId)
    if (!share) throw new AccessDeniedError()
    const item = findItem.get(itemId)
    if (!item) throw new AccessDeniedError('item unavailable')
    return { share: parseRecord<ItemShare>(share), item: parseRecord<ItemRecord>(item) }
  }

  return { vaultListText, getVault, getVaultSnapshot, readVaultText, itemListText, getItem }
}

/** Returns the rows of one sharer after the other, as many of each as the list shows. */
function* rowsFromAll(recipientUserId: string, sharers: Sharer[], find: Query<ListedRow>) {
  for (const { userId, shown } of sharers) {
    let left = shown
    for (const rows of rowsInParts((id) => find.all(recipientUserId, userId, id, Math.min(left, ROWS_AT_ONCE)))) {
      left -= rows.length
      yield rows
    }
  }
}

function parseRecord<Entity>(row: RecordRow): Entity {
  return JSON.parse(row.record_json)
}
