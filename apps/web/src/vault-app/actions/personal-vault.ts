import { ownVaultId, VaultKind, type VaultSession } from '@orvane-tavra/web-core'

/** Where new items go. No vault has an empty id, so without a personal one the session finds no key. */
export function personalVaultId(session: VaultSession): string {
  return ownVaultId(session.vaultIds(), VaultKind.personal) ?? ''
}
