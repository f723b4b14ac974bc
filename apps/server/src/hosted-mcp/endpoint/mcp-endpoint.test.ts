/*
 * Drives the hosted MCP endpoint over HTTP and checks what a client gets back: status, body and
 * the headers that say what to prove next. A test usually gets an access token from the connecting
 * client, sends a JSON-RPC message with `post`, and compares the whole refusal, so the wording and
 * order of a challenge count too. Server and client are module variables that are made anew before
 * each test, since tests move the clock, rewrite stored tokens and stop agents. Tests about
 * timing, methods or streams go around `post`, because they need control over the raw request.
 */
import { once } from 'node:events'
import { request as httpRequest } from 'node:http'
import { Client, StreamableHTTPClientTransport } from '@modelcontextprotocol/client'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { aGrant } from '../../agents/test/records.ts'
import { aProofKey } from '../../oauth/dpop/test/proofs.ts'
import { aConnectingClient } from '../test/connecting-client.ts'
import { type HostedServer, PUBLIC_ORIGIN, startHostedServer } from '../test/hosted-server.ts'

const RESOURCE = `${PUBLIC_ORIGIN}/mcp`
const METADATA = `resource_metadata="${PUBLIC_ORIGIN}/.well-known/oauth-protected-resource/mcp"`
const LIST_TOOLS = { jsonrpc: '2.0', id: 1, method: 'tools/list' }
/**
 * Unknown, expired and stopped tokens share this text, because `identify` refuses alike whenever
 * the lookup returns null.
 */
const INVALID = 'The access token is invalid or expired'

let server: HostedServer
let client: Awaited<ReturnType<typeof aConnectingClient>>
beforeEach(async () => {
  // The server has to come first, since the client is made for this one server.
  server = await startHostedServer()
  client = await aConnectingClient(server)
})
afterEach(() => server.stop())

/** Sends one message of the older revision, which needs no headers of its own. */
function post(headers: Record<string, string>, body: unknown = LIST_TOOLS) {
  const json = { 'content-type': 'application/json', accept: 'application/json, text/event-stream' }
  return server.send('POST', '/mcp', { as: null, headers: { ...json, ...headers }, body })
}

/** Returns tokens that are bound to a key, and what makes requests with them. */
async function connectWithKey() {
  // The code is redeemed twice. The first proof has no nonce, so it is refused with one in
  // `dpop-nonce`, and the second proof carries it. This relies on the refusal leaving the code
  // usable. Proofs take their time from the server's clock, which tests can move.
  const { prove } = await aProofKey()
  const tokenRequest = { method: 'POST', url: `${PUBLIC_ORIGIN}/oauth/token` }
  const code = await client.askForCode()
  const refused = await client.redeem(code, {}, { dpop: await prove({ ...tokenRequest, nowMs: server.clock.now() }) })
  const nonce = refused.headers.get('dpop-nonce')!
  const dpop = await prove({ ...tokenRequest, nowMs: server.clock.now(), nonce })
  const { access_token: accessToken } = (await client.redeem(code, {}, { dpop })).body
  // The address has a query that `resourceUrl` lacks. The proof has to work all the same, since
  // RFC 9449 leaves query and fragment out of the comparison.
  const proof = (nonce?: string) =>
    prove({ method: 'POST', url: `${RESOURCE}?from=here`, nowMs: server.clock.now(), accessToken, nonce })
  return { accessToken, nonce, proof }
}

describe.each([
  ['2025-11-25', 'legacy'],
  ['2026-07-28', { pin: '2026-07-28' }],
] as const)('the official client (%s)', (_revision, mode) => {
  it('reaches the tools of its own account', async () => {
    const { access_token: token } = await client.connect()
    const asking = new Client({ name: 'test', version: '1' }, { versionNegotiation: { mode } })
    const requestInit = { headers: { authorization: `Bearer ${token}` } }
    await asking.connect(
      new StreamableHTTPClientTransport(new URL(RESOURCE), { fetch: server.fetchPublic, requestInit }),
    )
    // Changes with every tool that is added or removed.
    expect((await asking.listTools()).tools).toHaveLength(8)
    const { structuredContent } = await asking.callTool({ name: 'tavra_profile', arguments: {} })
    expect(structuredContent).toEqual({ id: server.accountId, name: 'Orvane Tavra account' })
    await asking.close()
  })
})

