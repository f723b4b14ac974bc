/*
 * Runs the back channel as a real HTTPS server and questions it from outside over mutual TLS. One
 * certificate authority, made while the module loads, issues the server's certificate and those of
 * the calling backends, so a test chooses who it is by the identity it hands to `ask`. `beforeAll`
 * starts a site, then a person, then a channel over that site, and the tests share them. A test
 * that needs other settings or a broken database opens a channel of its own and closes it again.
 * Codes are obtained as the person at the authorise path and then redeemed over the channel.
 */
import { once } from 'node:events'
import { Agent, request } from 'node:https'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import { aCertificateAuthority, type Identity } from '../../../test/certificates.ts'
import {
  type AccountsSite,
  authorisePath,
  MIREL_CALLBACK,
  NONCE,
  PAGE_CALLBACK,
  startAccountsSite,
  VERIFIER,
} from '../test/accounts-site.ts'
import { createBackchannelServer } from './back-channel-server.ts'

const MIREL = { type: 'dns', value: 'mirel.example' } as const
const LOCAL = { type: 'ip', value: '127.0.0.1' } as const

const authority = await aCertificateAuthority()
const tls = await authority.issue(LOCAL)
const mirel = await authority.issue(MIREL)
const kol = await authority.issue({ type: 'dns', value: 'kol.example' })

let site: AccountsSite
/**
 * Shared and replaced: the first test signs her out and puts a new person here, since `redeemable`
 * needs somebody who is still signed in.
 */
let ada: Awaited<ReturnType<AccountsSite['person']>>
let close: () => Promise<unknown>
let ask: ReturnType<typeof asking>
beforeAll(async () => {
  site = await startAccountsSite()
  ada = await site.person('ada@example.org')
  ;({ ask, close } = await openBackChannel(site))
})
afterAll(async () => {
  await close()
  await site.stop()
})

/**
 * `changes` is spread last, so it can replace any setting of the delegation, the certificate
 * included, while the rest stays as the site has it.
 */
async function openBackChannel({ store, auth }: AccountsSite, changes = {}) {
  const server = createBackchannelServer(store, {
    auth: { ...auth, delegation: { ...auth.delegation, tls, ...changes } },
  })
  // Port 0 lets the system pick a free port. `address()` knows it once the server listens, which
  // is why the event is awaited first.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  // `resolve` also receives the error if closing fails, so this promise never rejects.
  const close = () => new Promise((resolve) => server.close(resolve))
  return { ask: asking((server.address() as AddressInfo).port), close }
}

interface PeerCall {
  method?: string
  headers?: Record<string, string>
  agent?: Agent
}

/** Returns a function that sends a request with the certificate of `peer`. An empty `peer` sends one without. */
function asking(port: number) {
  // `peer` and `more` are spread after the defaults, so an identity with its own `ca` replaces the
  // one given here, and `{ method: 'GET' }` replaces POST. `headers` is taken out of `more`
  // beforehand: otherwise it would replace the merged headers and drop the content type.
  return async (peer: Partial<Identity>, path: string, body: unknown = {}, { headers, ...more }: PeerCall = {}) => {
    const asked = request({
      host: '127.0.0.1',
      port,
      path,
      method: 'POST',
      headers: { 'content-type': 'application/json', ...headers },
      ca: tls.ca,
      ...peer,
      ...more,
    })
    // A string goes out as it stands, which lets a test send an empty body or one of an exact
    // length.
    asked.end(typeof body === 'string' ? body : JSON.stringify(body))
    // `once` rejects when the request emits an error instead, so a failed handshake shows as a
    // rejection of `ask`.
    const [response] = await once(asked, 'response')
    const answer = await text(response)
    // An empty body stays '', since `JSON.parse('')` would throw. The 204 answers are compared
    // with that.
    return { status: response.statusCode, headers: response.headers, body: answer && JSON.parse(answer) }
  }
}

/**
 * Gets a fresh code from the redirect that the authorise path answers with, and builds the exact
 * members that the token route accepts around it. Each call yields a body for one exchange.
 */
async function redeemable(clientId = 'mirel', redirectUri = MIREL_CALLBACK) {
  const { headers } = await ada.read(authorisePath(clientId, redirectUri))
  return {
    version: 1,
    grant_type: 'authorization_code',
    client_id: clientId,
    code: new URL(headers.get('location')!).searchParams.get('code'),
    redirect_uri: redirectUri,
    code_verifier: VERIFIER,
    nonce: NONCE,
  }
}
/**
 * The default handle is well formed but was never issued, so it passes the check of its form and
 * is answered as revoked. A handle such as 'short' fails that check with 400.
 */
