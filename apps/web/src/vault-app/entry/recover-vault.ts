/** Opening the vault with its Recovery Key. The vault gets a new password and a new Recovery Key at once. */
import { isRevisionConflict, recoverVault } from '@orvane-tavra/web-core'
import type { IssuedSession } from '@orvane-tavra/web-core/accounts'
import { registerNewSecrets, settleNewSecrets } from '../account/new-secrets.ts'
import { discardSignIn, storeSignedInSession } from '../account/signed-in-session.ts'
import { type App, update } from '../app.ts'
import { codeOf } from '../connection.ts'
import { holdSession } from '../held-session.ts'
import { explainFailure, runFlow, type Step } from '../steps.ts'
import { readRemoteState } from '../sync/refresh-vault.ts'
import { enterVault, loadUnlockedVault } from './load-unlocked-vault.ts'
import { refusedWith, signIn } from './sign-in-flow.ts'
import { openWithPassword } from './unlock-vault.ts'

/**
 * Shown when the earlier reset did succeed but the password typed now isn't the one chosen then.
 */
const RESET_BEFORE = 'Your password had been reset after all. Type the new password that you chose the first time.'

/**
 * Signs in with the Recovery Key and then resets the vault. If the account asks for a second step,
 * both secrets wait in the place of the two-step page, so that the reset can go on after the code.
 */
export function signInWithRecoveryKey(
  app: App,
  email: string,
  recoveryKey: string,
  newPassword: string,
): Promise<void> {
  return runFlow(app, async (step) => {
    // If an earlier attempt had succeeded after all, only the new password signs in: the Recovery Key is used up.
    const isSamePerson = app.state.get().account?.email === email.trim().toLowerCase()
    if (isSamePerson && (await settleNewSecrets(app, step))) {
      return signIn(app, step, { email, password: newPassword }, RESET_BEFORE)
    }

    const accounts = await step(app.loadAccounts())
    const answer = await explainFailure(
      step(accounts.loginWithRecoveryKey({ email, recoveryKey }), discardSignIn(app)),
      refusedWith("That email and Recovery Key don't match an account."),
    )
    if ('sessionToken' in answer) return resetWithRecoveryKey(app, step, answer, email, recoveryKey, newPassword)
    const { challengeToken } = answer
    update(app, { place: { view: 'two-step-signin', email, challengeToken, secret: { recoveryKey, newPassword } } })
  })
}

/**
 * The session is stored first, because the remote state is read on its behalf. `resetVault` then
 * takes the key bundle and the vaults from that state.
 */
export async function resetWithRecoveryKey(
  app: App,
  step: Step,
  session: IssuedSession,
  email: string,
  recoveryKey: string,
  newPassword: string,
): Promise<void> {
  storeSignedInSession(app, session, email)
  await step(readRemoteState(app))
  await resetVault(app, step, recoveryKey, newPassword)
}

export function resetLocalVaultWithRecoveryKey(app: App, recoveryKey: string, newPassword: string): Promise<void> {
  return runFlow(app, async (step) => {
    // An earlier reset may have succeeded although its answer was lost. The typed Recovery Key is
    // then out of date, and the new password opens the vault.
    if (await settleNewSecrets(app, step)) return openWithPassword(app, step, newPassword)
    // Another device may have made a new Recovery Key since.
    await step(readRemoteState(app))
    await resetVault(app, step, recoveryKey, newPassword)
  })
}

/**
 * Needs a remote state that was just read. `resetFailure` words only the failures up to the
 * registration; an error while loading keeps its own words.
 */
async function resetVault(app: App, step: Step, recoveryKey: string, newPassword: string): Promise<void> {
  const { session, keyBundle } = await explainFailure(
    registerRecovered(app, step, recoveryKey, newPassword),
    resetFailure,
  )
  holdSession(app, session, keyBundle)
  // Comes before the load, unlike in `showUnlockedVault`. The old Recovery Key is already
  // replaced, so its owner must get to see the new one even if loading fails.
  enterVault(app)
  await loadUnlockedVault(app, step)
}

async function registerRecovered(app: App, step: Step, typedKey: string, password: string) {
  const { keyBundle: stored, vaults } = app.state.get().remote
  if (!stored) throw new Error('there is no vault to recover')
  const recovering = recoverVault(typedKey, password, stored, [...vaults.values()])
  // The second argument locks the recovered session in case the flow doesn't go on with it.
  const recovered = await step(recovering, ({ session }) => session.lock())
  const { session, recoveryCode: recoveryKey, keyBundle } = recovered
  try {
    // The session is handed out only after its key bundle is registered. If that fails it is
    // locked, so no open keys stay behind.
    await registerNewSecrets(app, step, { password, recoveryKey, keyBundle })
  } catch (error) {
    session.lock()
    throw error
  }
  return { session, keyBundle }
}

/**
 * A conflict is looked for in the `cause` of the error, but the code for an ended session on the
 * error itself.
 */
function resetFailure(error: unknown): string {
  const { cause } = error as Error
  // With accounts, a new password or Recovery Key also ends the sessions of all other devices, this one's too.
  const isOvertaken = isRevisionConflict(cause) || codeOf(error) === 'unauthorised'
  return isOvertaken
    ? 'Your vault changed on another device. Reload and try again.'
    : 'That Recovery Key could not open this vault.'
}
