import type { AccountSession, TwoFactorChallenge } from '@orvane-tavra/web-core/accounts'
import { rememberLastEmail } from '../../lib/last-email.ts'
import { type App, update } from '../app.ts'

/** Goes on as the signed-in person. `email` is what they typed. */
export function storeSignedInSession(app: App, session: AccountSession, email: string): void {
  const { sessionToken: token, accountId: userId } = session
  endServerSession(app, app.api.token)
  Object.assign(app.api, { token, userId })
  update(app, { account: { accountId: userId, email: email.trim().toLowerCase() } })
  rememberLastEmail(email.trim())
}

/** Signs out of a session that nobody uses any more. One that can't be ended now runs out by itself. */
export function endServerSession(app: App, token: string | null): void {
  if (!token) return
  app
    .loadAccounts()
    .then((accounts) => accounts.logout(token))
    .catch(() => {})
}

/** For the answer to a sign-in that a lock has overtaken. */
export function discardSignIn(app: App) {
  return (answer: AccountSession | TwoFactorChallenge) => {
    if ('sessionToken' in answer) endServerSession(app, answer.sessionToken)
  }
}
