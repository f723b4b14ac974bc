/*
 * Tests the provider as a whole: its public documents, how it answers wrong paths, methods and
 * protocols, what it logs, and what it refuses at start. Most tests share one site that issues no
 * resource tokens. Those that need another configuration start a site of their own and stop it at
 * the end.
 */
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import { createOrvaneTavraServer } from '../../server.ts'
import { createClientRegistry } from '../clients/client-registry.ts'
import { startAccountsSite } from '../test/accounts-site.ts'
import { authorizePath, ISSUER, type OpenIdSite, startOpenIdSite } from '../test/openid-site.ts'
import { createOidcProvider } from './provider.ts'

let site: OpenIdSite
beforeAll(async () => {
  site = await startOpenIdSite()
})
afterAll(() => site.stop())

it('describes itself to relying parties', async () => {
  const response = await site.visit('/.well-known/openid-configuration')
  expect(response.headers.get('cache-control')).toBe('public, max-age=300')
  // The comparison is exact, so a field too many fails as well. Without resource tokens nothing is
  // added to the provider's own fields.
  expect(await response.json()).toEqual({
    issuer: ISSUER,
    authorization_endpoint: `${ISSUER}/oidc/authorize`,
    token_endpoint: `${ISSUER}/oidc/token`,
    jwks_uri: `${ISSUER}/oidc/jwks`,
    userinfo_endpoint: `${ISSUER}/oidc/userinfo`,
    response_types_supported: ['code'],
    response_modes_supported: ['query'],
    grant_types_supported: ['authorization_code'],
    subject_types_supported: ['public'],
    id_token_signing_alg_values_supported: ['RS256'],
    token_endpoint_auth_methods_supported: ['client_secret_post', 'client_secret_basic'],
    code_challenge_methods_supported: ['S256'],
    scopes_supported: ['openid', 'email', 'profile'],
    claims_supported: ['iss', 'sub', 'aud', 'exp', 'iat', 'auth_time', 'nonce', 'email', 'email_verified'],
    prompt_values_supported: ['none', 'login'],
    claims_parameter_supported: false,
    request_parameter_supported: false,
    request_uri_parameter_supported: false,
  })
})

it('publishes the public half of its key and nothing more', async () => {
  const { keys } = await (await site.visit('/oidc/jwks')).json()
  // A private member of the key, such as `d`, would make this exact comparison fail. A modulus of
  // 2048 bits takes 342 characters, since 2048 / 6 is rounded up.
  expect(keys).toEqual([
    { kty: 'RSA', n: expect.stringMatching(/^[\w-]{342}$/), e: 'AQAB', kid: 'key-1', use: 'sig', alg: 'RS256' },
  ])
})

describe('answers', () => {
  // The last column is the Allow header, which is set only when the path exists but the method is
  // wrong. Anything under `/oidc/` belongs to the provider, so unknown paths there get its own
  // 404.
  it.each([
    ['OPTIONS', '/oidc/token', 405, 'POST'],
    ['POST', '/oidc/authorize', 405, 'GET'],
    ['POST', '/oidc/register', 404, null],
    ['POST', '/oidc/introspect', 404, null],
    ['GET', '/oidc/', 404, null],
    // The provider serves this path only while there are resource tokens.
    ['GET', '/.well-known/oauth-authorization-server', 404, null],
  ])('%s %s with %i', async (method, path, status, allowed) => {
    // Paths outside the provider's own prefix are matched only on the host of the accounts site,
    // so the last row needs this header to get as far as the route table.
    const { status: answered, headers } = await site.visit(path, { method, headers: { host: 'accounts.example' } })
    expect([answered, headers.get('allow')]).toEqual([status, allowed])
  })

  it('nothing that pages of the web vault could read', async () => {
    const { headers } = await site.visit('/oidc/userinfo')
    expect(headers.get('access-control-allow-origin')).toBeNull()
  })

  it('nothing over plain HTTP', async () => {
    // The protocol is checked before the route is looked up, so even a public document is refused.
    const headers = { 'x-forwarded-proto': 'http' }
    const response = await site.visit('/.well-known/openid-configuration', { headers })
    expect([response.status, await response.json()]).toEqual([
      403,
      { error: 'invalid_request', error_description: 'HTTPS is required' },
    ])
  })
})

it('logs only the name of an unexpected error', async () => {
  const log = vi.fn()
  // The message holds an email address, which must reach neither the answer nor the log. Only the
  // class name, RangeError, may appear.
  function emailOf(): never {
    throw new RangeError('ada@example.org')
  }
  // A separate site, because this `emailOf` would break the shared one for the other tests.
  const broken = await startOpenIdSite({ emailOf, log })
  const cookie = broken.cookieOf(await broken.signUp('ada@example.org'))
  const response = await broken.visit(authorizePath(), { headers: { cookie } })
  expect([response.status, await response.json()]).toEqual([500, { error: 'server_error' }])
  expect(log.mock.calls).toEqual([['oidc: unexpected failure (RangeError)']])
  await broken.stop()
})

it('is not there while it is off', async () => {
  const off = await startAccountsSite()
  // With no provider to claim the path, the request falls through to the rest of the server, which
  // answers 401.
  expect(await off.send('GET', '/.well-known/openid-configuration')).toMatchObject({ status: 401 })
  await off.stop()
})

const registry = createClientRegistry({ oidc: true })

it('needs the site on which people sign in', () => {
  const { accounts, store } = site
  // The accounts are given, but not the v1 routes. The signer can be an empty object, as the call
  // is expected to throw.
  const auth = { mode: 'accounts', accounts, oidc: { issuer: ISSUER, registry, signer: {} as never } } as const
  expect(() => createOrvaneTavraServer(store, { auth })).toThrow(
    'the OIDC provider needs accounts mode with the v1 routes',
  )
})

it('needs an origin that relying parties can compare', () => {
  // The trailing slash added below makes the issuer more than an origin. Relying parties compare
  // issuers as strings, and addresses built from it would get a double slash, as in
  // `//oidc/token`. The check comes first, so the empty signer is never read.
  const options = { accounts: site.accounts, csrfKey: Buffer.alloc(32), registry }
  expect(() => createOidcProvider({ ...options, signer: {} as never, issuer: `${ISSUER}/` })).toThrow(
    'the OIDC issuer must be an exact origin',
  )
})
