/*
 * Tests the consent of an owner over HTTP, from the page a client opens to the code it redeems.
 * One server, one account and one clock serve all tests, so what a test leaves behind is seen by
 * the next: credentials are compared with a count taken before or searched for by label, and time
 * is never set back. The clients either register themselves or are known by a metadata document,
 * which a local function answers in place of the network.
 */
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { query } from '../../../database/query.ts'
import { aConnectingClient, refusalOf } from '../../test/connecting-client.ts'
import { type HostedServer, PUBLIC_ORIGIN, REDIRECT, startHostedServer } from '../../test/hosted-server.ts'

const UNKNOWN_CLIENT = '401 unauthorized_client: Unknown client'
const WRONG_REDIRECT = '400 invalid_request: Invalid OAuth redirect URI'
const WRONG_REQUEST = '400 invalid_request: Invalid OAuth request'
const WITHOUT_PKCE = '400 invalid_request: PKCE S256 is required'
const WRONG_SCOPE = '400 invalid_scope: Only the mcp scope is supported'
const UNFETCHED = '400 invalid_client_metadata: The client metadata document could not be fetched'
const UNREACHABLE = 'https://unreachable.example'
const WRONG_RESOURCE = '400 invalid_target: The requested resource is not served by this authorisation server'

let server: HostedServer
/** The document that every site has about its client, but for one that this server can't reach. */
async function fetchClientMetadata({ origin, pathname }: URL) {
  if (origin === UNREACHABLE) throw new Error('getaddrinfo ENOTFOUND')
  // The query is left out of client_id, so a client id with a query gets a document that names
  // another one.
  const about = { client_id: origin + pathname, client_name: 'Cursor', redirect_uris: [`${origin}/callback`] }
  return { status: 200, contentType: 'application/json', text: JSON.stringify(about) }
}

beforeAll(async () => {
  server = await startHostedServer({ fetchClientMetadata })
})
afterAll(() => server.stop())

const credentials = () => server.accounts.service.agentCredentials.list({ accountId: server.accountId })
/**
 * Redirects aren't followed, so that a test can look at the 302 and its headers.
 */
const get = (path: string, parameters: Record<string, string>) =>
  fetch(`${server.url}${path}?${new URLSearchParams(parameters)}`, { redirect: 'manual' })

