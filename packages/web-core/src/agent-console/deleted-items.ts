import type { ItemRecord } from '../records/index.ts'
import type { VaultSession } from '../vault/index.ts'

/** Returns the ids of deleted items in the vaults that the session can open. */
export function ownedTombstoneIds(session: Pick<VaultSession, 'hasVault'>, records: readonly ItemRecord[]): string[] {
  return records.filter(({ deleted, vaultId }) => deleted && session.hasVault(vaultId)).map(({ id }) => id)
}
