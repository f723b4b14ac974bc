/**
 * Refuses the vaults that hold the private sharing keys and the recipient pins. The server refuses them too, but whoever
 * runs it could name one in place of another, and would gain everything.
 */
export function assertShareableVault(vaultId: string): void {
  if (vaultId.startsWith('__')) throw new Error('internal vaults cannot be shared')
}
