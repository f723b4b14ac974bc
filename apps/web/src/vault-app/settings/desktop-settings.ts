import { type ServerChoice, validateServerUrl } from '@orvane-tavra/desktop-bridge'
import { inTime, SOON_MS } from '../../lib/in-time.ts'
import { sentenceOf } from '../../lib/sentence-of.ts'
import { type App, update } from '../app.ts'
import { lockVault } from '../lock-vault.ts'

/** Changes to another server and loads the page again. This locks the vault, but the lock doesn't stop the change. */
export async function changeServer(app: App, choice: ServerChoice): Promise<void> {
  // The desktop checks the address too, but by then the vault would be locked for a mistake in typing.
  if (app.unlocked && choice.mode === 'remote') validateServerUrl(choice.url)
  if (app.unlocked || app.api.token) {
    const signedOut = signOutInTime(app)
    lockVault(app)
    await signedOut
  }
  update(app, { error: '' })
  try {
    await app.desktop?.setServerChoice(choice)
    app.reload()
  } catch (error) {
    update(app, { error: sentenceOf(error) })
  }
}

/** The lock does this too, but doesn't wait. After the change the new server would get the token of the old one. */
async function signOutInTime(app: App): Promise<void> {
  const { token } = app.api
  if (!token || app.state.get().mode !== 'accounts') return
  app.api.token = null
  const signedOut = app.loadAccounts().then((accounts) => accounts.logout(token))
  await inTime(signedOut, SOON_MS).catch(() => {})
}

/** The desktop locks after this time. A browser has no such timer. */
export async function setAutoLockSeconds(app: App, seconds: number): Promise<void> {
  await app.desktop?.setIdleSeconds(seconds)
  update(app, { autoLockSeconds: seconds })
}
