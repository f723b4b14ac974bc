/** A new sign-in of somebody who is signed in: the server lets only a session of the last minutes change credentials. */
import type { App } from '../app.ts'
import type { Step } from '../steps.ts'
import { discardSignIn, storeSignedInSession } from './signed-in-session.ts'
import { sessionToken } from './with-account-client.ts'

/** If the server then asks for a two-step code, the page goes on with the session that it has. */
export async function signInAfresh(app: App, step: Step, password: string): Promise<void> {
  const { account } = app.state.get()
  if (!account) return
  const accounts = await step(app.loadAccounts())
  const answer = await step(accounts.login({ email: account.email, password }), discardSignIn(app))
  if ('sessionToken' in answer) storeSignedInSession(app, answer, account.email)
}

/** Whether the session is too old to change credentials, and the password alone is enough for a new one. */
export async function mustSignInAfresh(app: App, step: Step): Promise<boolean> {
  if (!app.state.get().account) return false
  const accounts = await step(app.loadAccounts())
  const { fresh } = await step(accounts.session(sessionToken(app)))
  if (fresh) return false
  const { enabled } = await step(accounts.twoStepStatus(sessionToken(app)))
  return !enabled
}

/** Asks for the vault password and signs in with it, if the session is too old to change credentials. */
export async function askToSignInAfresh(app: App, step: Step): Promise<void> {
  if (await mustSignInAfresh(app, step)) await signInAfresh(app, step, await step(app.passwordPrompt.ask()))
}
