/*
 * Changes the vault password in two stages: registerPassword gets the new key bundle onto the
 * server, then changeVaultPassword clears the kept secrets and refreshes the vault. An earlier
 * change with an unknown outcome is settled before a new one starts. Failures before the server
 * has the password are explained to the person and skip all that follows.
 */
import { sentenceOf } from '../../lib/sentence-of.ts'
import { type App, update } from '../app.ts'
import { codeOf } from '../connection.ts'
import { enterVault } from '../entry/load-unlocked-vault.ts'
import { heldSession } from '../held-session.ts'
import { explainFailure, type Step, stepsOf } from '../steps.ts'
import { refreshAfterWrite } from '../sync/refresh-after-write.ts'
import { newestKeyBundle, registerNewSecrets, settleNewSecrets } from './new-secrets.ts'
import { checkVaultPassword, opensKeyBundle } from './reunlock.ts'
import { signInAfresh } from './sign-in-afresh.ts'

const WRONG_PASSWORD = 'Your current vault password is incorrect.'
const CHANGED_ELSEWHERE =
  'Your vault password was changed on another device. Lock the vault, unlock it with the new one, then change it.'

/** `onCommitted` runs as soon as the server has the new password, even if the refresh after it fails. */
export async function changeVaultPassword(
  app: App,
  current: string,
  next: string,
  { onCommitted }: { onCommitted?: () => void } = {},
): Promise<void> {
  const step = stepsOf(app)
  await explainFailure(registerPassword(app, step, current, next), sentenceOf)
  // Reached only after success, so a failed try doesn't clear the secrets that the next one has to
  // settle.
  update(app, { newSecrets: null })
  onCommitted?.()
  await refreshAfterWrite(app, step, 'Vault password changed.')
}

async function registerPassword(app: App, step: Step, current: string, next: string): Promise<void> {
  const session = heldSession(app)
  const earlier = await settleNewSecrets(app, step)
  if (earlier?.recoveryKey) {
    if (!(await step(opensKeyBundle(current, earlier.keyBundle)))) throw new Error(WRONG_PASSWORD)
    enterVault(app)
    throw new Error('Your new Recovery Key had been saved after all. Keep it first, then change the password.')
  }
  // The earlier try with this same new password was saved after all, so there is nothing left to
  // register.
  if (earlier && (await step(opensKeyBundle(next, earlier.keyBundle)))) return

  // The password is checked against this device and against the server's newest bundle. Right here
  // but wrong there means that another device changed it; wrong in both is a typing error.
  const wasCurrentHere = await step(checkVaultPassword(app, current))
  const keyBundle = await newestKeyBundle(app, step)
  const isCurrent = await step(opensKeyBundle(current, keyBundle))
  if (!isCurrent && !wasCurrentHere) throw new Error(WRONG_PASSWORD)
  // A session without raw keys can only get them with the password that it was unlocked with.
  const canGoOn = isCurrent && (wasCurrentHere || session.adapterKind === 'js')
  if (!canGoOn) throw new Error(CHANGED_ELSEWHERE)
  const reunlock = app.unlocked?.reunlock
  reunlock?.arm(current)
  // Disarming in `finally` keeps the password from staying armed when the change fails.
  const changed = await step(session.changePassword(keyBundle, next)).finally(() => reunlock?.disarm())

  // The sign-in still uses the current password, since the new one is registered only in the next
  // step.
  await signInAfresh(app, step, current)
  await explainFailure(registerNewSecrets(app, step, { password: next, keyBundle: changed }), refusal)
}

function refusal(error: unknown): string {
  return codeOf(error) === 'reauth_required'
    ? 'For your safety, lock and sign in again, then change the password within 10 minutes.'
    : sentenceOf(error)
}
