/** Where the account is signed in. */
import type { SignedInDevice } from '@orvane-tavra/web-core/records'
import type { App } from '../app.ts'
import { fetchFromServer } from '../connection.ts'
import { stepsOf } from '../steps.ts'
import { AccountSessionsClient } from './account-sessions-client.ts'
import { sessionToken, withAccountClient } from './with-account-client.ts'

/** This device comes first. */
export async function listDevices(app: App): Promise<SignedInDevice[]> {
  const { sessions } = await stepsOf(app)(sessionsOf(app).list(sessionToken(app)))
  // An answer without a list counts as no devices, so callers can always loop over the result.
  return Array.isArray(sessions) ? sessions : []
}

export async function signOutDevice(app: App, id: string): Promise<void> {
  // The token is read at the moment of the call, not kept from when the list was drawn.
  await stepsOf(app)(sessionsOf(app).revoke(sessionToken(app), id))
}

export async function signOutOtherDevices(app: App): Promise<void> {
  await withAccountClient(app, (accounts, token) => accounts.logoutOthers(token))
}

/**
 * Built anew for each call, so it takes the base URL that the app has at that time.
 */
const sessionsOf = ({ api }: App) => new AccountSessionsClient({ baseUrl: api.baseUrl, fetchImpl: fetchFromServer })
