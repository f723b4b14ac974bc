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
  openEncryptedBackup,
  restoreBackupItems,
  type VaultSession,
} from '@orvane-tavra/web-core'
import { PANELS } from '../../lib/places.ts'
import { type App, updateOpen } from '../app.ts'
import { heldSession } from '../held-session.ts'
import { refreshAfterWrite } from '../refresh/refresh-after-write.ts'
import { LockedMeanwhile, stepsOf } from '../steps.ts'
import { whatHappened } from '../what-happened.ts'

/** Called after every saved item. */
type OnProgress = (saved: number, total: number) => void

interface Run {
  saved: number
  readonly total: number
}

const runs = new WeakMap<VaultSession, Run>()

/** The runs that a lock has stopped, by the user's id. */
const stoppedRuns = new Map<string, Run>()

/** Saves what was read from another password manager's export. */
export async function importItems(app: App, payloads: ItemPayload[], onProgress?: OnProgress): Promise<void> {
  await addItems(app, importAll, payloads, onProgress)
}

/** Adds the items of a backup to those that are there already. Returns how many it has added. */
export async function restoreEncryptedBackup(
  app: App,
  fileText: string,
  password: string,
  onProgress?: OnProgress,
): Promise<number> {
  heldSession(app)
  const { items } = await stepsOf(app)(openEncryptedBackup(fileText, password))
  return addItems(app, restoreBackupItems, items, onProgress)
}

/** If a lock has stopped a run, says after the next unlock how many items were saved. */
export function tellStoppedRun(app: App): void {
  const { userId } = app.api
  const run = stoppedRuns.get(userId)
  stoppedRuns.delete(userId)
  if (!run) return
  const progress = `${run.saved} of ${run.total} items were saved`
  updateOpen(app, { notice: `Your import or restore stopped when the vault was locked: ${progress}.` })
}

async function addItems(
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
    const progress = `${earlier.saved} of ${earlier.total} items are saved`
    throw new Error(`Another import or restore is still under way: ${progress}. Try again when it has ended.`)
  }

  const run: Run = { saved: 0, total: items.length }
  runs.set(session, run)
  const step = stepsOf(app)
  const importScreen = watchImportScreen(app)
  const onSaved = () => {
    run.saved++
    onProgress?.(run.saved, run.total)
  }
  try {
    const failure = await step(save({ api, session, items, onSaved })).then(
      () => null,
      (error) => {
        if (error instanceof LockedMeanwhile) throw error
        return new Error(`Saved ${run.saved} of ${run.total} items, then ${whatHappened(error)}`, { cause: error })
      },
    )
    const outcome = failure?.message ?? `${itemCount(run.saved)} saved and encrypted.`
    const isRefreshed = await refreshAfterWrite(app, step, outcome)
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
