/*
 * Signs a foreign program in with OAuth, using a general client library in place of the app's own
 * code. A small local server plays the program and records each return to its callback. The test
 * registers the program, sends the person's browser to the consent page, denies once and allows
 * once, and trades the resulting code for a token. The resource then asks the accounts site about
 * that token with its own credentials.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import * as openid from 'openid-client'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { startBrowser } from './support/a-browser.ts'
import { NOTES, redirect, signInThere, startAccountsSite } from './support/an-accounts-site.ts'

let browser: Awaited<ReturnType<typeof startBrowser>>
let accounts: Awaited<ReturnType<typeof startAccountsSite>>
let program: Awaited<ReturnType<typeof startProgram>>
beforeAll(async () => {
  browser = await startBrowser()
  accounts = await startAccountsSite('public')
  program = await startProgram()
})
afterAll(async () => {
  program.stop()
  await Promise.all([browser.close(), accounts.stop()])
})

/** A program on the person's device, as anybody could have written it. */
async function startProgram() {
  const returns: URL[] = []
  const server = createServer((request, response) => {
    // `origin` is set further down, once the port is known. That is early enough, as no request
    // can arrive before the server listens.
    const url = new URL(request.url!, origin)
    if (url.pathname !== '/callback') {
      return response.setHeader('content-type', 'text/html').end('You can close this page')
    }
    // Noted before the redirect, so the address is in the list by the time the closing page shows.
    // That page is on localhost, which is another origin to the browser though the same server
    // answers.
    returns.push(url)
    // Many programs then send the browser on to a page of their maker.
    redirect(response, `${origin.replace('127.0.0.1', 'localhost')}/end`)
  })
  // Port 0 lets the system pick a free one, which can be read once the server is listening.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return { callback: `${origin}/callback`, returns, stop: () => server.close() }
}

it("gives somebody else's program a token for a resource, once the person has allowed it", async () => {
  const { callback, returns } = program
  const metadata = {
    // No line can break between these marks, and yet the page must not get wider.
    client_name: `Note taker${'\u0e47'.repeat(90)}`,
    redirect_uris: [callback],
    grant_types: ['authorization_code', 'refresh_token'],
  }
  // The library sends its own requests, so each configuration has to be given this fetch. The one
  // for the resource below gets it separately.
  const fetchThere: openid.CustomFetch = (address, init) => accounts.fetchThere(address, init as RequestInit)
  const client = await openid.dynamicClientRegistration(new URL(accounts.origin), metadata, openid.None(), {
    [openid.customFetch]: fetchThere,
  })
  // Kept until the code is traded: the address carries just a hash of the verifier, and the
  // returned state must equal this one.
  const checks = { pkceCodeVerifier: openid.randomPKCECodeVerifier(), expectedState: openid.randomState() }
  const address = openid.buildAuthorizationUrl(client, {
    redirect_uri: callback,
    resource: NOTES.url,
    scope: 'notes:read',
    state: checks.expectedState,
    code_challenge: await openid.calculatePKCECodeChallenge(checks.pkceCodeVerifier),
    code_challenge_method: 'S256',
  })

  const { accountId, sessionToken } = await accounts.signUp('maya@example.org')
  const page = await browser.newDevice({ ignoreHTTPSErrors: true, extraHTTPHeaders: {} })
  await page.goto(address.href)
  await signInThere(page, sessionToken)
  await page.getByText('Note taker').waitFor()
  const overflow = await page.locator('main').evaluate((main) => main.scrollWidth - main.clientWidth)
  // Nothing may reach the program before the person has chosen, and the page must be no wider than
  // its frame.
  expect([returns, overflow]).toEqual([[], 0])
  await page.getByRole('button', { name: 'Deny' }).click()
  await page.getByText('You can close this page').waitFor()
  // The exact match also rules out a code in a denied return. Taking the entry off the list leaves
  // the next pop to the allowed one.
  expect(Object.fromEntries(returns.pop()!.searchParams)).toEqual({
    error: 'access_denied',
    state: checks.expectedState,
  })

  await page.goto(address.href)
  await page.getByRole('button', { name: 'Allow' }).click()
  await page.getByText('You can close this page').waitFor()
  expect(browser.complaints).toEqual([])

  // Compares the returned state and sends the verifier along with the code. The resource is named
  // again, as it was in the address.
  const tokens = await openid.authorizationCodeGrant(client, returns.pop()!, checks, { resource: NOTES.url })
  // The resource is a client of its own, with its own id and secret. It borrows just the server's
  // metadata, where the introspection address stands.
  const notes = new openid.Configuration(client.serverMetadata(), 'notes', NOTES.secret, openid.ClientSecretBasic())
  notes[openid.customFetch] = fetchThere
  const claims = { active: true, sub: accountId, aud: NOTES.url, scope: 'notes:read' }
  expect(await openid.tokenIntrospection(notes, tokens.access_token)).toMatchObject(claims)
})
