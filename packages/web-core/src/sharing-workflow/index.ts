/** Sharing vaults and items with other people, taking them back, and opening what others have shared. */
export { acceptSharedItem, acceptSharedVault } from './accept.ts'
export { ensureSharingIdentity, type OwnSharingIdentity } from './own-identity.ts'
export { type ConfirmedSecrets, readWithoutPreviousSecrets } from './previous-secrets.ts'
export { inspectRecipientIdentity, RotationRefusal, type RotationRefusalCode } from './recipients.ts'
export { resealOldItems } from './reseal-old-items.ts'
export { revokeItemRecipient } from './revoke-item.ts'
export { revokeVaultRecipient, type VaultRevocation } from './revoke-vault.ts'
export { shareItemWithRecipient, shareVaultWithRecipient } from './share.ts'
