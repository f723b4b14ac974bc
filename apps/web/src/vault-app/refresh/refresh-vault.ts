/**
 * Reading the vault anew: the whole change feed, compared with what this device has seen, and its items opened.
 *
 * The refreshes of a session run one after another, and what the server takes from this device meanwhile stays on
 * screen: a newer picture never gives way to an older answer. What stays the same is not opened again. All of that hangs
 * on the session, and a lock drops it.
 */
import {
  type DecryptedItem,
  nextTurn,
  reduceSyncChanges,
  type SyncState,
  type VaultSession,
  writtenRevisions,
} from '@orvane-tavra/web-core'
import type { ItemRecord } from '@orvane-tavra/web-core/records'
import { type App, update, updateOpen } from '../app.ts'
import { heldSession } from '../held-session.ts'
import { LockedMeanwhile, stepsOf } from '../steps.ts'
import { countStaleRecords, staleWarning } from './freshness.ts'
import { oneAtATime } from './one-at-a-time.ts'
import { openItems } from './open-items.ts'
import { refreshPendingCounts } from './refresh-pending-counts.ts'
import { resealItems } from './reseal-items.ts'
import { show, type Writes } from './show.ts'

interface Refreshed {
  nextRemote: SyncState
  decrypted: readonly DecryptedItem[]
}

const pictures = new WeakMap<VaultSession, ReturnType<typeof createPicture>>()

export async function refreshVault(app: App): Promise<Refreshed> {
  return pictureOf(app).refresh()
}

/** Shows items that the server has just taken from this device, until a refresh brings them. */
export async function showWritten(app: App, records: readonly ItemRecord[]): Promise<void> {
  return pictureOf(app).showWritten(records)
}

/** Reads the records without opening them, for a vault that is still locked. */
export async function readRemoteState(app: App): Promise<SyncState> {
  const { changes } = await stepsOf(app)(app.api.sync())
  const remote = reduceSyncChanges({}, changes)
  update(app, { remote })
  return remote
}

function pictureOf(app: App) {
  const session = heldSession(app)
  const picture = pictures.get(session) ?? createPicture(app, session)
  pictures.set(session, picture)
  return picture
}

function createPicture(app: App, session: VaultSession) {
  /** The items on screen. What a refresh brings just as it is there isn't opened again. */
  let shown: DecryptedItem[] = []
  /** What the server has taken since the feed was last asked for; null for a deleted item. */
  const written: Writes = new Map()
  /** The revisions of everything that the server has taken from this session. It must not serve older ones again. */
  const taken: Record<string, number> = {}
  app.api.onTaken = (write) => Object.assign(taken, writtenRevisions(write))

  const refresh = oneAtATime(async (): Promise<Refreshed> => {
    // A lock may have come before its turn.
    if (app.unlocked?.session !== session) throw new LockedMeanwhile()
    const step = stepsOf(app)
    const writtenBefore = [...written]
    const takenBefore = { ...taken }
    const { changes } = await step(app.api.sync())
    const remote = reduceSyncChanges({}, changes)
    for (const [id, item] of writtenBefore) {
      // Should the server have forgotten an edit, then it stays on screen.
      const isThere = !item || (remote.items.get(id)?.revision ?? 0) >= item.record.revision
      // This device may have written the item once more since.
      if (isThere && written.get(id)?.record.revision === item?.record.revision) written.delete(id)
    }
    // By the id that the key bundle is sealed with: with another one, the server would find a device that has seen nothing.
    const warning = staleWarning(countStaleRecords(session.userId, changes, remote, takenBefore))
    if (warning !== app.state.get().open.staleWarning) updateOpen(app, { staleWarning: warning })
    // Ten thousand records take a while to go through, and the page must answer meanwhile.
    await step(nextTurn())

    // Every version: an item may still be sealed under a key that its vault no longer uses.
    const vaultRecords = changes.flatMap((change) => (change.entityType === 'vault' ? change.record : []))
    await step(session.takeVaultRecords(vaultRecords))
    const opened = await step(openItems(session, remote, shown))
    await step(nextTurn())
    shown = show(app, remote, opened, written)

    const items = await step(resealItems(app, session, opened.items))
    if (items !== opened.items) shown = show(app, remote, { ...opened, items }, written)
    void refreshPendingCounts(app)
    const { remote: nextRemote, open } = app.state.get()
    return { nextRemote, decrypted: open.items }
  })

  async function showWritten(records: readonly ItemRecord[]) {
    const step = stepsOf(app)
    for (const record of records) {
      written.set(record.id, record.deleted ? null : { record, payload: await step(session.decryptItem(record)) })
    }
    const { remote, open } = app.state.get()
    shown = show(app, remote, open, written)
  }

  return { refresh, showWritten }
}
