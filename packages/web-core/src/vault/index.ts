/** The unlocked vault: making one, opening it, and everything that its keys are used for. */

export { itemKeyContext } from './contexts.ts'
export { loadVaultCoreWasm } from './core-module-adapter.ts'
export { createInitialVault, type NewVault } from './create-vault.ts'
export { type DecryptedItem, decryptItemRecords, decryptSharedItem } from './decrypt-records.ts'
export type { SealedForDevice } from './device-seal.ts'
export { MAX_PASSKEYS, type NewPasskey, type NewRecoveryKey } from './key-bundle.ts'
export { recoverVault } from './recover.ts'
export type { RotatedVault } from './sealed-vaults.ts'
export { type AdapterChoice, unlockVault, unlockVaultWithPasskey } from './unlock.ts'
export { RawKeyFlowNeedsReunlockError, WRONG_PASSWORD } from './vault-errors.ts'
export { type ReunlockHandler, VaultSession } from './vault-session.ts'
