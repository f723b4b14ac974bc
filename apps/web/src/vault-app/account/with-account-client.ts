import type { AccountClient } from '@orvane-tavra/web-core/accounts'
import type { App } from '../app.ts'
import { LockedMeanwhile, stepsOf } from '../steps.ts'

/** Lends the account client for one request, with the token of whoever is signed in. */
export async function withAccountClient<T>(
  app: App,
  request: (accounts: AccountClient, token: string) => Promise<T>,
): Promise<T> {
  const step = stepsOf(app)
  const accounts = await step(app.loadAccounts())
  return step(request(accounts, sessionToken(app)))
}

/** With accounts, a lock signs out and removes the token. So without a token the vault was locked meanwhile. */
export function sessionToken({ api }: App): string {
  if (!api.token) throw new LockedMeanwhile()
  return api.token
}
