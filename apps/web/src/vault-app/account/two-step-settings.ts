/** Two-step sign-in of the account. */
import type { TwoStepSecret } from '@orvane-tavra/web-core/accounts'
import type { App } from '../app.ts'
import { LockedMeanwhile } from '../steps.ts'
import { withAccountClient } from './with-account-client.ts'

export async function isTwoStepOn(app: App): Promise<boolean> {
  const { enabled } = await withAccountClient(app, (accounts, token) => accounts.twoStepStatus(token))
  return enabled
}

/** Makes a secret for the authenticator. The server uses the secret once the person has confirmed it with a code. */
export function setUpTwoStep(app: App): Promise<TwoStepSecret> {
  return withAccountClient(app, (accounts, token) => accounts.twoStepSetup(token))
}

/** Turns two-step sign-in on. Returns the recovery codes, or null when only the answer with the codes was lost. */
export async function confirmTwoStep(app: App, code: string): Promise<string[] | null> {
  try {
    const { recoveryCodes } = await withAccountClient(app, (accounts, token) => accounts.twoStepConfirm(token, code))
    return recoveryCodes
  } catch (error) {
    if (error instanceof LockedMeanwhile) throw error
    if (await isTwoStepOn(app).catch(() => false)) return null
    throw error
  }
}

export async function turnOffTwoStep(app: App, code: string): Promise<void> {
  await withAccountClient(app, (accounts, token) => accounts.twoStepDisable(token, code))
}