describe('a request without a token that works', () => {
  it('learns both ways to prove itself, and where to ask the owner', async () => {
    const { status, body, headers } = await post({})
    expect([status, body]).toEqual([
      401,
      { error: 'unauthorized', error_description: 'Orvane Tavra MCP authentication is required' },
    ])
    // One header holds both challenges, joined by a comma. Each has its own realm and metadata
    // address, and only the DPoP one lists algorithms.
    expect(headers.get('www-authenticate')).toBe(
      `Bearer realm="orvane-tavra-mcp", ${METADATA}, DPoP realm="orvane-tavra-mcp", algs="ES256 EdDSA", ${METADATA}`,
    )
    // A page's script can read this header of a cross-origin answer only if it is exposed.
    expect(headers.get('access-control-expose-headers')).toContain('www-authenticate')
    expect(headers.has('dpop-nonce')).toBe(false)
  })

  // The pattern wants one blank and 20 to 200 characters without blanks. A second blank or 19
  // characters fail it, and the answer is then a Bearer challenge whatever was sent. With 20
  // characters, `dpop` in small letters passes, so that token is looked up and refused under its
  // own scheme.
  it.each([
    ['two blanks', () => 'Bearer  aaaaaaaaaaaaaaaaaaaa', 'Bearer', 'Malformed Authorization header'],
    ['a short token', () => `Bearer ${'a'.repeat(19)}`, 'Bearer', 'Malformed Authorization header'],
    ['an unknown token', () => `dpop ${'a'.repeat(20)}`, 'DPoP', INVALID],
    ["the owner's session", () => `Bearer ${server.sessionToken}`, 'Bearer', INVALID],
  ])('is refused with %s', async (_about, authorization, scheme, description) => {
    const { status, body, headers } = await post({ authorization: authorization() })
    expect([status, body]).toEqual([401, { error: 'invalid_token', error_description: description }])
    expect(headers.get('www-authenticate')).toBe(
      `${scheme} realm="orvane-tavra-mcp", error="invalid_token", error_description="${description}", ` +
        `${scheme === 'DPoP' ? 'algs="ES256 EdDSA", ' : ''}${METADATA}`,
    )
  })

  // Expiry and a stop make the lookup return null. A moved server is different: the token is still
  // found, but its audience no longer equals `resourceUrl`, hence the other description.
  it.each([
    ['the token has expired', () => server.clock.advance(15 * 60_000), INVALID],
    ['the owner has stopped all agents', stopAllAgents, INVALID],
    [
      'the server has moved',
      () => server.store.db.exec("UPDATE remote_mcp_tokens SET audience = 'https://old.example/mcp'"),
      'The access token was not issued for this resource',
    ],
  ])('is refused once %s', async (_about, change, description) => {
    const authorization = `bearer ${(await client.connect()).access_token}`
    // Shows that the token worked before the change, so the 401 afterwards can only come from the
    // change. The small `bearer` is accepted too.
    expect((await post({ authorization })).status).toBe(200)
    await change()
    expect(await post({ authorization })).toMatchObject({ status: 401, body: { error_description: description } })
  })
})

describe('a token that is bound to a key', () => {
  it('works with a fresh proof, once per proof', async () => {
    const { accessToken, nonce, proof } = await connectWithKey()
    const authorization = `DPoP ${accessToken}`
    const refused = await post({ authorization, dpop: await proof() })
    expect(refused).toMatchObject({ status: 401, body: { error: 'use_dpop_nonce' } })
    // The token exchange and the endpoint share one `dpop`, so the nonce from the exchange is the
    // one that is asked for here.
    expect(refused.headers.get('dpop-nonce')).toBe(nonce)

    const dpop = await proof(nonce)
    expect((await post({ authorization, dpop })).status).toBe(200)
    const again = { error: 'invalid_dpop_proof', error_description: 'The DPoP proof was already used' }
    // The same proof again, still fresh and with the right nonce, fails only because it was used.
    expect(await post({ authorization, dpop })).toMatchObject({ status: 401, body: again })
  })

  it('doesn’t work without a proof, and other tokens need none', async () => {
    const { accessToken } = await connectWithKey()
    const { access_token: plain } = await client.connect()
    // The challenge names the scheme that would work, not the one that was sent. The first and
    // third are refused by `identify`; the second passes it and fails in `assertProof`, as no
    // proof came along.
    const refusals = [`Bearer ${accessToken}`, `DPoP ${accessToken}`, `DPoP ${plain}`].map(async (authorization) => {
      const { body, headers } = await post({ authorization })
      return [headers.get('www-authenticate')?.split(' ')[0], body.error_description]
    })
    expect(await Promise.all(refusals)).toEqual([
      ['DPoP', 'This access token is DPoP-bound; use the DPoP scheme with a proof'],
      ['DPoP', 'A DPoP proof is required for this access token'],
      ['Bearer', 'This access token is not DPoP-bound; use the Bearer scheme'],
    ])
  })
})

