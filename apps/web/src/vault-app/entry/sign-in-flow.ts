/*
 * Signs a person in with email and password and opens the vault with the same password. The answer
 * to the login decides the way: a session goes straight on to `openSignedInVault`, while a
 * challenge leads to the two-step page, with the password kept in its place until the code is
 * there. An account without a key bundle gets a new vault, but only if the server says that none
 * was set up before.
 */
import type { IssuedSession } from '@orvane-tavra/web-core/accounts'
import { sentenceOf } from '../../lib/sentence-of.ts'
import { discardSignIn, storeSignedInSession } from '../account/signed-in-session.ts'
import { type App, update } from '../app.ts'
import { codeOf, isRefusal } from '../connection.ts'
import { explainFailure, runFlow, type Step } from '../steps.ts'
import { readRemoteState } from '../sync/refresh-vault.ts'
import { makeVault } from './create-new-vault.ts'
import { openWithPassword } from './unlock-vault.ts'

const NO_SUCH_ACCOUNT = "That email and password don't match an account."
const KEY_BUNDLE_MISSING = "This account's key bundle is missing. Restore the server data before opening the vault."

/** Words a failed sign-in. `sentence` blames what was typed, so it is only for a refusal of the server. */
export const refusedWith = (sentence: string) => (error: unknown) => {
  // Comes first, since a rate limit says nothing about whether the typed words were right.
  if (codeOf(error) === 'rate_limited') return 'Too many attempts. Wait a few minutes and try again.'
  return isRefusal(error) ? sentence : `This page could not sign you in. ${sentenceOf(error)}`
}

export function submitSignIn(app: App, credentials: { email: string; password: string }): Promise<void> {
  return runFlow(app, (step) => signIn(app, step, credentials))
}

/** Signs in and opens the vault with the same password, or asks for the second step first. */
export async function signIn(
  app: App,
  step: Step,
  { email, password }: { email: string; password: string },
  refusal = NO_SUCH_ACCOUNT,
): Promise<void> {
  const accounts = await step(app.loadAccounts())
  const answer = await explainFailure(
    step(accounts.login({ email, password }), discardSignIn(app)),
    refusedWith(refusal),
  )
  if ('sessionToken' in answer) return openSignedInVault(app, step, answer, email, password)
  const { challengeToken } = answer
  update(app, { place: { view: 'two-step-signin', email, challengeToken, secret: { password } } })
}

export async function openSignedInVault(
  app: App,
  step: Step,
  session: IssuedSession,
  email: string,
  password: string,
): Promise<void> {
  // Stored before anything is read, because the requests below are made for this session.
  storeSignedInSession(app, session, email)
  const opening = async () => {
    const { keyBundle } = await step(readRemoteState(app))
    if (keyBundle) return openWithPassword(app, step, password)
    const accounts = await step(app.loadAccounts())
    const { vaultInitialized } = await step(accounts.session(session.sessionToken))
    // A vault was set up once, so its items may still exist. New keys could not open them, so the
    // flow stops here and makes none.
    if (vaultInitialized) throw new Error(KEY_BUNDLE_MISSING)
    await makeVault(app, step, password)
  }
  await explainFailure(opening(), (error) => sentenceOf(error, 'Signed in, but the vault could not be opened.'))
}
