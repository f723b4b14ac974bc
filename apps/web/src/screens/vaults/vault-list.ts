import { VaultKind } from '@orvane-tavra/web-core'
import type { VaultRecord } from '@orvane-tavra/web-core/records'

interface ListedVault {
  vault: VaultRecord
  name: string
}

/** The vaults that hold the person's own items, each with the name that the screens show. */
export function vaultList(vaults: readonly VaultRecord[]): ListedVault[] {
  return vaults
    .filter(({ id, deleted }) => !deleted && !id.startsWith('__'))
    .map((vault, position) => ({ vault, name: vaultDisplayName(vault, position) }))
}

/** Vaults are named here because no name is stored: the server could read it. */
function vaultDisplayName({ id }: VaultRecord, position: number): string {
  const isPersonal = id === VaultKind.personal || id.startsWith(`${VaultKind.personal}-`)
  return isPersonal ? 'Personal' : `Vault ${position + 1}`
}
