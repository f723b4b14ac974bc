/** Where an owner's items and vaults are. Both can be the target of a grant: an item, or a vault with all its items. */
import type { GrantTarget, TargetType } from '@orvane-tavra/agent-broker'
import type { Database } from '../database/open-database.ts'
import { sharedQuery } from '../database/query.ts'
import { AccessDeniedError } from '../lib/refusals.ts'
import { HAS_VAULT } from './delete-records.ts'

interface TargetRow {
  id: string
  vault_id: string
}

const FIND = {
  item: `SELECT id, vault_id FROM vault_items WHERE ${HAS_VAULT} AND user_id = ?`,
  vault: 'SELECT id, id AS vault_id FROM vaults WHERE user_id = ?',
}

/** Internal vaults hold what keeps the others safe, such as the owner's private sharing keys. */
export function isInternalVault(vaultId: string): boolean {
  return vaultId.startsWith('__')
}

/**
 * Returns the vault in which an agent finds the target: the item's vault, or the vault itself. Returns null when the
 * target is missing, deleted, internal or another account's, so that nobody can tell these cases apart.
 */
export function vaultOfTarget(db: Database, ownerUserId: string, type: string, id: string): string | null {
  if (type !== 'item' && type !== 'vault') return null
  const row = sharedQuery<TargetRow>(db, `${FIND[type]} AND deleted = 0 AND id = ?`).get(ownerUserId, id)
  return row && !isInternalVault(row.id) && !isInternalVault(row.vault_id) ? row.vault_id : null
}

/** Returns whether the owner has this item in this vault. A deleted item stays in the vault that it was in. */
export function itemIsInVault(db: Database, ownerUserId: string, itemId: string, vaultId: string): boolean {
  return findVaultId(db, ownerUserId, { type: 'item', id: itemId }) === vaultId
}

/** Returns false only when the agent says in which vault the item is, and it isn't there. */
export function isInNamedVault(
  db: Database,
  ownerUserId: string,
  { targetType, targetId, targetVaultId }: { targetType: TargetType; targetId: string; targetVaultId?: string | null },
): boolean {
  return targetType !== 'item' || targetVaultId == null || itemIsInVault(db, ownerUserId, targetId, targetVaultId)
}

/**
 * Refuses a grant on what the owner doesn't have and on what no agent may touch. A deleted target is accepted: its
 * owner must still be able to narrow and revoke the grants on it.
 */
export function assertGrantTarget(db: Database, ownerUserId: string, target: GrantTarget) {
  const vaultId = findVaultId(db, ownerUserId, target)
  if (target.type === 'item' && !vaultId) throw new AccessDeniedError('grant target is unavailable')
  if (isInternalVault(vaultId ?? target.id)) throw new AccessDeniedError('internal vaults cannot be shared')
  if (!vaultId) throw new AccessDeniedError()
}

/** Returns the item's vault, or the vault itself, whether deleted or not. */
export function findVaultId(db: Database, ownerUserId: string, { type, id }: GrantTarget): string | undefined {
  return sharedQuery<TargetRow>(db, `${FIND[type]} AND id = ?`).get(ownerUserId, id)?.vault_id
}