it.each(['GET', 'DELETE', 'TRACE'])('a client that sends %s is told to use POST', async (method) => {
  const headers = { authorization: `Bearer ${(await client.connect()).access_token}` }
  // Uses Node's own request because `fetch` refuses to send TRACE. The body is drained with
  // `resume`, so that the connection isn't held up by unread data.
  const [answer] = await once(httpRequest(`${server.url}/mcp`, { method, headers }).end(), 'response')
  expect([answer.resume().statusCode, answer.headers.allow]).toEqual([405, 'POST'])
})

it('the owner sees when a client was last there', async () => {
  const lastUse = () => server.accounts.service.agentCredentials.list(server)[0]?.lastUsedAt
  const authorization = `Bearer ${(await client.connect()).access_token}`
  expect(lastUse()).toBeNull()
  await post({ authorization })
  // The time of use is kept to the minute: a call at 12:34:56.789 shows as 12:34:00.000.
  const minute = new Date(server.clock.now()).setUTCSeconds(0, 0)
  expect(lastUse()).toBe(new Date(minute).toISOString())
})

it('pages of other origins can’t call', async () => {
  const authorization = `Bearer ${(await client.connect()).access_token}`
  const statusFrom = async (origin: string) => (await post({ authorization, origin })).status
  expect(await statusFrom(PUBLIC_ORIGIN)).toBe(200)
  expect(await statusFrom('http://127.0.0.1:4173')).toBe(200)
  // Browsers send the text `null` for pages without an origin of their own, such as sandboxed
  // frames. It is a value like any other and not the same as a missing header.
  expect(await statusFrom('null')).toBe(403)
  // Begins like the public origin, so it would pass if only the start were compared.
  expect(await statusFrom('https://vault.example.evil.example')).toBe(403)
})

describe('a body', () => {
  /** Begins a request whose body hasn't arrived yet. */
  function begin(headers: Record<string, string>) {
    // The promised 50 bytes make the server expect a body. Node would hold the headers back until
    // the first of it, so they are flushed.
    const begun = httpRequest(`${server.url}/mcp`, { method: 'POST', headers: { 'content-length': '50', ...headers } })
    begun.flushHeaders()
    return { begun, answered: once(begun, 'response').then(([answer]) => answer.resume().statusCode as number) }
  }

  // No byte of the body is ever sent, so this would hang if the body were read before the token
  // was checked.
  it('of a stranger isn’t waited for', async () => {
    const { begun, answered } = begin({})
    expect(await answered).toBe(401)
    begun.destroy()
  })

  it('that arrives after the connection has ended does nothing', async () => {
    const { begun, answered } = begin({ authorization: `Bearer ${(await client.connect()).access_token}` })
    // With 49 of 50 bytes sent, the server still waits. The pause lets it identify the caller
    // before the stop, so the 401 must come from the second check, after the last byte.
    begun.write(' '.repeat(49))
    await new Promise((resolve) => setTimeout(resolve, 50))
    await stopAllAgents()
    begun.end(' ')
    expect(await answered).toBe(401)
  })

  it('has the limit of every other body', async () => {
    const authorization = `Bearer ${(await client.connect()).access_token}`
    const message = { error: 'invalid_request', message: 'request body too large' }
    // Too long a body is refused in the server's own error form, broken JSON in that of JSON-RPC,
    // where -32700 is a parse error.
    expect(await post({ authorization }, ' '.repeat(1_000_001))).toMatchObject({ status: 400, body: message })
    expect(await post({ authorization }, '{')).toMatchObject({ status: 400, body: { error: { code: -32700 } } })
  })
})

