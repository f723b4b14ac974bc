import type { SyncState } from '@orvane-tavra/web-core/api'
import type { VaultSession } from '@orvane-tavra/web-core/vault'
import { giveWay } from '../../lib/give-way.ts'
import { isVaultId } from '../../lib/plain-records.ts'
import { hasForgottenKeys, type ItemKeys, numberOf } from '../freshness/item-key-rows.ts'

export type SealUnderNewestKeys = ReturnType<typeof sealUnderNewestKeysOf>

/**
 * Returns a function that takes the newest records. From then on the session seals items only under the newest key of their
 * vault, or not at all. An item whose key was replaced, and that the server shows under the old one again, gets a new key
 * when it is saved. The function returns whether there is something new in `itemKeys`.
 */
export function sealUnderNewestKeysOf(session: VaultSession, itemKeys: ItemKeys) {
  /** The revisions of the items whose keys are known. The watermark refuses another record with the same revision. */
  const followed = new Map<string, number>()

  return async ({ vaults, items }: SyncState): Promise<boolean> => {
    let isNew = false
    const open = new Set<string>()
    /**
     * The vaults that have a new key. An item that is still under the old one gets a new key with its next save anyway, so the
     * keys that were seen before don't matter.
     */
    const renewed = new Set<string>()
    for (const [id, record] of vaults) {
      if (!session.expectVaultKey(id, record.revision, 0, record) || !isVaultId(id)) continue
      open.add(id)
      const vaultKey = numberOf(String(session.vaultKeyNumber(id)))
      if (itemKeys.get(numberOf(id))?.[0] === vaultKey) continue
      itemKeys.set(numberOf(id), [vaultKey])
      renewed.add(id)
      isNew = true
    }

    for (const [id, record] of items) {
      if (record.deleted || !open.has(record.vaultId) || followed.get(id) === record.revision) continue
      // Somebody who has the key of another vault could seal an item with the same id there.
      const item = numberOf(`${record.vaultId}/${id}`)
      const seen = renewed.has(record.vaultId) ? [] : (itemKeys.get(item) ?? [])
      const key = await session.withItemKey(record, numberOf).catch(() => null)
      if (key === null || seen.indexOf(key) > 0 || hasForgottenKeys(itemKeys)) session.distrustItemKey(record)
      if (key !== null && !seen.includes(key)) {
        itemKeys.set(item, [key, ...seen])
        isNew = true
      }
      followed.set(id, record.revision)
      await giveWay()
    }
    return isNew
  }
}
