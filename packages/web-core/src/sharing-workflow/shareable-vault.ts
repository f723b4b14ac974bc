/**
 * Refuses the vaults that hold the private sharing keys and the recipient pins. The server refuses them too, but a
 * dishonest server could name such a vault in place of another, and the private keys would be shared.
 */
export function assertShareableVault(vaultId: string): void {
  if (vaultId.startsWith('__')) throw new Error('internal vaults cannot be shared')
}
