/**
 * What this device remembers of a person's vault, and how an answer of the server compares with it.
 *
 * All tabs of a browser share this memory. So an answer is compared with what was remembered before the server was
 * asked: another tab may have seen newer records since. The memory always keeps the highest revisions.
 */
import {
  CONFIRMED_KEYS,
  createWatermarkStore,
  type DecryptedItem,
  type ItemKeyState,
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
import { isOnlyHere, readLasting, writeLasting } from '../../lib/lasting-storage.ts'
import { acceptOlderKeys, forgetItemKeys } from './item-keys.ts'

const storage: TextStorage = { getItem: readLasting, setItem: writeLasting }

/** Remembers these revisions, unless newer ones are remembered. Returns everything that is remembered now. */
export function rememberSeen(userId: string, revisions: Revisions): Revisions {
  const store = createWatermarkStore(storage, userId)
  const remembered: Record<string, number> = store.load()
  let isStored = !isOnlyHere(watermarkStorageKey(userId))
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

/** Whether this device remembers anything of a person's vault. */
export function hasSeen(userId: string): boolean {
  return storage.getItem(watermarkStorageKey(userId)) !== null
}

/** Forgets what this device has seen of a person's vault. The server may then show any state of it. */
export function forgetSeen(userId: string): void {
  forgetRevisions(userId)
  forgetItemKeys(userId)
}

function forgetRevisions(userId: string): void {
  writeLasting(watermarkStorageKey(userId), null)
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
}

/**
 * The watermark's entries for the keys of vaults begin with this. Their numbers come from the session. The entry of a
 * record in the feed always has a colon, so a server can't change these entries with an invented record.
 */
const VAULT_KEY = 'vaultKey/'

/** Forgets which revisions of a person's vault this device has seen, but not which keys mustn't seal any more. */
export function acceptOlderData(session: VaultSession): void {
  forgetRevisions(session.userId)
  acceptOlderKeys(session.userId)
  const keys = session.vaultIds().map((id) => [VAULT_KEY + id, session.vaultKeyNumber(id)])
  rememberSeen(session.userId, Object.fromEntries(keys))
}

/**
 * Tells the session which keys the server still has, and returns the ids of the vaults whose newest key, of those that
 * this device has seen, is among them and opens. For the other vaults the session seals nothing.
 */
export function findVaultsToSealFor(session: VaultSession, { seen, changes, remote }: Answer): ReadonlySet<string> {
  const latest = latestRevisions(changes.filter(({ entityType }) => entityType === 'vault'))
  const hasNewestKey = (id: string) => {
    const key = watermarkKey('vault', id)
    const revision = Math.max(seen[key] ?? 0, latest[key] ?? 0)
    return session.expectVaultKey(id, revision, seen[VAULT_KEY + id], remote.vaults.get(id))
  }
  return new Set(session.vaultIds().filter(hasNewestKey))
}

/**
 * Compares an answer with what this device has seen, and remembers what is new in it. Returns how many records are
 * missing or older than seen before, whether the sharing keys that the person has confirmed are among them, and whether
 * there is a vault whose newest key doesn't open.
 *
 * A dishonest server can name the newest revision of a record in its feed and still hand out an old record last. The
 * person then sees the old one, so the revision of the record that is shown counts. A vault for which nothing can be sealed
 * also counts.
 */
export function compareWithSeen(
  session: VaultSession,
  {
    seen,
    changes,
    remote,
    vaultsToSealFor,
    items,
    keyStates,
  }: Answer & {
    vaultsToSealFor: ReadonlySet<string>
    /** The items that the session could open. */
    items: readonly DecryptedItem[]
    keyStates: ReadonlyMap<string, ItemKeyState>
  },
) {
  const sharing = sharingRevisions(items, seen)
  const latest: Record<string, number> = Object.assign(latestRevisions(changes), sharing)
  const shown = Object.assign(shownRevisions(remote), sharing)
  // The feed doesn't name these. A vault whose key isn't the remembered one counts through its record.
  for (const key of Object.keys(seen)) if (key.startsWith(VAULT_KEY)) shown[key] = seen[key]!
  const newest = (key: string) => Math.max(seen[key] ?? 0, latest[key] ?? 0)

  const closed = [...remote.vaults.values()].filter(({ id, deleted }) => !deleted && !vaultsToSealFor.has(id))
  for (const { id } of closed) delete shown[watermarkKey('vault', id)]

  const stale = new Set<string>()
  for (const key of [...Object.keys(seen), ...Object.keys(latest)]) {
    const revision = shown[key]
    if (!Number.isSafeInteger(revision) || revision! < newest(key)) stale.add(key)
  }
  for (const { record } of items) {
    const key = watermarkKey('item', record.id)
    const state = keyStates.get(record.id)
    if (state === 'older') {
      stale.add(key)
      // Otherwise the newest version would look older once the server shows it again.
      delete latest[key]
    }
    // The item may have been taken back from somebody since.
    if (state === 'doubtful' || (stale.has(key) && state !== 'known')) session.distrustItemKey(record)
  }
  const staleItems = items.filter(({ record }) => stale.has(watermarkKey('item', record.id)))

  for (const id of vaultsToSealFor) latest[VAULT_KEY + id] = session.vaultKeyNumber(id)
  // Only what the answer holds: another tab may have forgotten meanwhile what was seen before.
  rememberSeen(session.userId, latest)
  return {
    staleRecords: stale.size,
    arePinsStale: stale.has(CONFIRMED_KEYS) || staleItems.some(({ payload }) => payload.type === RECIPIENT_PINS_TYPE),
    isKeyUnreadable: closed.some((vault) => !session.holdsKeyOf(vault)),
  }
}

const KEY_UNREADABLE =
  "The newest key of a vault can't be opened. Nothing can be saved there until you accept this server's data: the vault then gets a new key."

export function staleWarning({ staleRecords, isKeyUnreadable }: ReturnType<typeof compareWithSeen>): string {
  if (staleRecords === 0) return ''
  const records = `${staleRecords} ${staleRecords === 1 ? 'record' : 'records'}`
  const warning = `The sync server returned older data than this device has already seen (${records}). Do not trust recent changes until this is resolved.`
  return isKeyUnreadable ? `${warning} ${KEY_UNREADABLE}` : warning
}
