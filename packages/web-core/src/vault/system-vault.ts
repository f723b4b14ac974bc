import type { OrvaneTavraApi } from '../api/index.ts'
import { newVaultId, ownVaultId, VaultKind } from '../vault-ids.ts'
import type { VaultSession } from './vault-session.ts'

/** The id of the account's own system vault, which is made when there is none yet. */
export async function ensureSystemVault(api: Pick<OrvaneTavraApi, 'putVault'>, session: VaultSession): Promise<string> {
  const existing = ownVaultId(session.vaultIds(), VaultKind.system)
  if (existing) return existing

  const vault = await session.createVault(newVaultId(VaultKind.system))
  try {
    await api.putVault(vault)
  } catch (error) {
    // A session that was locked meanwhile has no keys left, and would fail with that in place of the error.
    if (session.hasVault(vault.id)) session.removeVaultKey(vault.id)
    throw error
  }
  return vault.id
}
