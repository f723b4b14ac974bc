import { sentenceOf } from '../../lib/sentence-of.ts'
import type { App } from '../app.ts'
import { codeOf } from '../connection.ts'
import { enterVault } from '../entry/load-unlocked-vault.ts'
import { heldSession } from '../held-session.ts'
import { explainFailure, type Step, stepsOf } from '../steps.ts'
import { refreshAfterWrite } from '../sync/refresh-after-write.ts'
import { currentKeyBundle, newestKeyBundle, registerNewSecrets, settleNewSecrets } from './new-secrets.ts'
import { writeRecoveryKeyNote } from './recovery-key-note.ts'
import { mustSignInAfresh, signInAfresh } from './sign-in-afresh.ts'
import { recoveryKeyState } from './unconfirmed-recovery-key.ts'

/**
 * Makes a new Recovery Key and shows it. From then on the old one opens nothing.
 *
 * Always asks for the vault password first. Otherwise somebody who finds the page unlocked could take over the account
 * with the new key.
 *
 * A person who has begun to write an item meanwhile isn't pulled away from it. A banner leads to the new key once they
 * are done.
 */
export async function replaceRecoveryKey(app: App): Promise<void> {
  const step = stepsOf(app)
  await explainFailure(registerRecoveryKey(app, step), refusal)
  const hasBanner = recoveryKeyState(currentKeyBundle(app)) === 'unconfirmed'
  if (!hasBanner || !app.state.get().open.isUnsaved) enterVault(app)
  await refreshAfterWrite(app, step, 'Recovery Key replaced.')
  await writeRecoveryKeyNote(app, step)
}

async function registerRecoveryKey(app: App, step: Step): Promise<void> {
  const session = heldSession(app)
  const password = await step(app.passwordPrompt.ask())
  const earlier = await settleNewSecrets(app, step)
  if (earlier?.recoveryKey) return
  if (await mustSignInAfresh(app, step)) await signInAfresh(app, step, password)
  const keyBundleBefore = await newestKeyBundle(app, step)
  // A session without raw keys asks for the password next, and nobody should have to type it twice.
  const reunlock = app.unlocked?.reunlock
  reunlock?.arm(password)
  const replacing = session.regenerateRecoveryKey(keyBundleBefore).finally(() => reunlock?.disarm())
  const { recoveryCode: recoveryKey, keyBundle } = await step(replacing)
  await registerNewSecrets(app, step, { recoveryKey, keyBundle })
}

function refusal(error: unknown): string {
  return codeOf(error) === 'reauth_required'
    ? 'For your safety, lock and sign in again, then replace the Recovery Key within 10 minutes.'
    : sentenceOf(error)
}