const question = (aud = 'mirel', handle = 'h'.repeat(43)) => ({ version: 1, handle, aud })
const refused = (status: number, error: string) => ({
  status,
  body: { version: 1, error, requestId: expect.stringMatching(/^[0-9a-f-]{36}$/) },
})

it('lets the backend of an application redeem a code once, and follow the person until they sign out', async () => {
  // A first enrolment, so no generation is expected yet. The delegation redeemed below then
  // reports generation 1.
  const enrolment = { version: 1, expectedGeneration: null, idempotencyKey: '0f8fad5b-d9cb-469f-a165-70867728950e' }
  expect(await ada.change('POST', '/v1/apps/mirel/enrol', enrolment)).toMatchObject({ status: 200 })

  const body = await redeemable()
  const { status, headers, body: delegation } = await ask(mirel, '/v1/token', body)
  expect([status, headers['cache-control'], headers['access-control-allow-origin']]).toEqual([
    200,
    'no-store',
    undefined,
  ])
  expect(delegation).toMatchObject({ aud: 'mirel', accountId: ada.accountId, generation: 1, nonce: NONCE })
  // The very same body again: the first exchange used up the code.
  expect(await ask(mirel, '/v1/token', body)).toMatchObject(refused(400, 'invalid_grant'))

  const asked = question('mirel', delegation.handle)
  const { parentSessionId } = delegation
  expect((await ask(mirel, '/v1/introspect', asked)).body).toMatchObject({ active: true, parentSessionId })
  // Kol asks about a live handle of Mirel under its own audience, which it may do, and hears what
  // it would hear of an unknown handle.
  expect(await ask(kol, '/v1/introspect', { ...asked, aud: 'kol' })).toMatchObject({ body: { reason: 'revoked' } })

  // Ending the parent session ends the handle that was derived from it. The answer below still has
  // status 200, because an ended handle is a valid answer and not an error.
  expect(await ada.change('POST', '/v1/logout', { version: 1, scope: 'parent' })).toMatchObject({ status: 204 })
  expect(await ask(mirel, '/v1/introspect', asked)).toMatchObject({
    status: 200,
    body: { version: 1, active: false, reason: 'revoked' },
  })
  ada = await site.person('ada.again@example.org')
})

describe('lets in', () => {
  it('nobody without a certificate of its authority', async () => {
    await expect(ask({}, '/v1/introspect')).rejects.toThrow()
    const elsewhere = await (await aCertificateAuthority()).issue(MIREL)
    // This certificate has Mirel's name but comes from another authority. `ca` is set back to the
    // server's authority so that the client accepts the server, and the failure can only come from
    // the server's refusal of the peer.
    await expect(ask({ ...elsewhere, ca: tls.ca }, '/v1/introspect')).rejects.toThrow()
  })

  it.each([
    ['a name that is not registered', [{ type: 'dns', value: 'eve.example' }], refused(403, 'wrong_audience')],
    ['the name as a URI', [{ type: 'url', value: 'mirel.example' }], refused(403, 'wrong_audience')],
    ['two registered names', [MIREL, { type: 'dns', value: 'kol.example' }], refused(403, 'wrong_audience')],
    ['an address beside the name, while Kol is there', [MIREL, LOCAL], refused(403, 'wrong_audience')],
    ['no name', [], refused(401, 'unauthorised')],
  ] as const)('a peer with %s, but refuses its requests', async (_about, names, answer) => {
    // These certificates come from the right authority, so the handshake succeeds and the refusal
    // arrives as an HTTP answer.
    const peer = await authority.issue(...names)
    // The body fits the two handle routes but not `/v1/token`. The answer is the same on all
    // three, because the peer is identified before its body is read.
    for (const path of ['/v1/token', '/v1/introspect', '/v1/revoke']) {
      expect(await ask(peer, path, question())).toMatchObject(answer)
    }
  })

  it('two peers on resumed TLS sessions, each under its own name', async () => {
    // Without keep-alive each request opens a new connection, while the agent still caches TLS
    // sessions for later rounds to resume. Both peers ask about Mirel's people in turn, so a
    // mixed-up identity would turn a 200 into a 403 or the reverse.
    const agent = new Agent({ keepAlive: false })
    for (let count = 0; count < 3; count++) {
      expect(await ask(mirel, '/v1/introspect', question(), { agent })).toMatchObject({ status: 200 })
      expect(await ask(kol, '/v1/introspect', question(), { agent })).toMatchObject(refused(403, 'wrong_audience'))
    }
  })
})

