/** Two-step sign-in of the account. */
import type { TwoStepSecret } from '@orvane-tavra/web-core/accounts'
import type { App } from '../app.ts'
import { LockedMeanwhile, stepsOf } from '../steps.ts'
import { askToSignInAfresh } from './sign-in-afresh.ts'
import { withAccountClient } from './with-account-client.ts'

export async function isTwoStepOn(app: App): Promise<boolean> {
  const { enabled } = await withAccountClient(app, (accounts, token) => accounts.twoStepStatus(token))
  return enabled
}

/** Makes a secret for the authenticator. The server uses the secret once the person has confirmed it with a code. */
export async function setUpTwoStep(app: App): Promise<TwoStepSecret> {
  await askToSignInAfresh(app, stepsOf(app))
  return withAccountClient(app, (accounts, token) => accounts.twoStepSetup(token))
}

/** Turns two-step sign-in on. Returns the recovery codes, or null when only the answer with the codes was lost. */
export async function confirmTwoStep(app: App, code: string): Promise<string[] | null> {
  await askToSignInAfresh(app, stepsOf(app))
  try {
    const { recoveryCodes } = await withAccountClient(app, (accounts, token) => accounts.twoStepConfirm(token, code))
    return recoveryCodes
  } catch (error) {
    if (error instanceof LockedMeanwhile) throw error
    if (await isTwoStepOn(app).catch(unlessLocked)) return null
    throw error
  }
}

/** Returns false when the server can't be asked. Then the error that came before tells the person more. */
function unlessLocked(error: unknown): false {
  if (error instanceof LockedMeanwhile) throw error
  return false
}

export async function turnOffTwoStep(app: App, code: string): Promise<void> {
  await withAccountClient(app, (accounts, token) => accounts.twoStepDisable(token, code))
}
