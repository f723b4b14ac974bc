/**
 * Previous passwords and API secrets are never shared.
 *
 * An item keeps the earlier values of its secret until the person confirms the present one. One of them may be the password
 * that they use everywhere, and whoever gets the item's key could read it. So they are deleted before a key is sealed to
 * anybody: those that the person has seen and confirmed. If there are others, nothing is shared.
 */
import type { OrvaneTavraApi, SyncState } from '../api/index.ts'
import { type ItemPayload, stampPayload } from '../item-types/index.ts'
import type { ItemRecord } from '../records/index.ts'
import { confirmSecretChange, hasSameSecrets, previousSecrets } from '../secret-rotation/secret-change.ts'
import { type DecryptedItem, decryptItemRecords, type VaultSession } from '../vault/index.ts'
import { readNewestRecords } from './newest-records.ts'

const NOT_CONFIRMED = 'Previous passwords and secrets are never shared. Confirm first that the new ones work.'
const TWO_VERSIONS =
  'An item was edited on two devices, and both versions are kept, each with its own password or secret. Compare them first: the earlier one would be shared too.'
const CHANGED_MEANWHILE =
  'A password or secret was changed on another device meanwhile, so nothing was shared. Look at the newest version first.'

export interface ConfirmedSecrets {
  /** Items with previous secrets, as the person saw them when they said that the present ones work. */
  confirmedItems?: readonly DecryptedItem[]
  /** Called after every item whose previous secrets were deleted. */
  onDeleted?: (items: number, allItems: number) => void
}

interface Clearing extends ConfirmedSecrets {
  api: Pick<OrvaneTavraApi, 'sync' | 'putItem'>
  session: VaultSession
}

/**
 * Returns the account's newest records, once those that are about to be shared hold no previous secrets. `beforeDeletion`
 * finds out whether something else stands in the way of the share: what is deleted can't be brought back.
 */
export async function readWithoutPreviousSecrets(
  { api, session, confirmedItems = [], onDeleted }: Clearing,
  isShared: (record: ItemRecord) => boolean,
  beforeDeletion: () => Promise<unknown> = async () => {},
): Promise<SyncState> {
  async function read() {
    const newest = await readNewestRecords(api, session)
    const shared = [...newest.items.values()].filter(isShared)
    // Whoever gets the keys of today can't open a damaged item either.
    const items = await decryptItemRecords(session, shared, { onUnreadable: () => {} })
    if (items.some((item) => hasOtherSecret(item, items))) throw new Error(TWO_VERSIONS)
    return { newest, keeping: items.filter(({ payload }) => previousSecrets(payload).length > 0) }
  }

  const { newest, keeping } = await read()
  if (keeping.length === 0) return newest
  if (confirmedItems.length === 0) throw new Error(NOT_CONFIRMED)
  const seen = new Map(confirmedItems.map(({ record, payload }) => [record.id, payload]))
  const isAsSeen = ({ record, payload }: DecryptedItem) => hasSameSecrets(payload, seen.get(record.id) ?? {})
  if (!keeping.every(isAsSeen)) throw new Error(CHANGED_MEANWHILE)

  await beforeDeletion()
  for (const [index, { record, payload }] of keeping.entries()) {
    const cleared = await session.updateItem(record, stampPayload(confirmSecretChange(payload), payload))
    await api.putItem(cleared, record.revision)
    onDeleted?.(index + 1, keeping.length)
  }
  const after = await read()
  if (after.keeping.length > 0) throw new Error(CHANGED_MEANWHILE)
  return after.newest
}

/** Whether an item is a conflict copy that keeps another secret than the item beside it, perhaps the one from before. */
function hasOtherSecret({ payload }: DecryptedItem, items: readonly DecryptedItem[]): boolean {
  if (!payload.conflictOf) return false
  const original = items.find(({ record }) => record.id === payload.conflictOf)
  return original !== undefined && !hasSameSecrets(confirmSecretChange(payload), confirmSecretChange(original.payload))
}

/** Refuses a version with another secret than the person saw. In an older version, a previous secret is the present one. */
export function assertSameSecret(newest: ItemPayload, seen: ItemPayload): void {
  if (!hasSameSecrets(confirmSecretChange(newest), confirmSecretChange(seen))) throw new Error(CHANGED_MEANWHILE)
}
