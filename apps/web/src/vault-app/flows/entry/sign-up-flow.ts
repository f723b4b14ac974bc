/*
 * Signs a person up in two calls: the first has a code sent, the second trades that code and a
 * password for an account and makes its vault. The session is stored before the vault is made, so
 * a failure after that leads to the sign-in and not back to the code.
 */
import { sentenceOf } from '../../../lib/sentence-of.ts'
import { type App, update } from '../../app.ts'
import { codeOf } from '../../connection.ts'
import { LockedMeanwhile, runFlow } from '../../steps.ts'
import { discardSignIn, storeSignedInSession } from '../signed-in-session.ts'
import { makeVault } from './create-new-vault.ts'

/** Returns whether the code was sent. */
export async function sendSignupCode(app: App, email: string): Promise<boolean> {
  const sent = await runFlow(
    app,
    async (step) => {
      const accounts = await step(app.loadAccounts())
      return step(accounts.startSignup(email))
    },
    (error) =>
      codeOf(error) === 'rate_limited' ? 'Too many codes requested. Wait a while and try again.' : sentenceOf(error),
  )
  // A failed flow comes back as undefined, so success rests on `startSignup` answering with a
  // value.
  return sent !== undefined
}

export function completeSignup(
  app: App,
  { email, code, password }: { email: string; code: string; password: string },
): Promise<void> {
  return runFlow(app, async (step) => {
    const accounts = await step(app.loadAccounts())
    const session = await step(accounts.finishSignup({ email, code, password }), discardSignIn(app))
    storeSignedInSession(app, session, email)
    try {
      await makeVault(app, step, password)
    } catch (error) {
      // The account exists by now, and its code can't be used again. The next sign-in makes the vault.
      const isWaiting = !(error instanceof LockedMeanwhile) && app.state.get().place.view === 'signup'
      // After a lock, or on another view, the place is left as it is. The error goes on to
      // `runFlow` either way.
      if (isWaiting) update(app, { place: { view: 'signin' } })
      throw error
    }
  })
}
