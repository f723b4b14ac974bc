/*
 * Prepares an account and a site for journeys that fill in a login. The account is made through
 * the API without a browser: sign-up, then the vault's keys, the vault itself and one encrypted
 * item. The saved login points at the `/sign-in` page of `SITE`, which `openSite` serves from
 * inside the browser. Both sides therefore agree on the address without any real site.
 */
import { createInitialVault } from '@orvane-tavra/web-core'
import { AccountClient, apiForSession } from '@orvane-tavra/web-core/accounts'
import type { Page } from 'playwright'
import { PASSWORD } from './person.ts'
import type { RunningVault } from './running-vault.ts'

export const SITE = 'https://harbour.example'
export const SECRETS = {
  title: 'Harbour Credit Union',
  username: 'maya.lindqvist',
  password: 'tidal-Lantern-7741-fern',
}

const SIGN_IN_PAGE = `
  <form method="post">
    <label>Username <input name="username"></label>
    <label>Password <input name="password" type="password"></label>
    <button>Sign in</button>
  </form>`

/** Somebody with an unlocked vault that holds one login. */
export async function anOwner(
  { origin, mailedCode }: Pick<RunningVault, 'origin' | 'mailedCode'>,
  email = 'maya@example.org',
) {
  const accounts = new AccountClient({ baseUrl: origin })
  await accounts.startSignup(email)
  const signedIn = await accounts.finishSignup({ email, code: await mailedCode(email), password: PASSWORD })
  const { accountId, sessionToken } = signedIn
  // The keys are made on this side from the password and the account id. `session` is the open
  // vault that encrypts items below.
  const { session, vault, keyBundle, recoveryCode: recoveryKey } = await createInitialVault(PASSWORD, accountId)
  await accounts.changeCredentials(sessionToken, { recoveryKey, keyBundle, ifRevision: 0 })
  const api = apiForSession(signedIn, { baseUrl: origin })
  // The vault is stored before the item, which is created under the vault's id.
  await api.putVault(vault)
  const saved = { type: 'login', url: `${SITE}/sign-in`, ...SECRETS }
  const login = await session.createItem(vault.id, crypto.randomUUID(), saved)
  await api.putItem(login)
  return { accountId, api, session, loginId: login.id }
}

/** Opens the site's page for signing in. Returns what is sent to the site from then on. */
export async function openSite(page: Page, site = SITE) {
  // The caller gets this same array, so sign-ins sent after the return still show up in it.
  const signIns: (string | null)[] = []
  // The route has to be in place before `goto`, as nothing else answers for the made-up host.
  await page.route(`${site}/**`, (route) => {
    const isSignIn = route.request().method() === 'POST'
    if (isSignIn) signIns.push(route.request().postData())
    return route.fulfill({ contentType: 'text/html', body: isSignIn ? 'Welcome back' : SIGN_IN_PAGE })
  })
  await page.goto(`${site}/sign-in`)
  return signIns
}
