import type { OrvaneTavraApi } from '../api/index.ts'
import { newVaultId, ownVaultId, VaultKind } from './vault-ids.ts'
import type { VaultSession } from './vault-session.ts'

/** Returns the id of the account's own system vault. When there is none yet, makes one with the id `newId`. */
export async function ensureSystemVault(
  api: Pick<OrvaneTavraApi, 'putVault'>,
  session: VaultSession,
  newId = newVaultId(VaultKind.system),
): Promise<string> {
  const existing = ownVaultId(session.vaultIds(), VaultKind.system)
  if (existing) return existing

  const vault = await session.createVault(newId)
  try {
    await api.putVault(vault)
  } catch (error) {
    // When the vault was locked meanwhile, `removeVaultKey` would throw, and the caller would miss this error.
    if (session.hasVault(vault.id)) session.removeVaultKey(vault.id)
    throw error
  }
  return vault.id
}
