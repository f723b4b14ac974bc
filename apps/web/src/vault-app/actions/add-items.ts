import {
  type ItemPayload,
  importItems as importAll,
  openEncryptedBackup,
  restoreBackupItems,
} from '@orvane-tavra/web-core'
import { type App, LockedMeanwhile, stepsOf } from '../app.ts'
import { heldSession } from '../refresh/held-session.ts'
import { refreshAfterWrite } from './refresh-after-write.ts'
import { whatHappened } from './what-happened.ts'

/** Told after every item how many of all are saved. */
export type OnProgress = (saved: number, total: number) => void

/** Saves what was read from another password manager's export. */
export async function importItems(app: App, payloads: ItemPayload[], onProgress?: OnProgress): Promise<void> {
  await addItems(app, importAll, payloads, onProgress)
}

/** Adds the items of a backup beside those that are there, and answers how many. */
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

/** What was saved before a failure stays. So it is shown in every case, and the failure says how far it came. */
async function addItems(
  app: App,
  save: typeof restoreBackupItems,
  items: ItemPayload[],
  onProgress: OnProgress | undefined,
): Promise<number> {
  const session = heldSession(app)
  const step = stepsOf(app)
  const total = items.length
  let saved = 0
  const onSaved = () => {
    saved++
    onProgress?.(saved, total)
  }
  const failure = await step(save({ api: app.api, session, items, onSaved })).then(
    () => null,
    (error) => {
      if (error instanceof LockedMeanwhile) throw error
      return new Error(`Saved ${saved} of ${total} items, then ${whatHappened(error)}`, { cause: error })
    },
  )
  await refreshAfterWrite(app, step)
  if (failure) throw failure
  return saved
}
