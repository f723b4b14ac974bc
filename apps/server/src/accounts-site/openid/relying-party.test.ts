/** The provider as seen by an application that uses a common OpenID Connect library. */
import * as openid from 'openid-client'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { CALLBACK, ISSUER, type OpenIdSite, SECRET, startOpenIdSite } from '../test/openid-site.ts'

let site: OpenIdSite
let party: openid.Configuration
let firstSignIn: { accountId: string; cookie: string }

beforeAll(async () => {
  site = await startOpenIdSite()
  const signedUp = await site.signUp('ada@example.org')
  firstSignIn = { accountId: signedUp.accountId, cookie: site.cookieOf(signedUp) }
  party = await openid.discovery(new URL(ISSUER), 'party', SECRET, openid.ClientSecretBasic(SECRET), {
    [openid.customFetch]: (address, init) => site.visit(address, init as RequestInit),
  })
  // Otherwise the library trusts an id_token that comes straight from the provider without looking at its signature.
  openid.enableNonRepudiationChecks(party)
})
afterAll(() => site.stop())

/** One sign-in from the application's side. `go` plays the browser: it gets the first address and returns the last. */
async function signIn(go: (start: URL) => Promise<URL>, more: Record<string, string> = {}) {
  const pkceCodeVerifier = openid.randomPKCECodeVerifier()
  const checks = { expectedState: openid.randomState(), expectedNonce: openid.randomNonce(), pkceCodeVerifier }
  const start = openid.buildAuthorizationUrl(party, {
    redirect_uri: CALLBACK,
    scope: 'openid email',
    state: checks.expectedState,
    nonce: checks.expectedNonce,
    code_challenge: await openid.calculatePKCECodeChallenge(pkceCodeVerifier),
    code_challenge_method: 'S256',
    ...more,
  })
  const callback = await go(start)
  const maxAge = more.max_age === undefined ? undefined : Number(more.max_age)
  const exchange = () => openid.authorizationCodeGrant(party, callback, { ...checks, maxAge, idTokenExpected: true })
  return { tokens: await exchange(), exchange }
}

/** Visits an address and returns where the browser is sent from there. */
async function follow(address: URL | string, cookie?: string) {
  const response = await site.visit(String(address), { headers: cookie ? { cookie } : {} })
  expect(response.status).toBe(302)
  return new URL(response.headers.get('location')!, ISSUER)
}

/** Signs in on the accounts site's own page, and returns where the browser is sent in the end. */
async function throughSignInPage(page: URL) {
  expect(page.pathname).toBe('/sign-in')
  site.clock.advance(1000)
  const cookie = site.cookieOf(site.signIn('ada@example.org'))
  return follow(page.searchParams.get('returnTo')!, cookie)
}

it('signs somebody in who is signed in to their account, and says who it is', async () => {
  const { tokens } = await signIn((start) => follow(start, firstSignIn.cookie))
  const { accountId } = firstSignIn
  expect(tokens.claims()).toMatchObject({
    iss: ISSUER,
    aud: 'party',
    sub: accountId,
    email: 'ada@example.org',
    email_verified: true,
  })
  expect(tokens).toMatchObject({ token_type: 'bearer', expires_in: 300, scope: 'openid email' })
  const userinfo = await openid.fetchUserInfo(party, tokens.access_token, accountId)
  expect(userinfo).toEqual({ sub: accountId, email: 'ada@example.org', email_verified: true })
})

it('sends somebody who is not signed in to the sign-in page first', async () => {
  const { tokens } = await signIn(async (start) => throughSignInPage(await follow(start)))
  expect(tokens.claims()!.sub).toBe(firstSignIn.accountId)
})

it.each([
  ['a new sign-in is asked for', { prompt: 'login' }],
  ['the last sign-in is too long ago', { max_age: '60' }],
])('makes people sign in again when %s', async (_about, more) => {
  site.clock.advance(61_000)
  const signedInAgainAt = Math.floor(site.accounts.now() / 1000) + 1
  const { tokens } = await signIn(async (start) => throughSignInPage(await follow(start, firstSignIn.cookie)), more)
  expect(tokens.claims()!.auth_time).toBe(signedInAgainAt)
})

it('takes the access token away when its code is used a second time', async () => {
  const { tokens, exchange } = await signIn((start) => follow(start, firstSignIn.cookie))
  await expect(exchange()).rejects.toMatchObject({ error: 'invalid_grant' })
  const lookUp = openid.fetchUserInfo(party, tokens.access_token, firstSignIn.accountId)
  await expect(lookUp).rejects.toMatchObject({ status: 401 })
})
