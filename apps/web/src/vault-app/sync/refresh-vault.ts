/**
 * A refresh reads the whole change feed, compares it with what this device has seen before, and opens the items.
 *
 * The refreshes of a session run one after another. What this device writes meanwhile stays on screen, although the
 * feed was read before. Items that have not changed aren't opened again. Everything that a refresh remembers belongs to
 * the session, and a lock drops it.
 */
import {
  type DecryptedItem,
  nextTurn,
  reduceSyncChanges,
  type SyncState,
  type VaultSession,
  type VaultWrite,
  writtenRevisions,
} from '@orvane-tavra/web-core'
import type { ItemRecord } from '@orvane-tavra/web-core/records'
import { type App, update, updateOpen } from '../app.ts'
import { heldSession } from '../held-session.ts'
import { LockedMeanwhile, stepsOf } from '../steps.ts'
import { compareWithSeen, findVaultsToSealFor, rememberSeen, shownRevisions, staleWarning } from './freshness.ts'
import { followItemKeys, readItemKeys, rememberNewKey } from './item-keys.ts'
import { oneAtATime } from './one-at-a-time.ts'
import { openItems } from './open-items.ts'
import { readRecords } from './read-records.ts'
import { refreshPendingCounts } from './refresh-pending-counts.ts'
import { resealItems } from './reseal-items.ts'
import { showItems, type Writes } from './show-items.ts'

interface Refreshed {
  nextRemote: SyncState
  decrypted: readonly DecryptedItem[]
}

const refreshers = new WeakMap<VaultSession, ReturnType<typeof createRefresher>>()

export async function refreshVault(app: App): Promise<Refreshed> {
  return refresherOf(app).refresh()
}

/** Shows items that this device has just stored on the server, until a refresh brings them. */
export async function showWritten(app: App, records: readonly ItemRecord[]): Promise<void> {
  return refresherOf(app).showWritten(records)
}

/** Reads the records without opening them, for a vault that is still locked. */
export async function readRemoteState(app: App): Promise<SyncState> {
  const { changes } = await stepsOf(app)(app.api.sync())
  const remote = reduceSyncChanges({}, changes)
  update(app, { remote })
  return remote
}

function refresherOf(app: App) {
  const session = heldSession(app)
  const refresher = refreshers.get(session) ?? createRefresher(app, session)
  refreshers.set(session, refresher)
  return refresher
}

function createRefresher(app: App, session: VaultSession) {
  /** The items on screen. A refresh opens only those whose records have changed. */
  let shown: DecryptedItem[] = []
  /** The items that this device has stored since the feed was last read; null for a deleted item. */
  const written: Writes = new Map()
  /**
   * The revisions that the server has accepted since the feed was last read, and at first those that it showed before
   * the unlock. It must not serve older ones.
   */
  let taken = shownRevisions(app.state.get().remote)
  app.api.onTaken = (write: VaultWrite) => {
    Object.assign(taken, writtenRevisions(write))
    const item = write.plan?.item
    if (!item || item.deleted) return
    // An item that was taken back has a new key, and the page may be closed before the next refresh.
    rememberNewKey(session.userId, item)
  }

  // Other accounts can make these lists megabytes long, and the person may save again before they have arrived.
  const refreshCounts = oneAtATime(async () => {
    if (app.unlocked?.session === session) await refreshPendingCounts(app)
  })

  const refresh = oneAtATime(async (): Promise<Refreshed> => {
    // The vault may have been locked while this refresh waited for its turn.
    if (app.unlocked?.session !== session) throw new LockedMeanwhile()
    const step = stepsOf(app)
    const writtenBefore = [...written]
    // `session.userId` is sealed into the key bundle. If the server chose the id, it could choose one for which this
    // device remembers nothing, and serve old records without a warning.
    const seen = rememberSeen(session.userId, taken)
    taken = {}
    const itemKeys = readItemKeys(session.userId)
    const { changes, remote } = await step(readRecords(app, session))
    for (const [id, item] of writtenBefore) {
      // If the server has lost an edit, the edit stays on screen.
      const isThere = !item || (remote.items.get(id)?.revision ?? 0) >= item.record.revision
      // This device may have written the item once more since.
      if (isThere && written.get(id)?.record.revision === item?.record.revision) written.delete(id)
    }
    // Ten thousand records take a while to go through, and the page must react to the person meanwhile.
    await step(nextTurn())

    const answer = { seen, itemKeys, changes, remote }
    const vaultsToSealFor = findVaultsToSealFor(session, answer)
    const opened = await step(openItems(session, remote, shown))
    const keyStates = await step(followItemKeys(session, answer, vaultsToSealFor, opened.items))
    const compared = compareWithSeen(session, { ...answer, vaultsToSealFor, items: opened.items, keyStates })
    const { arePinsStale } = compared
    const warning = staleWarning(compared)
    const { open: before } = app.state.get()
    if (warning !== before.staleWarning || arePinsStale !== before.arePinsStale) {
      updateOpen(app, { staleWarning: warning, arePinsStale })
    }
    await step(nextTurn())
    shown = showItems(app, remote, opened, written)

    // Sealing an old item again would give it the revision of the newer one that is missing, and end the warning.
    const items = warning ? opened.items : await step(resealItems(app, session, opened.items))
    if (items !== opened.items) shown = showItems(app, remote, { ...opened, items }, written)
    void refreshCounts()
    const { remote: nextRemote, open } = app.state.get()
    return { nextRemote, decrypted: open.items }
  })

  async function showWritten(records: readonly ItemRecord[]) {
    const step = stepsOf(app)
    for (const record of records) {
      written.set(record.id, record.deleted ? null : { record, payload: await step(session.decryptItem(record)) })
    }
    const { remote, open } = app.state.get()
    shown = showItems(app, remote, open, written)
  }

  return { refresh, showWritten }
}
