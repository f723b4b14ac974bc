/**
 * What this device remembers of a person's vault, and how an answer of the server compares with it.
 *
 * All tabs of a browser share this memory. So an answer is compared with what was remembered before the server was
 * asked: another tab may have seen newer records since. The memory always keeps the highest revisions.
 */
import {
  CONFIRMED_KEYS,
  checkFreshness,
  createWatermarkStore,
  type DecryptedItem,
  latestRevisions,
  RECIPIENT_PINS_TYPE,
  type Revisions,
  type SyncState,
  sharingRevisions,
  type TextStorage,
  type VaultSession,
  watermarkKey,
  watermarkStorageKey,
} from '@orvane-tavra/web-core'
import type { SyncChange } from '@orvane-tavra/web-core/records'
import { readStored, writeStored } from '../../lib/browser-storage.ts'

/** What the browser refuses to store. This page still remembers it. */
const keptByThisPage = new Map<string, string>()

const storage: TextStorage = {
  getItem: (key) => keptByThisPage.get(key) ?? readStored('local', key),
  setItem(key, text) {
    writeStored('local', key, text)
    if (readStored('local', key) === text) keptByThisPage.delete(key)
    else keptByThisPage.set(key, text)
  },
}

/** Remembers these revisions, unless newer ones are remembered. Returns everything that is remembered now. */
export function rememberSeen(userId: string, revisions: Revisions): Revisions {
  const store = createWatermarkStore(storage, userId)
  const remembered: Record<string, number> = store.load()
  let isStored = !keptByThisPage.has(watermarkStorageKey(userId))
  for (const key of Object.keys(revisions)) {
    const revision = revisions[key]!
    // A server can name Infinity. It would be stored as null, and after that any revision would pass.
    if (remembered[key]! >= revision || !Number.isSafeInteger(revision)) continue
    remembered[key] = revision
    isStored = false
  }
  // Most refreshes see nothing new, and half a megabyte takes long to store.
  if (!isStored) store.save(remembered)
  return remembered
}

/** Forgets what this device has seen of a person's vault. The server may then show any state of it. */
export function forgetSeen(userId: string): void {
  const key = watermarkStorageKey(userId)
  keptByThisPage.delete(key)
  writeStored('local', key, null)
}

/** Returns the revisions of records that the server has shown. */
export function shownRevisions({ keyBundle, vaults, items }: SyncState): Record<string, number> {
  const shown: Record<string, number> = {}
  if (keyBundle) shown[watermarkKey('userKeyBundle', keyBundle.userId)] = keyBundle.revision
  for (const [id, { revision }] of vaults) shown[watermarkKey('vault', id)] = revision
  for (const [id, { revision }] of items) shown[watermarkKey('item', id)] = revision
  return shown
}

interface Answer {
  /** What was remembered before the server was asked. */
  seen: Revisions
  changes: readonly SyncChange[]
  remote: SyncState
  /** The items that the session could open. */
  items: readonly DecryptedItem[]
}

/**
 * Compares an answer with what this device has seen, and remembers what is new in it. Returns how many records are
 * missing or older than seen before, and whether the sharing keys that the person has confirmed are among them.
 *
 * A dishonest server can name the newest revision of a record in its feed and still hand out an old record last. The
 * person then sees the old one, so the revision of the record that is shown counts. A vault also counts when the session
 * lacks its newest key, and then nothing is sealed for it.
 */
export function compareWithSeen(session: VaultSession, { seen, changes, remote, items }: Answer) {
  const sharing = sharingRevisions(items, seen)
  const latest = Object.assign(latestRevisions(changes), sharing)
  const { watermark } = checkFreshness(seen, latest)
  // Only what the answer holds: another tab may have forgotten meanwhile what was seen before.
  rememberSeen(session.userId, latest)

  const expectKey = (id: string) => session.expectVaultKey(id, watermark[watermarkKey('vault', id)] ?? 0)
  const withNewestKey = new Set(session.vaultIds().filter(expectKey))

  const isFresh = (type: SyncChange['entityType'], id: string, { revision }: { revision: number }) =>
    revision >= (watermark[watermarkKey(type, id)] ?? Number.POSITIVE_INFINITY)
  const { keyBundle, vaults } = remote
  let fresh = keyBundle && isFresh('userKeyBundle', keyBundle.userId, keyBundle) ? 1 : 0
  for (const [id, record] of vaults) {
    if (isFresh('vault', id, record) && (record.deleted || withNewestKey.has(id))) fresh++
  }
  for (const [id, record] of remote.items) if (isFresh('item', id, record)) fresh++
  for (const [key, held] of Object.entries(sharing)) if (held === watermark[key]) fresh++

  const arePinsStale =
    (sharing[CONFIRMED_KEYS] ?? 0) < (watermark[CONFIRMED_KEYS] ?? 0) ||
    items.some(({ record, payload }) => payload.type === RECIPIENT_PINS_TYPE && !isFresh('item', record.id, record))
  return { staleRecords: Object.keys(watermark).length - fresh, arePinsStale }
}

export function staleWarning(staleRecords: number): string {
  if (staleRecords === 0) return ''
  const records = `${staleRecords} ${staleRecords === 1 ? 'record' : 'records'}`
  return `The sync server returned older data than this device has already seen (${records}). Do not trust recent changes until this is resolved.`
}
