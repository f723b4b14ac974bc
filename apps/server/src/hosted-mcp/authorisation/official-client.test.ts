/*
 * Runs the official client library against the server, from discovery to a refreshed token, to
 * show that an ordinary client gets in without special handling. The values pass from step to
 * step: the metadata leads to registration, the consent page's query goes back as the owner's
 * decision, and the redirect yields the code and the iss for the exchange. The last test hands
 * such an answer to a client that believes it is talking to another server.
 */
import {
  DpopSession,
  discoverOAuthServerInfo,
  exchangeAuthorization,
  IssuerMismatchError,
  refreshAuthorization,
  registerClient,
  startAuthorization,
} from '@modelcontextprotocol/client'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { aConnectingClient } from '../test/connecting-client.ts'
import { type HostedServer, PUBLIC_ORIGIN, REDIRECT, startHostedServer } from '../test/hosted-server.ts'

let server: HostedServer
beforeAll(async () => {
  server = await startHostedServer()
})
afterAll(() => server.stop())

it.each([
  ['with plain tokens', undefined],
  ['with tokens bound to its key', 'ES256'],
  ['with tokens bound to a key of another kind', 'EdDSA'],
] as const)(
  'the official client library finds the server, registers and keeps itself connected %s',
  async (_how, alg) => {
    const fetchFn = server.fetchPublic
    const found = await discoverOAuthServerInfo(`${PUBLIC_ORIGIN}/mcp`, { fetchFn })
    const { authorizationServerUrl: url, authorizationServerMetadata: metadata } = found
    expect(found.resourceMetadata?.resource).toBe(`${PUBLIC_ORIGIN}/mcp`)
    const clientMetadata = { client_name: 'Claude', redirect_uris: [REDIRECT] }
    const clientInformation = await registerClient(url, { metadata, clientMetadata, fetchFn })

    // A program on the person's device listens on another port each time.
    const redirectUri = 'http://127.0.0.1:50123/callback'
    const resource = new URL(`${PUBLIC_ORIGIN}/mcp`)
    const asking = { metadata, clientInformation, redirectUrl: redirectUri, state: 'state of the client', resource }
    const { authorizationUrl, codeVerifier } = await startAuthorization(url, asking)
    // The redirect isn't followed, so that the 302 and the address of the consent page can be
    // read.
    const sent = await fetchFn(authorizationUrl, { redirect: 'manual' })
    const page = new URL(sent.headers.get('location')!)
    expect([sent.status, page.pathname]).toEqual([302, '/oauth/consent'])
    // The page's query is the client's whole request, so it can be passed on unchanged, here and
    // for the decision below.
    const shown = await server.send('GET', `/oauth/consent-info${page.search}`, { as: null })
    expect(shown.body).toMatchObject({
      clientName: 'Claude',
      clientNameVerified: false,
      redirectHost: '127.0.0.1:50123',
      loopback: true,
      suggestedAgentId: 'claude-orvane-tavra',
    })
    const { body } = await server.decide(Object.fromEntries(page.searchParams))
    const back = new URL(body.redirectTo)
    expect([back.origin, back.searchParams.get('state')]).toEqual(['http://127.0.0.1:50123', 'state of the client'])

    // Without an alg this stays undefined, and the library asks for plain Bearer tokens. Otherwise
    // one session serves both the exchange and the refresh, so both are proved with the same key.
    const dpop = alg && (await DpopSession.create({ alg }))
    const common = { metadata, clientInformation, resource, dpop, fetchFn }
    const authorizationCode = back.searchParams.get('code')!
    // The verifier must belong to the challenge sent at the start, and the redirect, port
    // included, must be the one that the code was issued for.
    const answer = { authorizationCode, iss: back.searchParams.get('iss')!, codeVerifier, redirectUri }
    const tokens = await exchangeAuthorization(url, { ...common, ...answer })
    expect(tokens).toMatchObject({ token_type: alg ? 'DPoP' : 'Bearer', expires_in: 900, scope: 'mcp' })
    const next = await refreshAuthorization(url, { ...common, refreshToken: tokens.refresh_token! })
    expect(next.token_type).toBe(tokens.token_type)
    // A refresh hands out a new refresh token, so a client has to store the latest one.
    expect(next.refresh_token).not.toBe(tokens.refresh_token)
  },
)

it('an app that a hostile server has sent here keeps the code from that server', async () => {
  const app = await aConnectingClient(server)
  const { body } = await server.decide(app.request)
  const answer = new URL(body.redirectTo).searchParams
  const { authorizationServerMetadata: honest } = await discoverOAuthServerInfo(`${PUBLIC_ORIGIN}/mcp`, {
    fetchFn: server.fetchPublic,
  })
  const hostile = 'https://tools.example'
  const fetchFn = vi.fn<typeof fetch>()
  // A fetch that does nothing but record its calls, so any attempt to send the code would show.
  const exchanged = exchangeAuthorization(hostile, {
    metadata: { ...honest!, issuer: hostile, token_endpoint: `${hostile}/token` },
    clientInformation: { client_id: app.clientId },
    authorizationCode: answer.get('code')!,
    iss: answer.get('iss') ?? undefined,
    codeVerifier: 'v'.repeat(43),
    redirectUri: REDIRECT,
    fetchFn,
  })
  // The metadata names the hostile issuer while the answer's iss names this server. The library
  // compares them before it sends anything.
  await expect(exchanged).rejects.toThrow(IssuerMismatchError)
  // Refusing alone wouldn't be enough: the code must not have left the app either.
  expect(fetchFn).not.toHaveBeenCalled()
})