describe('the owner', () => {
  // A label holds 80 characters, of which " remote connection" takes 18, so 62 are left for the
  // name. In the last case the 62nd would be the first half of the emoji, and the name ends after
  // 61 rather than with a broken character.
  it.each([
    ['a name', 'Claude', 'Claude remote connection'],
    ['a name with control characters', 'My\tagent\n', 'My agent remote connection'],
    ['a name that would turn the text around it', 'Claude\u202e', 'Claude remote connection'],
    ['no name', ' \u0007 ', 'MCP client remote connection'],
    ['a name with letters that nobody sees', '\u3164\u2800Cursor', 'Cursor remote connection'],
    ['a long name', 'x'.repeat(80), `${'x'.repeat(62)} remote connection`],
    ['a name that is cut inside a pair', `${'x'.repeat(61)}😀 agent`, `${'x'.repeat(61)} remote connection`],
  ])('connects a client with %s', async (_about, name, label) => {
    const client = await aConnectingClient(server, name)
    const { body } = await client.redeem(await client.askForCode())
    expect(body.scope).toBe('mcp')
    const made = { label, agentId: 'claude-orvane-tavra', channel: 'mcp', status: 'active' }
    expect(credentials()).toContainEqual(expect.objectContaining(made))
  })

  it('connects a client that was registered before names were cleaned', async () => {
    const client = await aConnectingClient(server)
    const rename = 'UPDATE remote_mcp_clients SET client_name = ? WHERE client_id = ?'
    // Written straight to the table, since a registration would have cleaned the name.
    query(server.store.db, rename).run('\u0007', client.clientId)
    const countNameless = () => credentials().filter(({ label }) => label === 'MCP client remote connection').length
    // The case without a name may already have made a credential with this label, so only the
    // difference counts.
    const before = countNameless()
    await client.askForCode()
    expect(countNameless()).toBe(before + 1)
  })

  it('connects a client that never registered and is known by its document', async () => {
    const { request, redeem } = await aConnectingClient(server)
    const id = { client_id: 'https://client.example/app.json', redirect_uri: 'https://client.example/callback' }
    const page = await get('/oauth/authorize', { ...request, ...id })
    expect(page.status).toBe(302)
    const { body } = await server.decide({ ...request, ...id })
    const code = new URL(body.redirectTo).searchParams.get('code')!
    expect(refusalOf(await redeem(code, id))).toBe('200')
    expect(credentials().map(({ label }) => label)).toContain('Cursor remote connection')

    // The document lists just the callback of its own site. Both the page and the decision have to
    // check this, as a decision can be sent without ever opening the page.
    const elsewhere = { ...request, ...id, redirect_uri: 'https://thief.example/callback' }
    expect((await get('/oauth/authorize', elsewhere)).status).toBe(400)
    expect(refusalOf(await server.decide(elsewhere))).toBe(WRONG_REQUEST)
  })

  it('connects such a client while strangers make the server fetch documents without end', async () => {
    const { request, redeem } = await aConnectingClient(server)
    const claude = { client_id: 'https://claude.example/app.json', redirect_uri: 'https://claude.example/callback' }
    const ask = (path: string, id: object) => get(path, { ...request, ...id })
    // Each request comes from another address, so no limit for one address stops them. The other
    // parameters are missing, but the document is fetched before that is noticed.
    for (let sent = 0; sent < 25; sent++) {
      const headers = { 'x-forwarded-for': `192.0.2.${sent}` }
      await server.send('GET', `/oauth/authorize?client_id=https://stranger.example/${sent}`, { as: null, headers })
    }

    expect((await ask('/oauth/authorize', claude)).status).toBe(302)
    // The name is the host and not "Cursor", which the document would have given: it hasn't been
    // fetched, and the owner is asked all the same.
    expect(await (await ask('/oauth/consent-info', claude)).json()).toMatchObject({
      clientName: 'claude.example',
      redirectHost: 'claude.example',
      suggestedAgentId: 'claude-orvane-tavra',
    })
    const elsewhere = { ...request, ...claude, redirect_uri: 'https://thief.example/callback' }
    // The decision fetches the document on the owner's own allowance, so the redirect that the
    // page let through is checked now. A denial is checked as well, because it also sends the
    // browser to that address.
    for (const decision of ['approve', 'deny']) {
      expect((await server.decide(elsewhere, decision)).status).toBe(400)
    }
    const { body } = await server.decide({ ...request, ...claude })
    const code = new URL(body.redirectTo).searchParams.get('code')!
    expect(refusalOf(await redeem(code, claude))).toBe('200')
    // Strangers have used up the fetches of this minute, which other tests need.
    server.clock.advance(60_000)
  })

  it('connects a program on their own device whose document can’t be fetched, and nothing else without one', async () => {
    const { request, redeem } = await aConnectingClient(server)
    const program = { client_id: `${UNREACHABLE}/app.json`, redirect_uri: REDIRECT }
    expect((await get('/oauth/authorize', { ...request, ...program })).status).toBe(302)
    const shown = await (await get('/oauth/consent-info', program)).json()
    expect(shown).toMatchObject({ clientName: 'unreachable.example', loopback: true })
    const { body } = await server.decide({ ...request, ...program })
    const code = new URL(body.redirectTo).searchParams.get('code')!
    expect(refusalOf(await redeem(code, program))).toBe('200')

    // The same client id with a redirect to a website: without a document, nothing shows that the
    // site belongs to the client.
    const website = { ...request, ...program, redirect_uri: `${UNREACHABLE}/callback` }
    expect(refusalOf(await server.decide(website))).toBe(UNFETCHED)
    // The redirect is still on the device, but this document can be fetched and doesn't list it. A
    // loopback redirect makes up for a missing document, not for one that says otherwise.
    const otherwiseDescribed = { ...request, client_id: 'https://client.example/app.json' }
    expect(refusalOf(await server.decide(otherwiseDescribed))).toBe(WRONG_REQUEST)
  })

  // A field set to undefined drops out of the JSON body, so it is missing from the request. The
  // lists are there because a JSON body, unlike a query, can hold values that aren't text. A
  // challenge of 42 characters is one short of a SHA-256 hash in base64url.
  it.each([
    ['an app that there is none of', { agent_id: 'my-agent' }, '400 invalid_request: Choose a supported app'],
    ['an unknown client', { client_id: 'otc_unknown' }, UNKNOWN_CLIENT],
    ['no client', { client_id: undefined }, UNKNOWN_CLIENT],
    ['an answer without a code', { response_type: 'token' }, WRONG_REQUEST],
    ['a redirect to another site', { redirect_uri: 'https://thief.example/callback' }, WRONG_REQUEST],
    ['a request without PKCE', { code_challenge: undefined }, WITHOUT_PKCE],
    ['a challenge that is too short', { code_challenge: 'c'.repeat(42) }, WITHOUT_PKCE],
    ['a list as challenge', { code_challenge: ['c'.repeat(43)] }, WITHOUT_PKCE],
    ['plain PKCE', { code_challenge_method: 'plain' }, WITHOUT_PKCE],
    ['a wider scope', { scope: 'mcp vault' }, WRONG_SCOPE],
    ['a list as scope', { scope: ['mcp'] }, WRONG_SCOPE],
    [
      'an approval that there is none of',
      { scope: 'mcp approval:1' },
      '400 invalid_scope: The approval scope is unavailable',
    ],
    ['another resource', { resource: PUBLIC_ORIGIN }, WRONG_RESOURCE],
  ])('can’t allow %s', async (_what, change, refusal) => {
    const client = await aConnectingClient(server)
    const before = credentials().length
    expect(refusalOf(await server.decide({ ...client.request, ...change }))).toBe(refusal)
    // A refused request must not leave a credential behind, so the checks have to come before one
    // is made.
    expect(credentials()).toHaveLength(before)
  })

  it.each([
    ['empty', { scope: '', resource: '', state: '' }],
    ['null', { scope: null, resource: null, state: null }],
  ])('allows a request in which every field that may be missing is %s', async (_what, change) => {
    const { request } = await aConnectingClient(server)
    const { body } = await server.decide({ ...request, ...change })
    // An empty state counts as none and isn't sent back, so just the code and the issuer are left.
    expect([...new URL(body.redirectTo).searchParams.keys()]).toEqual(['code', 'iss'])
  })

  it('says no, which brings the browser back to the client alone', async () => {
    const { request } = await aConnectingClient(server)
    const { body } = await server.decide({ ...request, state: 'a b' }, 'deny')
    const refusal =
      'error=access_denied&error_description=The+user+denied+the+request&state=a+b&iss=https%3A%2F%2Fvault.example'
    expect(body).toEqual({ redirectTo: `${REDIRECT}?${refusal}` })
    // Even a refusal must not send the browser to an address that the client hasn't registered.
    const elsewhere = { ...request, redirect_uri: 'https://thief.example/' }
    expect(refusalOf(await server.decide(elsewhere, 'deny'))).toBe(WRONG_REDIRECT)
    // Anything but "approve" or "deny" is turned down instead of being taken for one of them.
    expect(refusalOf(await server.decide(request, 'perhaps'))).toBe('403 access_denied: connection denied')
  })

  it('has to have signed in just now, and an agent can’t consent for them', async () => {
    const client = await aConnectingClient(server)
    const { credential } = server.accounts.service.agentCredentials.issue(
      { accountId: server.accountId, fresh: true },
      { agentId: 'bot', label: 'Laptop', channel: 'cli' },
    )
    expect(refusalOf(await server.decide(client.request, 'approve', credential))).toMatch(/^403 forbidden_principal/)
    // An hour later the session still exists but is too old to approve with. The shared clock
    // stays ahead, so tests that need an approval have to run before this one.
    server.clock.advance(60 * 60_000)
    const refusal = '401 reauth_required: sign in again to create an agent credential'
    expect(refusalOf(await server.decide(client.request))).toBe(refusal)
    const used = 'SELECT last_used_at FROM remote_mcp_clients WHERE client_id = ?'
    // The failed approval must not mark the client as allowed, since clients that nobody allowed
    // are the ones forgotten after a day.
    expect(query(server.store.db, used).get(client.clientId)).toMatchObject({ last_used_at: null })
  })
})

