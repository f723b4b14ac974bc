import { sentenceOf } from '../../lib/sentence-of.ts'
import { discardSignIn, endServerSession, storeSignedInSession } from '../account/signed-in-session.ts'
import { type App, update } from '../app.ts'
import { codeOf } from '../connection.ts'
import { LockedMeanwhile, runFlow, stepsOf } from '../steps.ts'
import { hasSeen } from '../sync/freshness.ts'
import { makeVault } from './create-new-vault.ts'

const KNOWN_ACCOUNT =
  "This server gave you somebody else's account, so no vault was made. Don't use this server any more."
const NO_MAIL = 'No mail could be sent to this address. If it is spelled right, whoever runs this server can help.'

/** Returns whether the code was sent. */
export async function sendSignupCode(app: App, email: string): Promise<boolean> {
  const sent = await runFlow(
    app,
    async (step) => {
      const accounts = await step(app.loadAccounts())
      return step(accounts.startSignup(email).catch(explainMail))
    },
    (error) =>
      codeOf(error) === 'rate_limited' ? 'Too many codes requested. Wait a while and try again.' : sentenceOf(error),
  )
  return sent !== undefined
}

/** Any other failure of the server reads as a lost connection, about which only the person could do something. */
function explainMail(error: unknown): never {
  throw codeOf(error) === 'mail_not_sent' ? new Error(NO_MAIL, { cause: error }) : error
}

/** Returns the sign-up code that a server without a mail provider has kept. */
export async function readDevCode(app: App, email: string): Promise<string | null> {
  const step = stepsOf(app)
  const accounts = await step(app.loadAccounts())
  return step(accounts.devCode(email))
}

export function completeSignup(
  app: App,
  { email, code, password }: { email: string; code: string; password: string },
): Promise<void> {
  return runFlow(app, async (step) => {
    const accounts = await step(app.loadAccounts())
    const session = await step(accounts.finishSignup({ email, code, password }), discardSignIn(app))
    // Every account gets an id of its own. With the id of somebody else who uses this browser, the server could make the
    // browser forget what it has seen of that person's vault.
    if (hasSeen(session.accountId)) {
      endServerSession(app, session.sessionToken)
      throw new Error(KNOWN_ACCOUNT)
    }
    storeSignedInSession(app, session, email)
    try {
      await makeVault(app, step, password)
    } catch (error) {
      // The account exists by now, and its code can't be used again. The next sign-in makes the vault.
      const isWaiting = !(error instanceof LockedMeanwhile) && app.state.get().place.view === 'signup'
      if (isWaiting) update(app, { place: { view: 'signin' } })
      throw error
    }
  })
}
