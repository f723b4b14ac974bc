/*
 * Replaces the Recovery Key of an open vault: it settles any earlier change, has the session make
 * a new key, registers it, shows it and then reloads the vault. Showing comes before the reload,
 * so a failed reload can't keep the key from its owner.
 */
import { sentenceOf } from '../../lib/sentence-of.ts'
import { type App, runFlow, type Step, stepsOf, worded } from '../app.ts'
import { codeOf } from '../connection.ts'
import { heldSession } from '../refresh/held-session.ts'
import { enterVault, reloadVault } from './after-unlock/load-unlocked-vault.ts'
import { currentKeyBundle, registerNewSecrets, settleNewSecrets } from './new-secrets.ts'

/** Makes a new Recovery Key and shows it. From then on the old one opens nothing. */
export async function replaceRecoveryKey(app: App): Promise<void> {
  await worded(registerRecoveryKey(app, stepsOf(app)), refusal)
  enterVault(app)
  await runFlow(app, (step) => reloadVault(app, step))
}

async function registerRecoveryKey(app: App, step: Step): Promise<void> {
  const session = heldSession(app)
  const earlier = await settleNewSecrets(app, step)
  // An earlier key is in force but was not shown yet, so that one is shown and no further key is
  // made.
  if (earlier?.recoveryKey) return
  // Comes after settling, which may have brought in a newer key bundle. From revision 4 this makes
  // revision 5, and the server is asked to replace 4.
  const { recoveryCode: recoveryKey, keyBundle } = await step(session.regenerateRecoveryKey(currentKeyBundle(app)))
  await registerNewSecrets(app, step, { recoveryKey, keyBundle })
}

function refusal(error: unknown): string {
  return codeOf(error) === 'reauth_required'
    ? 'For your safety, lock and sign in again, then replace the Recovery Key within 10 minutes.'
    : sentenceOf(error)
}
