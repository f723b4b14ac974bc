import { type App, update } from '../../app.ts'
import { explainFailure, runFlow } from '../../steps.ts'
import { discardSignIn } from '../signed-in-session.ts'
import { resetWithRecoveryKey } from './recover-vault.ts'
import { openSignedInVault, refusedWith } from './sign-in-flow.ts'

const REFUSED = 'That code is incorrect or the sign-in has expired.'

/** Completes a sign-in with its code. The password or Recovery Key that was typed before is then forgotten. */
export function submitTwoStepCode(app: App, code: string): Promise<void> {
  return runFlow(app, async (step) => {
    const { place } = app.state.get()
    if (place.view !== 'two-step-signin') return
    const { email, challengeToken, secret } = place
    if (!secret) throw new Error(REFUSED)

    const accounts = await step(app.loadAccounts())
    const session = await explainFailure(
      // Authenticators show their codes with a space in the middle.
      step(accounts.finishTwoFactor(challengeToken, code.replace(/\s/g, '')), discardSignIn(app)),
      refusedWith(REFUSED),
    )
    update(app, { place: { ...place, secret: null } })
    if ('password' in secret) return openSignedInVault(app, step, session, email, secret.password)
    await resetWithRecoveryKey(app, step, session, email, secret.recoveryKey, secret.newPassword)
  })
}
