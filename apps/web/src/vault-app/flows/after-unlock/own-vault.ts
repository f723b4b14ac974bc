import { newVaultId, ownVaultId, VaultKind, type VaultSession } from '@orvane-tavra/web-core'
import type { VaultRecord } from '@orvane-tavra/web-core/records'
import type { App } from '../../app.ts'

/** Stores a vault that the session has just made. When that fails the session forgets it, and the next load makes another. */
export async function storeNewVault({ api }: App, session: VaultSession, vault: VaultRecord): Promise<void> {
  try {
    await api.putVault(vault)
  } catch (error) {
    if (session.hasVault(vault.id)) session.removeVaultKey(vault.id)
    throw error
  }
}

export function lacksOwnVault({ state }: App): boolean {
  const live = [...state.get().remote.vaults.values()].filter(({ deleted }) => !deleted)
  const ids = live.map(({ id }) => id)
  return ownVaultId(ids, VaultKind.personal) === null
}

export async function makeOwnVault(app: App, session: VaultSession): Promise<void> {
  await storeNewVault(app, session, await session.createVault(newVaultId(VaultKind.personal)))
}
