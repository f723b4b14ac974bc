import type { TargetType } from '@orvane-tavra/agent-broker'
import type { Database } from '../../../../database/open-database.ts'
import { sharedQuery } from '../../../../database/query.ts'
import { isInternalVault } from '../../../../records/targets.ts'
import { targetKey } from './target-key.ts'

const SELECT_PLACES: [TargetType, string][] = [
  ['item', 'SELECT id, vault_id FROM vault_items WHERE user_id = ? AND deleted = 0'],
  ['vault', 'SELECT id, id AS vault_id FROM vaults WHERE user_id = ? AND deleted = 0'],
]

/**
 * Returns the vaults of everything that the account's agents could use, by the keys of the targets. These are the targets
 * for which `vaultOfTarget` returns a vault.
 */
export function readPlaces(db: Database, accountId: string): ReadonlyMap<string, string> {
  const places = new Map<string, string>()
  for (const [type, sql] of SELECT_PLACES) {
    for (const { id, vault_id } of sharedQuery<{ id: string; vault_id: string }>(db, sql).all(accountId)) {
      if (!isInternalVault(id) && !isInternalVault(vault_id)) places.set(targetKey({ type, id }), vault_id)
    }
  }
  return places
}