describe('a use that waits for the owner', () => {
  /** Begins a use as a client of this version does, on a server whose host has set `stepUpProtocolVersion`. */
  async function beginUse(stepUpProtocolVersion: string | null, version: string) {
    // The version is fixed when a server is made, so the one from `beforeEach` is replaced. Both
    // variables are set again, because `post` and `afterEach` use them.
    await server.stop()
    server = await startHostedServer({ stepUpProtocolVersion })
    client = await aConnectingClient(server)
    const { accountId, store } = server
    const agentId = 'claude-orvane-tavra'
    store.putAgentGrant(accountId, aGrant({ ownerUserId: accountId, agentId, allowedHosts: ['example.com'] }))

    const authorization = `Bearer ${(await client.connect()).access_token}`
    const use = { name: 'tavra_use_credential', arguments: { grantId: 'grant-1', site: 'https://example.com' } }
    const message = { jsonrpc: '2.0', id: 1, method: 'tools/call', params: use }
    return post({ authorization, 'mcp-protocol-version': version }, message)
  }

  // Null never steps up. Otherwise versions compare as text, and `2025-06-18` is less than
  // `2025-11-25`.
  it.each([
    ['while the host asks for no more', null, '2025-11-25'],
    ['to clients of older versions', '2025-11-25', '2025-06-18'],
  ])('is reported by the tool %s', async (_when, stepUpProtocolVersion, version) => {
    const { status, body } = await beginUse(stepUpProtocolVersion, version)
    expect([status, body.result.structuredContent.status]).toEqual([200, 'awaiting_approval'])
  })

  it('sends clients of newer versions back to the owner', async () => {
    // Equal versions count as new enough.
    const { status, body, headers } = await beginUse('2025-11-25', '2025-11-25')
    // The scope names the approval that the use has just created, so its id has to be read from
    // the store.
    const [approval] = server.store.listAgentApprovals(server.accountId)
    const scope = `mcp approval:${approval?.id}`
    const description = 'This use needs your approval in Orvane Tavra'
    const refusal = { error: 'insufficient_scope', error_description: description, scope }
    expect(status).toBe(403)
    expect(body).toEqual({ ...refusal, operationHandle: expect.any(String), approval: expect.any(Object) })
    expect(headers.get('www-authenticate')).toBe(
      `Bearer realm="orvane-tavra-mcp", error="insufficient_scope", error_description="${description}", ` +
        `scope="${scope}", ${METADATA}`,
    )
  })
})

it('only a use sends a client back to the owner', async () => {
  await server.stop()
  server = await startHostedServer({ stepUpProtocolVersion: '2025-11-25' })
  client = await aConnectingClient(server)
  const authorization = `Bearer ${(await client.connect()).access_token}`
  // The same versions that lead to a 403 for a use. Listing tools leaves nothing pending, so the
  // answer passes through.
  expect((await post({ authorization, 'mcp-protocol-version': '2025-11-25' })).status).toBe(200)
})

it('a client that asks for news is told that there will be none, so no stream stays open', async () => {
  const meta = {
    'io.modelcontextprotocol/protocolVersion': '2026-07-28',
    'io.modelcontextprotocol/clientInfo': { name: 'test', version: '1' },
    'io.modelcontextprotocol/clientCapabilities': {},
  }
  const headers = {
    authorization: `Bearer ${(await client.connect()).access_token}`,
    'content-type': 'application/json',
    accept: 'application/json, text/event-stream',
    'mcp-protocol-version': '2026-07-28',
    'mcp-method': 'subscriptions/listen',
  }
  const params = { notifications: { toolsListChanged: true }, _meta: meta }
  const body = JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'subscriptions/listen', params })
  const answer = await server.fetchPublic(RESOURCE, { method: 'POST', headers, body })
  expect([answer.status, answer.headers.get('content-type')]).toEqual([200, 'text/event-stream'])
  // Reading the text ends only when the stream does, so a stream left open would time out here.
  expect(await answer.text()).toContain('"resultType":"complete"')
})

async function stopAllAgents() {
  const headers = { authorization: `Bearer ${server.sessionToken}` }
  // Checked here, so that a failed stop shows up as such and not as a wrong status later in a
  // test.
  expect((await server.send('POST', '/api/agent/v1/stop-all', { as: null, headers })).status).toBe(200)
}
