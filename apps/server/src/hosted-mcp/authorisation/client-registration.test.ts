/*
 * Drives registration, consent and token exchange directly on a RemoteMcp, with no HTTP in
 * between. Before every test it is built anew on a fresh account service, whose clock moves only
 * when a test advances it. The usual path is register() for a client id, then connect(), which
 * authorises the client for an owner and redeems the code for tokens. The tests then let time pass
 * or add more clients, and check who is still served and what is left in the tables.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { anAccountService } from '../../accounts/test/an-account-service.ts'
import { AgentUses } from '../../agents/uses/agent-uses.ts'
import { query } from '../../database/query.ts'
import type { AccountSession } from '../../http/callers.ts'
import { challengeOf } from '../../oauth/pkce.ts'
import { deleteConnections } from '../delete-connections.ts'
import { RemoteMcp } from '../remote-mcp.ts'
import { REDIRECT } from '../test/hosted-server.ts'

const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE
const UNKNOWN = 'Unknown client'
/**
 * Connections are spread over this many accounts, so 1,000 clients come to ten an owner.
 */
const OWNERS = 100
/**
 * 43 characters is the shortest verifier that PKCE allows.
 */
const verifier = 'v'.repeat(43)

let accounts: ReturnType<typeof anAccountService>
let remoteMcp: RemoteMcp
beforeEach(() => {
  accounts = anAccountService()
  const { store, service, clock } = accounts
  const agentUses = new AgentUses({ store, credentials: service.agentCredentials, now: clock.now })
  const posture = { strictMode: false, categoriesMode: false }
  const origins = { webOrigin: 'https://web.example', publicOrigin: 'https://vault.example' }
  const parts = { store, accounts: service, agentUses, passports: null, posture, ...origins }
  remoteMcp = new RemoteMcp({ ...parts, now: clock.now })
  // ?1 stands for both the id and the email, so one bound value fills the two and no two owners
  // share an email.
  const addOwner = `
    INSERT INTO accounts (id, email, password_record, created_at, credentials_updated_at) VALUES (?1, ?1, '', 0, 0)`
  for (let owner = 0; owner < OWNERS; owner++) query(accounts.db, addOwner).run(`owner ${owner}`)
  for (const person of ['ada', 'bob', 'eve']) query(accounts.db, addOwner).run(person)
})
afterEach(() => accounts.close())

/**
 * Isn't reset between tests, which need only that the numbers differ. It goes up just when
 * register() picks the network itself.
 */
let registrations = 0
/** Registers a client, from a network of its own unless a test names one. */
function register(about: object = {}, network = `network ${registrations++}`) {
  return remoteMcp.register({ redirect_uris: [REDIRECT], ...about }, network)
}

/** Lets an owner allow a client, which gets its tokens. Unless a test names one, the owners take turns. */
function connect(clientId: string, accountId = `owner ${registrations % OWNERS}`) {
  // Made by hand instead of by signing in. It has to be fresh, because an owner whose sign-in is
  // too old can't approve a client.
  const session: AccountSession = { accountId, fresh: true, tokenHash: '', method: 'password', createdAt: 0 }
  const redirectTo = remoteMcp.authorise(session, {
    agent_id: 'cursor-orvane-tavra',
    response_type: 'code',
    client_id: clientId,
    redirect_uri: REDIRECT,
    code_challenge_method: 'S256',
    code_challenge: challengeOf(verifier),
  })
  const code = new URL(redirectTo).searchParams.get('code')!
  const form = { client_id: clientId, code, redirect_uri: REDIRECT, code_verifier: verifier }
  // The client id doubles as the network address, so that each client seems to call from a place
  // of its own.
  return remoteMcp.exchange({ grant_type: 'authorization_code', ...form }, clientId)
}

const count = (table: string) =>
  query<{ count: number }>(accounts.db, `SELECT count(*) AS count FROM ${table}`).get()!.count

