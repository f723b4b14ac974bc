/*
 * Takes a client that registers itself through a whole grant with the openid-client library:
 * registration, the authorization address, a person's consent, the code exchange and a refresh.
 * The order at the end matters: the first refresh token has to be spent once before its second use
 * can count as a repeat.
 */
import * as openid from 'openid-client'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { CALLBACK, NOTES, ORIGIN, type ResourceSite, startResourceSite } from '../resource-tokens/test/resource-site.ts'

let site: ResourceSite
beforeAll(async () => {
  site = await startResourceSite()
})
afterAll(() => site.stop())

it('lets a program register itself, and ends its access when it uses a refresh token twice', async () => {
  const metadata = { redirect_uris: [CALLBACK], grant_types: ['authorization_code', 'refresh_token'] }
  const program = await openid.dynamicClientRegistration(new URL(ORIGIN), metadata, openid.None(), {
    // The library addresses the site by ORIGIN, but the site listens at site.url, so the address
    // is rewritten on the way out.
    [openid.customFetch]: (address, init) => fetch(address.replace(ORIGIN, site.url), init as RequestInit),
    execute: [openid.allowInsecureRequests],
  })
  const pkceCodeVerifier = openid.randomPKCECodeVerifier()
  const expectedState = openid.randomState()
  const { pathname, search } = openid.buildAuthorizationUrl(program, {
    redirect_uri: CALLBACK,
    resource: NOTES,
    state: expectedState,
    code_challenge: await openid.calculatePKCECodeChallenge(pkceCodeVerifier),
    code_challenge_method: 'S256',
  })
  const ada = await site.person('ada@example.org')
  const allowed = await ada.answer(pathname + search, 'allow')
  const callback = new URL(allowed.headers.get('location')!)

  const checks = { pkceCodeVerifier, expectedState }
  const first = await openid.authorizationCodeGrant(program, callback, checks, { resource: NOTES })
  const second = await openid.refreshTokenGrant(program, first.refresh_token!)
  expect(await site.isActive(second.access_token)).toBe(true)

  const again = openid.refreshTokenGrant(program, first.refresh_token!)
  await expect(again).rejects.toMatchObject({ error: 'invalid_grant' })
  // The repeat costs more than the refused request: the access token that was active a moment ago
  // stops working, and so does the unused refresh token that came with it.
  expect(await site.isActive(second.access_token)).toBe(false)
  const successor = openid.refreshTokenGrant(program, second.refresh_token!)
  await expect(successor).rejects.toMatchObject({ error: 'invalid_grant' })
})
