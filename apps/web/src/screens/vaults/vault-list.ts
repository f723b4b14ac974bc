import { VaultKind } from '@orvane-tavra/web-core'
import type { VaultRecord } from '@orvane-tavra/web-core/records'

interface ListedVault {
  vault: VaultRecord
  name: string
}

/** The vaults that hold the person's own items, by the names that a person knows them by. */
export function vaultList(vaults: readonly VaultRecord[]): ListedVault[] {
  return vaults
    .filter(({ id, deleted }) => !deleted && !id.startsWith('__'))
    .map((vault, position) => ({ vault, name: vaultDisplayName(vault, position) }))
}

/** A vault's real name is nowhere: the server must not learn it. */
function vaultDisplayName({ id }: VaultRecord, position: number): string {
  const isPersonal = id === VaultKind.personal || id.startsWith(`${VaultKind.personal}-`)
  return isPersonal ? 'Personal' : `Vault ${position + 1}`
}