describe('the page that asks the owner', () => {
  it('can’t be framed, and gets the whole request', async () => {
    const { request } = await aConnectingClient(server)
    // The state holds the characters that separate parameters. Were it copied without encoding,
    // the page would read a state of "a" and an extra parameter b.
    const answer = await get('/oauth/authorize', { ...request, state: 'a&b=c' })
    const page = new URL(answer.headers.get('location')!)
    expect(Object.fromEntries(page.searchParams)).toEqual({ ...request, state: 'a&b=c' })
    expect(answer.headers.get('x-frame-options')).toBe('DENY')
  })

  // The resource has to match exactly: one slash at the end makes it another one. The last client
  // id has a query, which its document doesn't repeat, so the two differ.
  it.each([
    ['from an unknown client', { client_id: 'otc_unknown' }, UNKNOWN_CLIENT],
    [
      'with a redirect that another client registered',
      { redirect_uri: 'https://other.example/callback' },
      WRONG_REDIRECT,
    ],
    ['for another resource', { resource: `${PUBLIC_ORIGIN}/mcp/` }, WRONG_RESOURCE],
    [
      'from a client whose document is another one’s',
      { client_id: 'https://thief.example/app.json?copied', redirect_uri: 'https://thief.example/callback' },
      '400 invalid_client_metadata: client metadata document client_id must equal its URL',
    ],
  ])('isn’t opened for a request %s', async (_about, change, refusal) => {
    // Registers the other redirect for real, so the refusal shows that a redirect counts for its
    // own client only and not for whoever names it.
    await aConnectingClient(server, 'Other', 'https://other.example/callback')
    const { request } = await aConnectingClient(server)
    const answer = await get('/oauth/authorize', { ...request, ...change })
    expect(refusalOf({ status: answer.status, body: await answer.json() })).toBe(refusal)
  })

  it.each([
    ['from an unknown client', {}, 401, 'add it again'],
    ['whose document can’t be fetched', { client_id: `${UNREACHABLE}/app.json` }, 400, 'can reach the internet'],
    ['that is written wrongly', { client_id: 'https://client.example' }, 400, 'Update the app'],
  ])('tells a person in plain words why it isn’t opened for a request %s', async (_about, change, status, advice) => {
    // The redirect leads to a website, not to the device. With a loopback redirect, the client
    // whose document can't be fetched would be let through.
    const request = { client_id: 'otc_unknown', redirect_uri: `${UNREACHABLE}/callback`, ...change }
    // As Chromium sends it.
    const headers = { accept: 'text/html,application/xhtml+xml,application/xml;q=0.9,*/*;q=0.8' }
    // The accept header decides who gets the page: without text/html in it, the same refusal is
    // JSON, as the cases above expect.
    const answer = await fetch(`${server.url}/oauth/authorize?${new URLSearchParams(request)}`, { headers })
    expect([answer.status, answer.headers.get('content-type')]).toEqual([status, 'text/html; charset=utf-8'])
    expect(await answer.text()).toContain(advice)
  })

  it('never shows one client while another one would get the code', async () => {
    const [shown, hidden] = [await aConnectingClient(server), await aConnectingClient(server)]
    // Of two equal names the later one wins when the query becomes an object, so the hidden client
    // would take the place of the shown one.
    const twice = `${new URLSearchParams(shown.request)}&client_id=${hidden.clientId}`
    for (const path of ['/oauth/authorize', '/oauth/consent-info']) {
      const answer = await server.send('GET', `${path}?${twice}`, { as: null })
      expect(refusalOf(answer)).toBe('400 invalid_request: A parameter is repeated')
    }
  })

  // "taxaid" has the letters x, a and i in a row, so a plain search inside the name would suggest
  // an app by mistake. The name is only what the client says of itself, hence clientNameVerified
  // stays false even when an app is suggested.
  it.each([
    ['ChatGPT', 'chatgpt-orvane-tavra'],
    ['Anthropic desktop', 'claude-orvane-tavra'],
    ['x.ai app', 'grok-orvane-tavra'],
    ['taxaid', null],
  ])('suggests the app of a client that calls itself "%s"', async (name, suggestedAgentId) => {
    const { request } = await aConnectingClient(server, name)
    const answer = await get('/oauth/consent-info', request)
    expect(await answer.json()).toMatchObject({ clientName: name, clientNameVerified: false, suggestedAgentId })
  })
})
