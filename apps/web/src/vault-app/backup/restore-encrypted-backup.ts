import { openEncryptedBackup, restoreBackupItems } from '@orvane-tavra/web-core'
import type { App } from '../app.ts'
import { heldSession } from '../held-session.ts'
import { addItems, type OnProgress } from '../items/add-items.ts'
import { stepsOf } from '../steps.ts'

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
