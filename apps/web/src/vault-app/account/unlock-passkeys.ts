/** The passkeys that open the vault. They lie in the key bundle, which is replaced as a whole. */
import { enrolPasskey, isRevisionConflict } from '@orvane-tavra/web-core'
import type { KeyBundle } from '@orvane-tavra/web-core/records'
import { type App, update } from '../app.ts'
import { heldSession } from '../held-session.ts'
import { stepsOf } from '../steps.ts'
import { refreshAfterWrite } from '../sync/refresh-after-write.ts'
import { refreshVault } from '../sync/refresh-vault.ts'
import { currentKeyBundle } from './new-secrets.ts'

const CHANGED_MEANWHILE =
  'Your password or passkeys have changed meanwhile. Look at the list again, then try once more.'

export async function addUnlockPasskey(app: App, label: string): Promise<void> {
  const session = heldSession(app)
  await replaceKeyBundle(app, 'Passkey added.', (keyBundle) => enrolPasskey({ session, keyBundle, label }))
}

export async function removeUnlockPasskey(app: App, credentialId: string): Promise<void> {
  const session = heldSession(app)
  await replaceKeyBundle(app, 'Passkey removed.', async (keyBundle) =>
    session.removePasskeyUnlock(keyBundle, credentialId),
  )
}

async function replaceKeyBundle(app: App, done: string, change: (keyBundle: KeyBundle) => Promise<KeyBundle>) {
  const keyBundle = currentKeyBundle(app)
  const step = stepsOf(app)
  const next = await step(change(keyBundle))
  try {
    await step(app.api.putKeyBundle(next, keyBundle.revision))
  } catch (error) {
    if (!isRevisionConflict(error)) throw error
    // Another device has changed the key bundle, or the answer to this device's last change was lost.
    await step(refreshVault(app))
    throw new Error(CHANGED_MEANWHILE, { cause: error })
  }
  update(app, { remote: { ...app.state.get().remote, keyBundle: next } })
  await refreshAfterWrite(app, step, done)
}