it('a public server with 5,000 clients that register, refresh and vanish for a year still takes a new one', () => {
  for (let seen = 0; seen < 5000; seen++) {
    const { client_id } = register()
    // Every third owner looks at the question and leaves.
    if (seen % 3 > 0) {
      const { refresh_token } = connect(client_id)
      accounts.clock.advance(20 * MINUTE)
      remoteMcp.exchange({ grant_type: 'refresh_token', client_id, refresh_token }, client_id)
    }
    // Two connected clients and one that isn't take about 105 + 105 + 85 = 295 minutes. So 30 days
    // span some 440 clients, of which about 290 are connected and leave two refresh tokens each,
    // near 590 in all.
    accounts.clock.advance((365 * DAY) / 5000 - 20 * MINUTE)
  }
  expect(connect(register().client_id).token_type).toBe('Bearer')
  // What has ended is gone: two refresh tokens a client are kept for 30 days.
  expect(count('remote_mcp_tokens')).toBeLessThan(1000)
  // 5,000 have registered, but the table stays at its cap: older rows made room for newer ones.
  expect(count('remote_mcp_clients')).toBe(1000)
})

it('while 1,000 clients are connected, another one has to wait until one of them has ended', () => {
  for (let added = 0; added < 1000; added++) connect(register().client_id)
  // All were connected at the same moment, so one millisecond short of 30 days every place is
  // still taken, and the next millisecond frees them together.
  accounts.clock.advance(30 * DAY - 1)
  expect(() => register()).toThrow('Client registration capacity has been reached')
  accounts.clock.advance(1)
  expect(register().client_id).toMatch(/^otc_[\w-]{24}$/)
})

it('an app for which its owner is deciding doesn’t make room for another', () => {
  const app = register()
  // Starts at 1 because the waiting app already holds one of the 1,000 places. The other 999 are
  // connected, so a further client could only get in by pushing the app out.
  for (let added = 1; added < 1000; added++) connect(register().client_id)
  expect(() => register()).toThrow('Client registration capacity has been reached')
  expect(connect(app.client_id).token_type).toBe('Bearer')
})

describe('one person who allows clients without end', () => {
  const isKnown = (client_id: string) =>
    query(accounts.db, 'SELECT 1 FROM remote_mcp_clients WHERE client_id = ?').get(client_id) !== undefined

  it('keeps no other owner from connecting an app, and takes no app from them', () => {
    const [own, shared] = [register().client_id, register().client_id]
    connect(shared, 'eve')
    for (const client of [own, shared]) connect(client, 'ada')
    // After 31 days the tokens of both clients have ended. What protects them from here on is that
    // ada once allowed them, not that they are connected.
    accounts.clock.advance(31 * DAY)
    const first = register().client_id
    const { refresh_token } = connect(first, 'eve')
    for (let added = 0; added < 1100; added++) {
      // Gives each client a time of its own, so that it is clear which of them is the oldest.
      accounts.clock.advance(1)
      connect(register().client_id, 'eve')
    }
    const app = register().client_id
    expect(connect(app, 'bob').token_type).toBe('Bearer')
    // Eve's 1,100 clients exceed the cap, and it is her own oldest one that went. The shared
    // client stays although she allowed it too, because ada did as well.
    expect([own, shared, app, first].map(isKnown)).toEqual([true, true, true, false])

    // What is connected stays so, even when the registration is gone.
    const form = { grant_type: 'refresh_token', client_id: first, refresh_token }
    expect(remoteMcp.exchange(form, first).token_type).toBe('Bearer')
  })

  it('holds no place with an account that they have deleted', () => {
    for (let added = 0; added < 1000; added++) connect(register().client_id)
    expect(() => register()).toThrow('Client registration capacity has been reached')
    // The 1,000 connections were dealt out in turn, so this account holds ten of them. Deleting
    // them has to free places at once, without waiting for 30 days to pass.
    deleteConnections(accounts.db, 'owner 7')
    expect(connect(register().client_id, 'ada').token_type).toBe('Bearer')
  })
})