describe('answers', () => {
  // Blanks after the JSON keep it valid, so length is all that differs between the body of 16,384
  // that is accepted and the one of 16,385 that is not.
  const long = (length: number) => JSON.stringify(question()).padEnd(length)

  // Every row is asked as Mirel. The query row needs no more than a bare question mark: the route
  // is found by the part before it, so the answer is 400 and not 404.
  it.each([
    ['a path that is not there', '/v1/session', question(), {}, refused(404, 'not_found')],
    ['a GET request', '/v1/introspect', '', { method: 'GET' }, refused(400, 'invalid_request')],
    ['a query', '/v1/introspect?', question(), {}, refused(400, 'invalid_request')],
    [
      'a text',
      '/v1/introspect',
      question(),
      { headers: { 'content-type': 'text/plain' } },
      refused(400, 'invalid_request'),
    ],
    [
      'the type in capitals',
      '/v1/introspect',
      question(),
      { headers: { 'content-type': 'APPLICATION/JSON ; charset=utf-8' } },
      { status: 200 },
    ],
    ['another version', '/v1/introspect', { ...question(), version: 2 }, {}, refused(400, 'invalid_request')],
    ['a member too many', '/v1/introspect', { ...question(), scope: '' }, {}, refused(400, 'invalid_request')],
    ['a malformed handle', '/v1/revoke', question('mirel', 'short'), {}, refused(400, 'invalid_request')],
    ['a body of the greatest length', '/v1/introspect', long(16_384), {}, { status: 200 }],
    ['a body that is too long', '/v1/introspect', long(16_385), {}, refused(413, 'payload_too_large')],
    [
      'an unknown handle',
      '/v1/introspect',
      question(),
      {},
      { status: 200, body: { active: false, reason: 'revoked' } },
    ],
    ['an unknown handle to revoke', '/v1/revoke', question(), {}, { status: 204, body: '' }],
    [
      "a question for another application's people",
      '/v1/introspect',
      question('kol'),
      {},
      refused(403, 'wrong_audience'),
    ],
    ["a request to revoke another's handle", '/v1/revoke', question('kol'), {}, refused(403, 'wrong_audience')],
  ])('%s', async (_about, path, body, more, answer) => {
    expect(await ask(mirel, path, body, more)).toMatchObject(answer)
  })

  it('a backend that tries to redeem the code of another client', async () => {
    const page = await redeemable('page', PAGE_CALLBACK)
    // The page is a public client, and the token route serves clients of the kind `web`. A client
    // that nobody registered gets the same answer.
    expect(await ask(mirel, '/v1/token', page)).toMatchObject(refused(400, 'invalid_client'))
    const unknown = { ...page, client_id: 'nobody' }
    expect(await ask(mirel, '/v1/token', unknown)).toMatchObject(refused(400, 'invalid_client'))
    // Mirel is a `web` client, so this request gets as far as the audience check, which refuses
    // Kol before the code is looked at.
    expect(await ask(kol, '/v1/token', { ...page, client_id: 'mirel' })).toMatchObject(refused(403, 'wrong_audience'))
  })

  it('a failure of the database with 503, never as if the handle had ended', async () => {
    vi.spyOn(console, 'error').mockReturnValue()
    // A site of its own, as dropping the table would break the shared one for the other tests.
    const broken = await startAccountsSite()
    const channel = await openBackChannel(broken)
    broken.db.exec('DROP TABLE v1_delegations')
    expect(await channel.ask(mirel, '/v1/introspect', question())).toMatchObject(refused(503, 'storage_unavailable'))
    await channel.close()
    await broken.stop()
  })
})

it('ignores other kinds of names and knows no other client while Mirel is the only application', async () => {
  const alone = await openBackChannel(site, { registry: undefined })
  // The shared channel refuses this same pair of names with 403. Here the address is passed over
  // and the DNS name decides.
  const peer = await authority.issue(LOCAL, MIREL)
  expect(await alone.ask(peer, '/v1/introspect', question())).toMatchObject({ status: 200 })
  expect(await alone.ask(await authority.issue(LOCAL), '/v1/introspect')).toMatchObject(refused(401, 'unauthorised'))
  // The URI contains text that would look like a DNS entry if the list of names were cut at its
  // commas. It must stay one name, which belongs to no application.
  const holdingAnother = await authority.issue({ type: 'url', value: 'https://eve.example/, DNS:mirel.example, a' })
  expect(await alone.ask(holdingAnother, '/v1/introspect', question())).toMatchObject(refused(403, 'wrong_audience'))
  const unknown = { ...(await redeemable('page', PAGE_CALLBACK)), client_id: 'kol' }
  // With Mirel alone, another client id is a mistake in the request. The shared channel answers an
  // unknown client with `invalid_client` instead.
  expect(await alone.ask(peer, '/v1/token', unknown)).toMatchObject(refused(400, 'invalid_request'))
  await alone.close()
})
