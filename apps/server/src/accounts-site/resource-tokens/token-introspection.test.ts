/*
 * Checks what the introspection endpoint tells a resource server, whom it refuses, and what the
 * discovery documents publish. One site, one client and one access token with the scope `read` are
 * set up once and shared by the tests. The order matters: the first test needs the token while it
 * is fresh, and the second moves the clock past its end. The later tests are about refusals and
 * metadata, so they don't need an active token.
 */
import { get, type IncomingMessage } from 'node:http'
import { json } from 'node:stream/consumers'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { NOTES, ORIGIN, type ResourceSite, startResourceSite } from './test/resource-site.ts'

let site: ResourceSite
let client: string
let ada: Awaited<ReturnType<ResourceSite['person']>>
let issued: { access_token: string; refresh_token: string }
beforeAll(async () => {
  site = await startResourceSite()
  client = await site.client()
  ada = await site.person('ada@example.org')
  issued = (await site.exchange(client, await ada.codeFor(client, { scope: 'read' }))).body
})
afterAll(() => site.stop())

const inactive = { status: 200, body: { active: false } }

it('tells a resource server whom a token speaks for', async () => {
  // The test clock stands still unless it is advanced, so this is also the second in which
  // `beforeAll` had the token issued. The clock counts milliseconds and the claims count seconds.
  const at = Math.floor(site.clock.now() / 1000)
  const { status, headers, body } = await site.introspect({ token: issued.access_token })
  expect([status, headers.get('cache-control'), headers.get('pragma')]).toEqual([200, 'no-store', 'no-cache'])
  expect(body).toEqual({
    active: true,
    iss: ORIGIN,
    sub: ada.accountId,
    aud: NOTES,
    client_id: client,
    scope: 'read',
    exp: at + 900,
    iat: at,
    token_type: 'Bearer',
  })
})

it('tells nothing of a token that is not for it', async () => {
  // `plans` has valid credentials but the token is for `NOTES`. It gets the same 200 as for a
  // token that doesn't exist, so it can't learn that the token is real.
  expect(await site.introspect({ token: issued.access_token }, { id: 'plans' })).toMatchObject(inactive)
  // The access token is still good here; the hint alone makes the answer inactive.
  const hinted = { token: issued.access_token, token_type_hint: 'refresh_token' }
  for (const fields of [{ token: issued.refresh_token }, { token: 'a' }, { token: '' }, hinted]) {
    expect((await site.introspect(fields)).body).toEqual(inactive.body)
  }
  // Moves the clock by exactly the 900 seconds of the token's life. A token counts as expired in
  // the very millisecond of its end, so no extra millisecond is needed.
  site.clock.advance(900_000)
  expect((await site.introspect({ token: issued.access_token })).body).toEqual(inactive.body)
})

describe('refuses', () => {
  // Needed for the string bodies below, which `fetch` would otherwise send as `text/plain`. The
  // first case leaves it out on purpose.
  const form = { 'content-type': 'application/x-www-form-urlencoded' }

  // Each case changes one part of credentials that are otherwise right. All get the same answer,
  // so a caller can't tell an unknown id from a wrong secret.
  it.each([
    ['an unknown server', { id: 'shop' }],
    ['a wrong secret', { secret: 'guess' }],
    ['no secret', { secret: '' }],
    ['no credentials', { headers: { authorization: '' } }],
  ])('%s', async (_about, credentials) => {
    const { status, headers, body } = await site.introspect({ token: issued.access_token }, credentials)
    expect([status, headers.get('www-authenticate')]).toEqual([401, 'Basic realm="oidc"'])
    expect(body).toEqual({ error: 'invalid_client', error_description: 'client authentication failed' })
  })

  // These requests carry valid credentials, since the body is read only after the server is
  // authenticated. 4097 characters are one byte more than the limit of 4096.
  it.each([
    ['a body that is no form', '{}', {}, 400, 'the body must be application/x-www-form-urlencoded'],
    ['a token twice', 'token=a&token=b', form, 400, 'a parameter is repeated'],
    ['no token', 'a=b', form, 400, 'token is required'],
    ['too much', 'a'.repeat(4097), form, 413, 'the body is too large'],
  ])('%s', async (_about, body, headers: Record<string, string>, status, error_description) => {
    expect(await site.introspect(body, { headers })).toMatchObject({ status, body: { error_description } })
  })
})

it('publishes its endpoints and what they support', async () => {
  // The request has to name the accounts site as its host, which `fetch` can't do.
  const document = await new Promise<IncomingMessage>((resolve) => {
    get(`${site.url}/.well-known/oauth-authorization-server`, { headers: { host: 'accounts.example' } }, resolve)
  })
  expect([document.statusCode, document.headers['cache-control']]).toEqual([200, 'public, max-age=300'])
  // What both discovery documents must say alike.
  const shared = {
    registration_endpoint: `${ORIGIN}/oidc/register`,
    introspection_endpoint: `${ORIGIN}/oidc/introspect`,
    introspection_endpoint_auth_methods_supported: ['client_secret_basic'],
    grant_types_supported: ['authorization_code', 'refresh_token'],
    token_endpoint_auth_methods_supported: ['none', 'client_secret_basic', 'client_secret_post'],
    code_challenge_methods_supported: ['S256'],
  }
  // `toEqual` also fails on a member that isn't listed, while `toMatchObject` below lets the
  // OpenID document have more. The scopes come in the order of the resources, and the second
  // `read` is dropped.
  expect(await json(document)).toEqual({
    issuer: ORIGIN,
    authorization_endpoint: `${ORIGIN}/oidc/authorize`,
    token_endpoint: `${ORIGIN}/oidc/token`,
    ...shared,
    scopes_supported: ['read', 'write', 'plan'],
    response_types_supported: ['code'],
  })
  expect((await site.send('/.well-known/openid-configuration')).body).toMatchObject({
    ...shared,
    scopes_supported: ['openid', 'email', 'profile', 'read', 'write', 'plan'],
  })
})