describe('strangers who register clients without end', () => {
  it.each([
    ['a hundred networks', 100],
    ['more networks than there is room for clients', 1500],
  ])('from %s keep no owner from connecting an app', (_about, networks) => {
    for (let added = 0; added < 1500; added++) {
      // With a hundred networks, 1,000 registrations use up the ten a minute that each may make,
      // so the next round needs a new minute.
      if (added % 1000 === 0) accounts.clock.advance(MINUTE)
      register({}, `stranger ${added % networks}`)
    }
    const app = register()
    // These come after the app within the same minute, under new names so that they start with
    // unused counts: 900 over a hundred networks is nine each. They aren't enough to push the app
    // out.
    for (let added = 0; added < 900; added++) register({}, `late stranger ${added % networks}`)
    expect(connect(app.client_id).token_type).toBe('Bearer')
    expect(count('remote_mcp_clients')).toBe(1000)
  })

  it('take the place of no more than half of the clients that owners have allowed', () => {
    for (let added = 0; added < 1000; added++) connect(register().client_id)
    accounts.clock.advance(31 * DAY)
    for (let added = 0; added < 1000; added++) register({}, `stranger ${added % 100}`)
    // count() of a column skips nulls, and last_used_at is null until an owner allows the client,
    // so the strangers' rows aren't counted.
    const allowed = 'SELECT count(last_used_at) AS count FROM remote_mcp_clients'
    expect(query(accounts.db, allowed).get()).toEqual({ count: 499 })
  })

  it('count as one while they use the networks of a single IPv6 connection', () => {
    // Ten different /64 networks that share the prefix 2001:db8:1 use up one allowance of ten. The
    // eleventh is refused, while 2001:db8:2 has its own.
    for (let added = 0; added < 10; added++) register({}, `2001:db8:1:${added}::/64`)
    expect(() => register({}, '2001:db8:1:a::/64')).toThrow('Too many client registrations')
    expect(register({}, '2001:db8:2:a::/64').client_id).toBeTruthy()
  })
})

it('a client that nobody allows within a day is forgotten, and one that was allowed stays', () => {
  const [forgotten, allowed] = [register(), register()]
  connect(allowed.client_id)
  accounts.clock.advance(DAY)
  const describe = (client_id: string) => remoteMcp.consentInfo({ client_id, redirect_uri: REDIRECT }).clientName
  expect(() => describe(forgotten.client_id)).toThrow(UNKNOWN)
  expect(describe(allowed.client_id)).toBe('MCP client')
  // The forgotten client is deleted from the table, not just hidden from the answer.
  expect(count('remote_mcp_clients')).toBe(1)
})

// The text 'http' has four characters, so its length alone would pass for one to five redirects.
// Only the check for an array turns it away.
it.each([
  ['no redirects', []],
  ['six', Array(6).fill(REDIRECT)],
  ['a text', 'http'],
  ['a redirect over plain http', ['http://client.example/callback']],
  ['a redirect to a script', ['javascript:alert(1)']],
])('a client with %s isn’t registered', (_about, redirect_uris) => {
  const refusal = 'redirect_uris must contain one to five exact HTTPS or loopback http URLs'
  expect(() => register({ redirect_uris })).toThrow(refusal)
})

it('strangers keep no client from its tokens, not even from its own network', () => {
  const { client_id } = register()
  const { refresh_token } = connect(client_id)
  // Each address sends just one request, so none reaches its own limit. What is tested is that
  // their sum doesn't count against anybody.
  for (let stranger = 0; stranger < 20_000; stranger++) {
    expect(() => remoteMcp.exchange({}, `stranger ${stranger}`)).toThrow('Unsupported grant type')
  }
  const guess = (code: string) => () => remoteMcp.exchange({ grant_type: 'authorization_code', code }, client_id)
  // The guesses come from the client's own address, yet all 30 pass the count: its earlier
  // exchange was booked on its connection, not on the address.
  for (let sent = 0; sent < 30; sent++) expect(guess('a guess')).toThrow('The authorisation code is invalid')
  expect(guess('a guess')).toThrow('Too many token requests')

  const form = { grant_type: 'refresh_token', client_id, refresh_token }
  expect(remoteMcp.exchange(form, client_id).token_type).toBe('Bearer')
  expect(connect(client_id).token_type).toBe('Bearer')
})

it('a client that sends its token without end has to wait, wherever it sends it from', () => {
  const { client_id } = register()
  const { refresh_token } = connect(client_id)
  let sent = 0
  // Without a grant type the exchange fails and the token stays usable, but the token is looked up
  // first, so each try counts for its connection.
  const send = () => remoteMcp.exchange({ refresh_token }, `network ${sent++}`)
  // The code came first.
  while (sent < 29) expect(send).toThrow('Unsupported grant type')
  // The code was the first request and the loop sent 29, so this is the 31st in a minute that
  // allows 30.
  expect(send).toThrow('Too many token requests')
})

it('an owner has twelve requests a minute, however many others there are', () => {
  for (let owner = 0; owner < 2000; owner++) remoteMcp.assertPendingRate(`owner ${owner}`)
  for (let read = 0; read < 12; read++) remoteMcp.assertPendingRate('ada')
  expect(() => remoteMcp.assertPendingRate('ada')).toThrow('Too many pending-fill requests')
  accounts.clock.advance(MINUTE)
  remoteMcp.assertPendingRate('ada')
})
