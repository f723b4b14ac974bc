import type { Bytes } from '../encoding.ts'
import type { Envelope, ItemRecord, LiveItemRecord, VaultRecord } from '../records/index.ts'
import { vaultKeyContext } from './contexts.ts'
import type { Keyring } from './keyring.ts'
import { nextRevision, rekeyItem } from './sealed-items.ts'
import { isUnreadable } from './vault-errors.ts'

export interface RotatedVault {
  vault: VaultRecord
  items: LiveItemRecord[]
  /** For the caller to install in the session once the server has the rotation, and to zero-fill. */
  vaultKey: Bytes
}

export function sealVaultKey<Key>(keys: Keyring<Key>, vaultKey: Key, id: string, revision: number): Promise<Envelope> {
  return keys.adapter.wrap('wrapVaultKey', keys.userKey, vaultKey, vaultKeyContext({ id, revision }))
}

export function openVaultKey<Key>(
  { adapter, userKey }: Pick<Keyring<Key>, 'adapter' | 'userKey'>,
  record: VaultRecord,
): Promise<Key> {
  return adapter.unwrap('unwrapVaultKey', userKey, record.wrappedVaultKey, vaultKeyContext(record))
}

/** Seals a vault and its live items under a new Vault Key, one item after another. */
export async function rotateVault(
  keys: Keyring<Bytes>,
  newVaultKey: Bytes,
  vaultRecord: VaultRecord,
  itemRecords: ItemRecord[],
): Promise<Omit<RotatedVault, 'vaultKey'>> {
  const heldKeys = keys.vaultKeys(vaultRecord.id).length
  const revision = vaultRecord.revision + 1
  const wrappedVaultKey = await sealVaultKey(keys, newVaultKey, vaultRecord.id, revision)

  const items: LiveItemRecord[] = []
  for (const record of itemRecords) {
    if (record.deleted || record.vaultId !== vaultRecord.id) continue
    try {
      items.push(await rekeyItem(keys, newVaultKey, record))
    } catch (error) {
      // The server refuses a rotation that leaves out a live item. So that a damaged one can't keep a member in for
      // ever, it goes along as it is, and opens at no later revision. That would ruin an item whose key is only
      // missing here: every key that the vault ever had must have been tried, and it had one for each revision.
      if (!isUnreadable(error) || heldKeys < vaultRecord.revision) throw error
      items.push(nextRevision(record))
    }
  }
  return { vault: { ...vaultRecord, revision, wrappedVaultKey, deleted: false }, items }
}
