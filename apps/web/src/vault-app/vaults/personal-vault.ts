/** The vault that the person's own items are in, and where new ones go. */
import { newVaultId, ownVaultId, VaultKind, type VaultSession } from '@orvane-tavra/web-core'
import type { VaultRecord } from '@orvane-tavra/web-core/records'
import type { App } from '../app.ts'

/** Returns an empty id when there is no personal vault. The session has no key for that, so it seals no new item. */
export function personalVaultId(session: VaultSession): string {
  return ownVaultId(session.vaultIds(), VaultKind.personal) ?? ''
}

/** Only a vault that opens counts. Anybody who has a session of the account can store the record of another one. */
export function personalVault({ unlocked, state }: App): VaultRecord | null {
  const { vaults } = state.get().remote
  const liveIds = unlocked?.session.vaultIds().filter((id) => vaults.get(id)?.deleted === false) ?? []
  return vaults.get(ownVaultId(liveIds, VaultKind.personal) ?? '') ?? null
}

export async function makePersonalVault(app: App, session: VaultSession): Promise<void> {
  await storeNewVault(app, session, await session.createVault(newVaultId(VaultKind.personal)))
}

/**
 * Stores a vault that the session has just made. If that fails, the session forgets the vault, and the next load makes
 * another one.
 */
export async function storeNewVault({ api }: App, session: VaultSession, vault: VaultRecord): Promise<void> {
  try {
    await api.putVault(vault)
  } catch (error) {
    if (session.hasVault(vault.id)) session.removeVaultKey(vault.id)
    throw error
  }
}
