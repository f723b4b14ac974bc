import type { ServerChoice } from '@orvane-tavra/desktop-bridge'
import { sentenceOf } from '../../lib/sentence-of.ts'
import { type App, update } from '../app.ts'
import { lockVault } from '../lock-vault.ts'

/** Changes to another server and loads the page again. This locks the vault, but the lock doesn't stop the change. */
export async function changeServer(app: App, choice: ServerChoice): Promise<void> {
  if (app.unlocked || app.api.token) lockVault(app)
  update(app, { error: '' })
  try {
    await app.desktop?.setServerChoice(choice)
    app.reload()
  } catch (error) {
    update(app, { error: sentenceOf(error) })
  }
}

/** The desktop locks after this time. A browser has no such timer. */
export async function setAutoLockSeconds(app: App, seconds: number): Promise<void> {
  await app.desktop?.setIdleSeconds(seconds)
  update(app, { autoLockSeconds: seconds })
}
