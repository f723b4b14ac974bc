/*
 * Finishes a sign-in that waits for a second code, then goes on with what was typed before it: a
 * password opens the vault, a Recovery Key resets it. The place in the app's state carries the
 * email, the challenge token and that secret from one screen to the next.
 */
import { discardSignIn } from '../account/signed-in-session.ts'
import { type App, addNotice, update } from '../app.ts'
import { explainFailure, runFlow } from '../steps.ts'
import { resetWithRecoveryKey } from './recover-vault.ts'
import { openSignedInVault, refusedWith } from './sign-in-flow.ts'

const REFUSED = 'That code is incorrect or the sign-in has expired.'
const RECOVERY_CODE_USED =
  'You signed in with a recovery code, and that code is used up now. If your authenticator is gone for good, act while you have codes left: download an encrypted backup, delete this vault, sign up again and restore the backup.'

/** Completes a sign-in with its code. The password or Recovery Key that was typed before is then forgotten. */
export function submitTwoStepCode(app: App, code: string): Promise<void> {
  return runFlow(app, async (step) => {
    const { place } = app.state.get()
    if (place.view !== 'two-step-signin') return
    const { email, challengeToken, secret } = place
    // An accepted code clears the secret, so submitting again from the same place ends here.
    if (!secret) throw new Error(REFUSED)

    // Authenticators show their codes with a space in the middle.
    const typed = code.replace(/\s/g, '')
    const accounts = await step(app.loadAccounts())
    const session = await explainFailure(
      step(accounts.finishTwoFactor(challengeToken, typed), discardSignIn(app)),
      refusedWith(REFUSED),
    )
    // With the spaces gone, '123 456' is six digits and adds no notice. Anything else that was
    // accepted is taken for a recovery code.
    if (!/^\d{6}$/.test(typed)) addNotice(app, RECOVERY_CODE_USED)
    // Cleared only after success, so a refused code can be typed again. The local `secret` still
    // serves the lines below.
    update(app, { place: { ...place, secret: null } })
    if ('password' in secret) return openSignedInVault(app, step, session, email, secret.password)
    await resetWithRecoveryKey(app, step, session, email, secret.recoveryKey, secret.newPassword)
  })
}
