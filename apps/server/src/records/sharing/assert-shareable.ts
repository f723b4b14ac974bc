/** The checks that come first, in this order, whenever a vault's owner reads or changes its shares. */
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { AccessDeniedError } from '../../lib/refusals.ts'
import { isInternalVault } from '../targets.ts'

export function assertShareableVault(vaultId: unknown): asserts vaultId is string {
  if (typeof vaultId !== 'string' || isInternalVault(vaultId)) {
    throw new AccessDeniedError('internal vaults cannot be shared')
  }
}

export function assertVaultOwner(db: Database, userId: string, vaultId: string) {
  const owner = query<{ user_id: string }>(db, 'SELECT user_id FROM vaults WHERE id = ?').get(vaultId)
  if (owner?.user_id !== userId) throw new AccessDeniedError()
}
