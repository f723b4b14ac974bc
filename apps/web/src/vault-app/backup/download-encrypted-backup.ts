import { itemCount } from '@orvane-tavra/tavra-ui'
import { createEncryptedBackup } from '@orvane-tavra/web-core'
import { downloadFile } from '../../lib/download-file.ts'
import { type App, updateOpen } from '../app.ts'
import { heldSession } from '../held-session.ts'
import { stepsOf } from '../steps.ts'

/** Offers the whole vault as one file, sealed under a password of its own. Returns how many items are in it. */
export async function downloadEncryptedBackup(app: App, password: string): Promise<number> {
  const session = heldSession(app)
  // The server's list holds only the owner's items. A dishonest one could mix in what others share, which would open too.
  const ownVaultIds = new Set(session.vaultIds())
  const records = [...app.state.get().remote.items.values()].filter(({ vaultId }) => ownVaultIds.has(vaultId))
  const backup = await stepsOf(app)(createEncryptedBackup(session, records, password))
  const today = new Date().toISOString().slice(0, 10)
  downloadFile(`orvane-tavra-backup-${today}.json`, JSON.stringify(backup.file, null, 2), 'application/json')
  if (backup.unreadableCount > 0) {
    const lost = itemCount(backup.unreadableCount)
    updateOpen(app, { notice: `The backup lacks ${lost} that can't be opened on this device.` })
  }
  return backup.itemCount
}
