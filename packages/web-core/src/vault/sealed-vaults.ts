import type { Bytes } from '../encoding.ts'
import type { Envelope, ItemRecord, LiveItemRecord, VaultRecord } from '../records/index.ts'
import { vaultKeyContext } from './contexts.ts'
import { type Keyring, type VaultRevision, withKey } from './keyring.ts'
import { atNextRevision, rekeyItem } from './sealed-items.ts'
import { isUnreadable } from './vault-errors.ts'

export interface RotatedVault {
  vault: VaultRecord
  items: LiveItemRecord[]
  /** The new Vault Key. The caller seals it for the members who keep access, and zero-fills it. */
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

/**
 * Returns the next record of a vault, with a new key and nothing that is sealed under it. The session needs no key of the
 * vault for that.
 */
export async function renewVault(keys: Keyring, { id, userId, revision }: VaultRecord): Promise<VaultRecord> {
  const next = revision + 1
  const wrappedVaultKey = await withKey(keys.adapter, await keys.adapter.randomKey('VaultKey'), (vaultKey) =>
    sealVaultKey(keys, vaultKey, id, next),
  )
  return { kind: 'vault', id, userId, revision: next, wrappedVaultKey, deleted: false }
}

/**
 * Seals a vault and its live items under a new Vault Key, one item after another. `damagedRecords` are records of
 * vaults whose key can't be opened.
 */
export async function rotateVault(
  keys: Keyring<Bytes>,
  newVaultKey: Bytes,
  vaultRecord: VaultRecord,
  itemRecords: ItemRecord[],
  damagedRecords: readonly VaultRevision[],
): Promise<Omit<RotatedVault, 'vaultKey'>> {
  keys.sealingKey(vaultRecord.id) // throws for a vault that this session must not write to
  const revision = vaultRecord.revision + 1
  const wrappedVaultKey = await sealVaultKey(keys, newVaultKey, vaultRecord.id, revision)

  const items: LiveItemRecord[] = []
  for (const record of itemRecords) {
    if (record.deleted || record.vaultId !== vaultRecord.id) continue
    try {
      items.push(await rekeyItem(keys, newVaultKey, record))
    } catch (error) {
      // The server refuses a rotation that leaves out a live item. So a damaged item goes along unopened: otherwise no
      // member could ever be shut out of its vault. Nobody can open the item at its new revision. That would ruin an
      // intact item whose key this session only lacks, so the session must have had every record of the vault, one for
      // each revision.
      if (!isUnreadable(error) || !keys.knowsAllKeysUpTo(vaultRecord, damagedRecords)) throw error
      items.push(atNextRevision(record))
    }
  }
  return { vault: { ...vaultRecord, revision, wrappedVaultKey, deleted: false }, items }
}
