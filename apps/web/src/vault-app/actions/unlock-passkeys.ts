/** The passkeys that open the vault. They lie in the key bundle, which is replaced as a whole. */
import { enrolPasskey } from '@orvane-tavra/web-core'
import type { KeyBundle } from '@orvane-tavra/web-core/records'
import { type App, stepsOf, update } from '../app.ts'
import { currentKeyBundle } from '../flows/new-secrets.ts'
import { heldSession } from '../refresh/held-session.ts'
import { refreshAfterWrite } from './refresh-after-write.ts'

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

/**
 * Applies `change` to the whole bundle and stores the result. The step order is the rule here: the
 * app's own state follows only once the server has accepted.
 */
async function replaceKeyBundle(app: App, done: string, change: (keyBundle: KeyBundle) => Promise<KeyBundle>) {
  const keyBundle = currentKeyBundle(app)
  const step = stepsOf(app)
  const next = await step(change(keyBundle))
  // The revision is that of the bundle that `change` started from, so the server can refuse a
  // write based on an outdated one. A refusal rejects here, and the state below stays as it was.
  await step(app.api.putKeyBundle(next, keyBundle.revision))
  // The new bundle is shown at once, before the refresh brings the rest.
  update(app, { remote: { ...app.state.get().remote, keyBundle: next } })
  await refreshAfterWrite(app, step, done)
}
