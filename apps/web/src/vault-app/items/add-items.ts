/**
 * Many items at once, from another password manager's export or from a backup.
 *
 * This takes a while. The person may go elsewhere meanwhile, and a notice then tells them how it ended. The items that
 * were saved before a failure or a lock stay. A second import has to wait for the first: most often it would add the
 * same items once more.
 */
import { itemCount } from '@orvane-tavra/tavra-ui'
import {
  type ItemPayload,
  importItems as importAll,
  missingItems,
  type restoreBackupItems,
  type VaultSession,
} from '@orvane-tavra/web-core'
import { readStored, writeStored } from '../../lib/browser-storage.ts'
import { PANELS } from '../../lib/places.ts'
import { sentenceOf } from '../../lib/sentence-of.ts'
import { type App, addNotice, updateOpen } from '../app.ts'
import { whatHappened } from '../connection.ts'
import { heldSession } from '../held-session.ts'
import { explainFailure, LockedMeanwhile, stepsOf } from '../steps.ts'
import { refreshAfterWrite } from '../sync/refresh-after-write.ts'
import { refreshVault } from '../sync/refresh-vault.ts'

/** Called after every saved item. */
export type OnProgress = (saved: number, total: number) => void

interface Run {
  saved: number
  readonly total: number
}

const runs = new WeakMap<VaultSession, Run>()

/** The runs that a lock has stopped, by the user's id. */
const stoppedRuns = new Map<string, Run>()

/** Where the tab keeps how far a run came that ended with its page. */
const storageKey = (userId: string) => `orvane-tavra:stopped-run:${userId}`

/** Saves what was read from another password manager's export. */
export async function importItems(app: App, payloads: ItemPayload[], onProgress?: OnProgress): Promise<void> {
  await addItems(app, importAll, payloads, onProgress)
}

/** Returns the payloads that the vault lacks. It has some of them when an earlier import of the same file broke off. */
export async function findMissing(app: App, payloads: ItemPayload[]): Promise<ItemPayload[]> {
  await explainFailure(stepsOf(app)(refreshVault(app)), sentenceOf)
  const held = app.state.get().open.items.map(({ payload }) => payload)
  return missingItems(payloads, held)
}

/** Called when the page goes away, and with it the run that is under way. */
export function rememberStoppedRun({ unlocked, api }: App): void {
  const run = unlocked && runs.get(unlocked.session)
  if (run && run.saved < run.total) writeStored('session', storageKey(api.userId), progressOf(run))
}

/** If a lock or the end of the page has stopped a run, says after the next unlock how many items were saved. */
export function tellStoppedRun(app: App): void {
  const { userId } = app.api
  const run = stoppedRuns.get(userId)
  const progress = run ? progressOf(run) : readStored('session', storageKey(userId))
  if (!progress) return
  stoppedRuns.delete(userId)
  writeStored('session', storageKey(userId), null)
  const end = run ? 'the vault was locked' : 'its page was closed'
  addNotice(app, `Your import or restore stopped when ${end}: ${progress} items were saved.`)
}

const progressOf = ({ saved, total }: Run) => `${saved} of ${total}`

/** `save` stores the items one after the other. Returns how many it has added. */
export async function addItems(
  app: App,
  save: typeof restoreBackupItems,
  items: ItemPayload[],
  onProgress: OnProgress | undefined,
): Promise<number> {
  const { api } = app
  const { userId } = api
  const session = heldSession(app)
  const earlier = runs.get(session)
  if (earlier) {
    const progress = `${progressOf(earlier)} items are saved`
    throw new Error(`Another import or restore is still under way: ${progress}. Try again when it has ended.`)
  }

  const run: Run = { saved: 0, total: items.length }
  runs.set(session, run)
  updateOpen(app, { isAddingItems: true })
  const step = stepsOf(app)
  const importScreen = watchImportScreen(app)
  const onSaved = () => {
    run.saved++
    onProgress?.(run.saved, run.total)
  }
  try {
    // This may take long, and until the next refresh the page doesn't know whether the server still has the vault's key.
    const saving = refreshVault(app).then(() => save({ api, session, items, onSaved }))
    const failure = await step(saving).then(
      () => null,
      (error) => {
        if (error instanceof LockedMeanwhile) throw error
        return new Error(`Saved ${run.saved} of ${run.total} items, then ${whatHappened(error)}`, { cause: error })
      },
    )
    const outcome = failure?.message ?? `${itemCount(run.saved)} saved and encrypted.`
    const isRefreshed = await refreshAfterWrite(app, step, outcome)
    updateOpen(app, { isAddingItems: false })
    if (isRefreshed && !importScreen.isOpen()) updateOpen(app, { notice: outcome })
    if (failure) throw failure
    return run.saved
  } catch (error) {
    if (error instanceof LockedMeanwhile) stoppedRuns.set(userId, run)
    throw error
  } finally {
    importScreen.stop()
    runs.delete(session)
  }
}

/**
 * Watches whether the import screen stays open. If it does, it says itself how its run ended. The settings, where a
 * backup is restored, may show another section by then. So a restore always ends with a notice.
 */
function watchImportScreen({ state }: App) {
  const isThere = () => state.get().open.panel === PANELS.import
  let isOpen = isThere()
  const stop = state.subscribe(() => {
    isOpen &&= isThere()
  })
  return { isOpen: () => isOpen, stop }
}
