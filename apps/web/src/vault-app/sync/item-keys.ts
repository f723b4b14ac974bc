/**
 * The keys that this device has seen of each item: see `followItemKey`. They are kept sealed, as the server has them, and all
 * tabs of a browser share them.
 *
 * Those of deleted items stay too. A server could pass items off as deleted to make the device forget their keys. But it
 * can't fill this memory: only items that have opened are in it.
 */
import {
  type DecryptedItem,
  followItemKey,
  type ItemKeyState,
  nextTurn,
  type SeenItemKeys,
  sealedItemKey,
  type VaultSession,
} from '@orvane-tavra/web-core'
import type { LiveItemRecord, SyncChange } from '@orvane-tavra/web-core/records'
import { readLasting, writeLasting } from '../../lib/lasting-storage.ts'

interface Answer {
  /** What was remembered before the server was asked, by the items' ids. */
  itemKeys: ReadonlyMap<string, SeenItemKeys>
  changes: readonly SyncChange[]
}

/** After this time other work gets the thread: a device that sees a large vault for the first time takes longer. */
const TURN_MS = 12

const storageKey = (userId: string) => `orvane-tavra:item-keys:${userId}`

export function readItemKeys(userId: string): Map<string, SeenItemKeys> {
  try {
    return new Map(JSON.parse(readLasting(storageKey(userId)) ?? ''))
  } catch {
    return new Map()
  }
}

function changeItemKeys(userId: string, change: (itemKeys: Map<string, SeenItemKeys>) => void): void {
  const itemKeys = readItemKeys(userId)
  change(itemKeys)
  writeLasting(storageKey(userId), JSON.stringify([...itemKeys]))
}

export function forgetItemKeys(userId: string): void {
  writeLasting(storageKey(userId), null)
}

/** Lets the server show older keys of the items again. Still nothing is sealed under a key that was replaced. */
export function acceptOlderKeys(userId: string): void {
  changeItemKeys(userId, (itemKeys) => {
    for (const [id, [, ...replaced]] of itemKeys) itemKeys.set(id, ['', ...replaced])
  })
}

/** Remembers the new key that this device has just given an item. */
export function rememberNewKey(userId: string, record: LiveItemRecord): void {
  changeItemKeys(userId, (itemKeys) => {
    const [newest = '', ...replaced] = itemKeys.get(record.id) ?? []
    itemKeys.set(record.id, [sealedItemKey(record), ...replaced, newest].filter(Boolean))
  })
}

/**
 * Returns the state of each item's key, by the items' ids, and remembers the keys that are new. Leaves out the vaults for
 * which the session can't seal, and those that are never shared.
 */
export async function followItemKeys(
  session: VaultSession,
  { itemKeys, changes }: Answer,
  vaultsToSealFor: ReadonlySet<string>,
  items: readonly DecryptedItem[],
): Promise<ReadonlyMap<string, ItemKeyState>> {
  const states = new Map<string, ItemKeyState>()
  const next = new Map<string, SeenItemKeys>()
  const itemRecords = changes.flatMap((change) => (change.entityType === 'item' ? change.record : []))
  const versions = Map.groupBy(itemRecords, ({ id }) => id)
  let turnEndsAt = performance.now() + TURN_MS
  for (const { record } of items) {
    const { id, vaultId } = record
    if (!vaultsToSealFor.has(vaultId) || vaultId.startsWith('__')) continue
    const before = itemKeys.get(id)
    const { state, seen } = await followItemKey(session, before ?? [], record, versions.get(id))
    states.set(id, state)
    if (!isSame(seen, before)) next.set(id, seen)
    if (performance.now() >= turnEndsAt) {
      await nextTurn()
      turnEndsAt = performance.now() + TURN_MS
    }
  }
  if (next.size > 0) {
    changeItemKeys(session.userId, (stored) => {
      for (const [id, seen] of next) {
        // Another tab may have seen more meanwhile.
        if (isSame(stored.get(id), itemKeys.get(id))) stored.set(id, seen)
      }
    })
  }
  return states
}

/** Gives a record a new key with its next save, if this device has seen by now that somebody else may have the old one. */
export async function distrustReplacedKey(session: VaultSession, record: LiveItemRecord): Promise<void> {
  const { state } = await followItemKey(session, readItemKeys(session.userId).get(record.id) ?? [], record)
  if (state === 'older' || state === 'doubtful') session.distrustItemKey(record)
}

/** The texts hold no commas. */
const isSame = (one: SeenItemKeys | undefined, other: SeenItemKeys | undefined) => String(one) === String(other)
