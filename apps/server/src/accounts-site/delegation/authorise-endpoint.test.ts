/*
 * Runs the authorise address over HTTP against a started accounts site and checks where the
 * browser ends up: back at the application with a code or an error, at the sign-in page, or
 * nowhere because the request is refused. Most tests share one site with its database and clock,
 * so memberships changed and time advanced in one test carry over to those after it. Tests that
 * enrol somebody or use up codes therefore sign up a person of their own.
 */
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { createClientRegistry } from '../clients/client-registry.ts'
import {
  type AccountsSite,
  authorisePath,
  LOOPBACK_CALLBACK,
  MIREL_CALLBACK,
  PAGE_CALLBACK,
  STATE,
  startAccountsSite,
} from '../test/accounts-site.ts'

/**
 * Started once for the whole file; a test that needs other clients starts its own site under the
 * same name.
 */
let site: AccountsSite
let ada: Awaited<ReturnType<AccountsSite['person']>>
beforeAll(async () => {
  site = await startAccountsSite()
  ada = await site.person('ada@example.org')
})
afterAll(() => site.stop())

/**
 * 43 characters are what 32 bytes take in unpadded base64url: 256 bits at 6 a character, rounded
 * up.
 */
const CODE = expect.stringMatching(/^[\w-]{43}$/)

/** Returns the address that the browser is sent to, and its parameters. */
async function sentTo(path: string, person = ada) {
  const { status, headers } = await person.read(path)
  // Checked here so that every redirect read through this helper is also shown to send no
  // referrer.
  expect([status, headers.get('referrer-policy')]).toEqual([302, 'no-referrer'])
  // The base only matters for a relative location. Turning the parameters into an object hides
  // repeated names, as the last one wins.
  const { origin, pathname, searchParams } = new URL(headers.get('location')!, 'http://own')
  return [origin + pathname, Object.fromEntries(searchParams)]
}

it("sends the browser back with a code, and keeps the registered address's own query", async () => {
  // `from` belongs to the registered address and has to survive next to the added parameters.
  expect(await sentTo(authorisePath('page', PAGE_CALLBACK, { scope: 'run read' }))).toEqual([
    'https://page.example/cb',
    { from: 'sign-in', code: CODE, state: STATE },
  ])
  expect(await sentTo(authorisePath('cli', LOOPBACK_CALLBACK))).toEqual([
    LOOPBACK_CALLBACK,
    { code: CODE, state: STATE },
  ])
})

// The registered address already has a `state` and a `code`. Comparing a list of pairs, not an
// object, shows that each name occurs once and that the old values are gone.
it("puts its parameters in place of those of the registered address's own query", async () => {
  const callback = 'https://page.example/cb?state=own&code=own'
  const page = { kind: 'public', redirectUris: [callback], membership: 'none', scopes: [] }
  const site = await startAccountsSite(createClientRegistry({ clients: { page } }))
  const eve = await site.person('eve@example.org')
  const { headers } = await eve.read(authorisePath('page', callback))
  expect([...new URL(headers.get('location')!).searchParams]).toEqual([
    ['state', STATE],
    ['code', CODE],
  ])
  await site.stop()
})

it('sends whoever is not signed in to the sign-in page, and from there back here', async () => {
  const path = authorisePath('mirel', MIREL_CALLBACK)
  const { status, headers } = await site.send('GET', path)
  // `returnTo` holds the whole path with its query, encoded as one value, so the same request can
  // be made again after signing in.
  expect([status, headers.get('location')]).toEqual([302, `/sign-in?${new URLSearchParams({ returnTo: path })}`])
})

it('tells the application why it can not sign somebody in', async () => {
  const eve = await site.person('eve@example.org')
  const ask = () => sentTo(authorisePath('mirel', MIREL_CALLBACK), eve)
  expect(await ask()).toEqual([MIREL_CALLBACK, { error: 'membership_required', state: STATE }])
  site.store.enrolApp(eve.accountId, 'mirel', 1)
  expect(await ask()).toEqual([MIREL_CALLBACK, { code: CODE, state: STATE }])
  // Has no WHERE, so it suspends every membership on the shared site. The later cases for `mirel`
  // are refused before memberships are looked at.
  site.db.exec("UPDATE account_app_memberships SET state = 'suspended'")
  expect(await ask()).toEqual([MIREL_CALLBACK, { error: 'account_deleting', state: STATE }])
})

// Codes are counted by session, so a fresh person starts from zero. The eleventh request is
// answered here with 429 instead of being sent back to the application.
it('allows a session ten codes at a time', async () => {
  const eve = await site.person('busy@example.org')
  const path = authorisePath('page', PAGE_CALLBACK)
  for (let count = 0; count < 10; count++) expect(await eve.read(path)).toMatchObject({ status: 302 })
  const { status, body, headers } = await eve.read(path)
  expect([status, body.error, headers.get('retry-after')]).toEqual([429, 'rate_limited', '60'])
  // A code issued at 0 expires at 60,000, and codes whose expiry is at or before now are deleted
  // before counting, so all ten places are free again.
  site.clock.advance(60_000)
  expect(await eve.read(path)).toMatchObject({ status: 302 })
})

describe('answers with an error, and does not send the browser on, for', () => {
  // Needs the "&" in front, so it can't remove the first parameter of the query.
  const without = (name: string) => authorisePath('page', PAGE_CALLBACK).replace(new RegExp(`&${name}=[^&]*`), '')

  // Each row spoils one thing in a request that would otherwise succeed, so the error can only
  // come from that. Plain PKCE appears twice because the error code depends on the kind of client.
  it.each([
    ['an unknown client', authorisePath('nobody', PAGE_CALLBACK), 'invalid_client'],
    ['an address of another client', authorisePath('page', MIREL_CALLBACK), 'invalid_redirect_uri'],
    ['an address that only begins like it', authorisePath('mirel', `${MIREL_CALLBACK}/`), 'invalid_redirect_uri'],
    ['a state that is easy to guess', authorisePath('page', PAGE_CALLBACK, { state: 'a' }), 'invalid_request'],
    ['a missing nonce', without('nonce'), 'invalid_request'],
    ['a state twice', `${authorisePath('page', PAGE_CALLBACK)}&state=${STATE}`, 'invalid_request'],
    ['an unknown parameter', authorisePath('page', PAGE_CALLBACK, { prompt: 'none' }), 'invalid_request'],
    ['a token asked for directly', authorisePath('page', PAGE_CALLBACK, { response_type: 'token' }), 'invalid_request'],
    [
      'a page with plain PKCE',
      authorisePath('page', PAGE_CALLBACK, { code_challenge_method: 'plain' }),
      'invalid_request',
    ],
    [
      'a server with plain PKCE',
      authorisePath('mirel', MIREL_CALLBACK, { code_challenge_method: 'plain' }),
      'invalid_pkce',
    ],
    ['a scope where there are none', authorisePath('mirel', MIREL_CALLBACK, { scope: '' }), 'invalid_request'],
    ['a scope of another client', authorisePath('page', PAGE_CALLBACK, { scope: 'write' }), 'invalid_scope'],
    ['a scope twice', authorisePath('page', PAGE_CALLBACK, { scope: 'run run' }), 'invalid_scope'],
    ['two blanks between scopes', authorisePath('page', PAGE_CALLBACK, { scope: 'read  run' }), 'invalid_scope'],
  ])('%s', async (_about, path, error) => {
    expect(await ada.read(path)).toMatchObject({ status: 400, body: { error } })
  })
})
