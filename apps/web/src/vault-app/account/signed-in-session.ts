import type { IssuedSession, TwoStepChallenge } from '@orvane-tavra/web-core/accounts'
import { readLastEmail, rememberLastEmail } from '../../lib/last-email.ts'
import { type App, update } from '../app.ts'

/** Replaces the session with the server by a new one. `email` is what the person typed. */
export function storeSignedInSession(app: App, session: IssuedSession, email: string): void {
  const { sessionToken: token, accountId: userId } = session
  const address = email.trim().toLowerCase()
  endServerSession(app, app.api.token)
  Object.assign(app.api, { token, userId })
  update(app, { account: { accountId: userId, email: address } })
  // After a lock without a sign-out, the desktop still shows the AI apps of whoever was here before.
  if (readLastEmail().toLowerCase() !== address) app.desktop?.keys?.signOut?.().catch(() => {})
  rememberLastEmail(email.trim())
}

/** Signs out of a session that nobody uses any more. If that fails, the session expires by itself. */
export function endServerSession(app: App, token: string | null): void {
  if (!token) return
  app
    .loadAccounts()
    .then((accounts) => accounts.logout(token))
    .catch(() => {})
}

/** Returns what to do with the answer to a sign-in that a lock has overtaken: end its session. */
export function discardSignIn(app: App) {
  return (answer: IssuedSession | TwoStepChallenge) => {
    if ('sessionToken' in answer) endServerSession(app, answer.sessionToken)
  }
}
