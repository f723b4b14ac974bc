import {
  checkFreshness,
  createWatermarkStore,
  latestRevisions,
  type Revisions,
  type SyncState,
  type TextStorage,
  watermarkKey,
} from '@orvane-tavra/web-core'
import type { SyncChange } from '@orvane-tavra/web-core/records'
import { readStored, writeStored } from '../../lib/browser-storage.ts'

/** Where the browser stores nothing, the page still remembers what it has seen itself. */
const seenByThisPage = new Map<string, string>()

const storage: TextStorage = {
  getItem: (key) => readStored('local', key) ?? seenByThisPage.get(key) ?? null,
  setItem(key, text) {
    seenByThisPage.set(key, text)
    // Most refreshes see nothing new, and half a megabyte takes long to store.
    if (readStored('local', key) !== text) writeStored('local', key, text)
  },
}

/**
 * Counts the records that are missing on screen, or older there than this device has seen them before. Then remembers
 * the revisions that it sees now.
 *
 * The feed may name a newer revision of a record and still end with an old record. People then see the old record, so
 * its own revision counts. `taken` holds the revisions that the server had accepted from this device before the feed
 * was read.
 */
export function countStaleRecords(
  userId: string,
  changes: readonly SyncChange[],
  onScreen: SyncState,
  taken: Revisions = {},
): number {
  const store = createWatermarkStore(storage, userId)
  const seen: Record<string, number> = store.load()
  for (const [key, revision] of Object.entries(taken)) seen[key] = Math.max(seen[key] ?? 0, revision)
  const { watermark } = checkFreshness(seen, latestRevisions(changes))
  store.save(watermark)

  const { keyBundle, vaults, items } = onScreen
  const isFresh = (type: SyncChange['entityType'], id: string, { revision }: { revision: number }) =>
    revision >= (watermark[watermarkKey(type, id)] ?? Number.POSITIVE_INFINITY)
  let fresh = keyBundle && isFresh('userKeyBundle', keyBundle.userId, keyBundle) ? 1 : 0
  for (const [id, record] of vaults) if (isFresh('vault', id, record)) fresh++
  for (const [id, record] of items) if (isFresh('item', id, record)) fresh++
  return Object.keys(watermark).length - fresh
}

export function staleWarning(staleRecords: number): string {
  if (staleRecords === 0) return ''
  const records = `${staleRecords} ${staleRecords === 1 ? 'record' : 'records'}`
  return `The sync server returned older data than this device has already seen (${records}). Do not trust recent changes until this is resolved.`
}
