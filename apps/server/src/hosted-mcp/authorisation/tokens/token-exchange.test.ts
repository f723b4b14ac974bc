/*
 * Drives the token endpoint through a running server, as a client that gets codes, redeems them
 * and refreshes its tokens. The tests compare status and error text, since the wording tells which
 * check refused a request. Time passes by moving the server's clock, and some states that no
 * request brings about are written straight into its database. The order of requests matters in
 * many tests, because a late reuse ends the connection for all that follow.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { query } from '../../../database/query.ts'
import { sha256Hex } from '../../../lib/tokens.ts'
import { aProofKey } from '../../../oauth/dpop/test/proofs.ts'
import { challengeOf } from '../../../oauth/pkce.ts'
import { aConnectingClient, refusalOf } from '../../test/connecting-client.ts'
import { type HostedServer, PUBLIC_ORIGIN, startHostedServer } from '../../test/hosted-server.ts'

const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE
const INVALID_CODE = '400 invalid_grant: The authorisation code is invalid or expired'
const INVALID_REFRESH = '400 invalid_grant: The refresh token is invalid or expired'
/**
 * Answers the request that ends the connection. Requests after it get `INVALID_REFRESH`, because
 * revoked tokens aren't found any more.
 */
const REUSED = '400 invalid_grant: The refresh token was already used'
/** How long a refresh token may be used again. */
const REUSE = 30_000

let server: HostedServer
let client: Awaited<ReturnType<typeof aConnectingClient>>
// Every test gets its own server, since tests move its clock, change its rows and use up its limit
// of requests.
beforeEach(async () => {
  server = await startHostedServer()
  client = await aConnectingClient(server)
})
afterEach(() => server.stop())

/**
 * Spent and expired tokens count as well, as long as they aren't revoked.
 */
const liveTokens = () =>
  query<{ count: number }>(
    server.store.db,
    'SELECT count(*) AS count FROM remote_mcp_tokens WHERE revoked_at IS NULL',
  ).get()!.count
/**
 * The credential itself stays valid. Its tokens are refused because `connections.find` takes no
 * agent that is missing from `REMOTE_AGENT_IDS`.
 */
const retireApp = () => server.store.db.exec("UPDATE v1_agent_credentials SET agent_id = 'retired'")
const stopAll = () =>
  server.send('POST', '/api/agent/v1/stop-all', {
    as: null,
    headers: { authorization: `Bearer ${server.sessionToken}` },
  })

describe('a code', () => {
  it('is redeemed with every secret that a client may make up', async () => {
    // Has 44 characters, one more than the least that PKCE allows, with all four punctuation marks
    // that it permits.
    const verifier = `${'a'.repeat(40)}.~-_`
    const code = await client.askForCode({ code_challenge: challengeOf(verifier) })
    expect(refusalOf(await client.redeem(code, { code_verifier: verifier }))).toBe('200')
  })

  it.each([
    ['by another client', { client_id: 'otc_other' }, INVALID_CODE],
    ['for another port than it was asked for', { redirect_uri: 'http://127.0.0.1:9/callback' }, INVALID_CODE],
    ['without the secret', { code_verifier: undefined }, '400 invalid_grant: PKCE verification failed'],
    ['with another secret', { code_verifier: 'b'.repeat(43) }, '400 invalid_grant: PKCE verification failed'],
    [
      'for another resource',
      { resource: `${PUBLIC_ORIGIN}/mcp/` },
      '400 invalid_target: The requested resource is not served by this authorisation server',
    ],
  ])('is not redeemed %s, and stays good for its own client', async (_how, change, refusal) => {
    // Each of these checks runs before the transaction that redeems the code, so a refusal leaves
    // it unspent and the second attempt succeeds.
    const code = await client.askForCode()
    expect(refusalOf(await client.redeem(code, change))).toBe(refusal)
    expect(refusalOf(await client.redeem(code))).toBe('200')
  })

  it('has to be there', async () => {
    // With no consent found, its client and redirect address are undefined, just like the missing
    // fields here, so they count as equal. The check for the consent itself has to refuse this.
    const nothing = { code: undefined, client_id: undefined, redirect_uri: undefined }
    expect(refusalOf(await client.redeem('', nothing))).toBe(INVALID_CODE)
  })

  it('works once, also when it comes twice at the same time', async () => {
    const code = await client.askForCode()
    const both = await Promise.all([client.redeem(code), client.redeem(code)])
    expect(both.map(refusalOf).sort()).toEqual(['200', INVALID_CODE])
    expect(refusalOf(await client.redeem(code))).toBe(INVALID_CODE)
    // One access and one refresh token: the losing requests neither issued a pair nor revoked the
    // one that the winner got.
    expect(liveTokens()).toBe(2)
  })

  it.each([
    ['five minutes', () => server.clock.advance(5 * MINUTE)],
    ['the owner has stopped all agents', stopAll],
  ])('is worth nothing after %s', async (_end, end) => {
    const code = await client.askForCode()
    await end()
    expect(refusalOf(await client.redeem(code))).toBe(INVALID_CODE)
  })
})

/** Makes a code one for the connection that the client has already, as when it asks again while a use waits. */
function joinConnection(code: string) {
  // The subquery may match several rows, of which SQLite takes the first. That is enough while all
  // tokens of the client belong to one connection.
  const join = `
    UPDATE remote_mcp_codes SET credential_id = (SELECT credential_id FROM remote_mcp_tokens WHERE client_id = ?)
    WHERE code_hash = ?`
  query(server.store.db, join).run(client.clientId, sha256Hex(code))
}

it('codes and refresh tokens are worth nothing at another address of the endpoint', async () => {
  const { refresh_token: token } = await client.connect()
  const code = await client.askForCode()
  // Changes the stored address instead of the server's, so the requests themselves pass
  // `assertResource` and fail at the comparison with what was granted.
  server.store.db.exec(`
    UPDATE remote_mcp_codes SET resource = 'https://moved.example/mcp';
    UPDATE remote_mcp_tokens SET audience = 'https://moved.example/mcp'`)
  expect([await client.redeem(code), await client.refresh(token)].map(refusalOf)).toEqual([
    '400 invalid_target: The requested resource does not match the authorisation request',
    '400 invalid_target: The requested resource does not match the original grant',
  ])
})

describe('a refresh token', () => {
  it('works again for half a minute, as clients use it that refresh for two calls at once', async () => {
    const { refresh_token: token } = await client.connect()
    const first = await client.refresh(token)
    // The limit is inclusive: at exactly 30,000 ms the token still works. Reuse doesn't move the
    // time of the first use, so one millisecond more is too late.
    server.clock.advance(REUSE)
    const second = await client.refresh(token)
    for (const { body } of [first, second]) {
      // Using the first new token marks the second as spent too, since both are of one chain. The
      // second still passes, as a reuse at the same moment and likewise without a key.
      expect(refusalOf(await client.refresh(body.refresh_token))).toBe('200')
    }
    server.clock.advance(1)
    expect(refusalOf(await client.refresh(token))).toBe(REUSED)
  })

  it.each([
    ['once', 0],
    ['after the client has refreshed again', 1],
  ])('that a thief uses at once as well, %s, ends the connection when both go on', async (_when, more) => {
    const { refresh_token: stolen } = await client.connect()
    let { body: own } = await client.refresh(stolen)
    for (let times = 0; times < more; times++) own = (await client.refresh(own.refresh_token)).body
    // Still within the time for reuse, so the thief gets a token of the same chain unnoticed.
    const { body: thiefs } = await client.refresh(stolen)

    server.clock.advance(DAY)
    // The client's next refresh spends the thief's token along with its own. When the thief comes
    // 30,001 ms later, that is a late reuse, which revokes the client's tokens as well.
    expect(refusalOf(await client.refresh(own.refresh_token))).toBe('200')
    server.clock.advance(REUSE + 1)
    expect(refusalOf(await client.refresh(thiefs.refresh_token))).toBe(REUSED)
    expect(refusalOf(await client.refresh(own.refresh_token))).toBe(INVALID_REFRESH)
  })

  it.each([
    ['with a key that the first use had not', [false, true]],
    ['without the key of the first use', [true, false]],
  ])('that comes again at once %s ends the connection', async (_how, hasKeys) => {
    const { refresh_token: token } = await client.connect()
    const { prove } = await aProofKey()
    const request = { method: 'POST', url: `${PUBLIC_ORIGIN}/oauth/token`, nowMs: server.clock.now() }
    // A proof without a nonce is turned down before the token is spent, so this request yields the
    // nonce and leaves the first use to the loop.
    const challenged = await client.refresh(token, {}, { dpop: await prove(request) })
    const nonce = challenged.headers.get('dpop-nonce')!
    const answers = []
    // The clock stands still here, so the second use is refused for its key alone: `rotated_jkt`
    // holds what the first use proved, and null matches nothing but null.
    for (const hasKey of hasKeys) {
      const headers = hasKey ? { dpop: await prove({ ...request, nonce }) } : undefined
      answers.push(refusalOf(await client.refresh(token, {}, headers)))
    }
    expect(answers).toEqual(['200', REUSED])
  })

  it('that comes again later ends the whole connection, and every code for it', async () => {
    const { refresh_token: first } = await client.connect()
    const other = await aConnectingClient(server)
    const { refresh_token: untouched } = await other.connect()
    const { body: next } = await client.refresh(first)
    const [code, late] = [await client.askForCode(), await client.askForCode()]
    // This code belongs to the connection when it ends, and `late` joins it afterwards. The first
    // is ended with the connection. The second is still found, and fails because `hasEnded` sees
    // revoked tokens.
    joinConnection(code)

    server.clock.advance(REUSE + 1)
    expect(refusalOf(await client.refresh(first))).toBe(REUSED)
    for (const token of [first, next.refresh_token]) {
      expect(refusalOf(await client.refresh(token))).toBe(INVALID_REFRESH)
    }
    expect(refusalOf(await client.redeem(code))).toBe(INVALID_CODE)
    joinConnection(late)
    const refusal = '400 invalid_grant: The authorisation code is invalid or already used'
    expect(refusalOf(await client.redeem(late))).toBe(refusal)
    expect(refusalOf(await other.refresh(untouched))).toBe('200')
  })

  it('is still good after a fault of the disk', async () => {
    const { refresh_token: token } = await client.connect()
    // Lets the token be spent but fails the insert of the new pair, so the fault strikes in the
    // middle of the transaction.
    server.store.db.exec(`
      CREATE TRIGGER fault BEFORE INSERT ON remote_mcp_tokens BEGIN SELECT RAISE(ABORT, 'no room on the disk'); END`)
    expect((await client.refresh(token)).status).toBe(500)
    server.store.db.exec('DROP TRIGGER fault')
    expect(refusalOf(await client.refresh(token))).toBe('200')
  })

  it.each([
    ['another client shows it', () => {}, { client_id: 'otc_other' }],
    ['the owner has stopped all agents', stopAll, {}],
    ['its app can’t be connected any more', retireApp, {}],
    ['the connection is 30 days old', () => server.clock.advance(30 * DAY), {}],
  ])('is refused when %s', async (_why, happens, change) => {
    const { refresh_token: token } = await client.connect()
    await happens()
    expect(refusalOf(await client.refresh(token, change))).toBe(INVALID_REFRESH)
  })

  it('that is bound to a key needs a proof of that key, and isn’t spent without it', async () => {
    const [own, stolen] = [await aProofKey(), await aProofKey()]
    const url = `${PUBLIC_ORIGIN}/oauth/token`
    const prove = async (key: typeof own, nonce?: string) => ({
      dpop: await key.prove({ method: 'POST', url, nowMs: server.clock.now(), nonce }),
    })

    const code = await client.askForCode()
    const challenged = await client.redeem(code, {}, await prove(own))
    expect(refusalOf(challenged)).toBe('400 use_dpop_nonce: A fresh DPoP nonce is required')
    const nonce = challenged.headers.get('dpop-nonce')!
    const { body } = await client.redeem(code, {}, await prove(own, nonce))
    expect(body.token_type).toBe('DPoP')

    // Neither refusal may spend the token. Had one done so, it would have been without a key or
    // with the wrong one, and the proper proof below would count as a reuse.
    const refused = [await client.refresh(body.refresh_token)]
    refused.push(await client.refresh(body.refresh_token, {}, await prove(stolen, nonce)))
    expect(refused.map(refusalOf)).toEqual([
      '400 invalid_dpop_proof: A DPoP proof is required for this refresh token',
      '400 invalid_dpop_proof: The DPoP proof key does not match the token binding',
    ])
    const next = await client.refresh(body.refresh_token, {}, await prove(own, nonce))
    expect(next.body.token_type).toBe('DPoP')
  })
})

it('expired codes and tokens go with the next request, but no token while a code may renew its connection', async () => {
  const { refresh_token: token } = await client.connect()
  await client.refresh(token)
  server.clock.advance(MINUTE)
  // A minute is beyond the time for reuse, so this revokes all four tokens: the first pair and the
  // one from the refresh.
  await client.refresh(token)
  server.clock.advance(31 * DAY)
  // Stands for an unused code of the ended connection, good for one more minute. While it lasts,
  // the revoked tokens have to stay, as they are what keeps it from being redeemed.
  const hold = "INSERT INTO remote_mcp_codes SELECT 'held', '', '', '', account_id, credential_id, ?, NULL, NULL"
  query(server.store.db, `${hold} FROM remote_mcp_tokens LIMIT 1`).run(server.clock.now() + MINUTE)

  const countRows = () =>
    query(
      server.store.db,
      'SELECT (SELECT count(*) FROM remote_mcp_codes) AS codes, (SELECT count(*) FROM remote_mcp_tokens) AS tokens',
    ).get()
  // The empty token is refused, but the request still sets off the sweep.
  await client.refresh('')
  expect(countRows()).toEqual({ codes: 1, tokens: 4 })
  server.clock.advance(MINUTE)
  await client.refresh('')
  expect(countRows()).toEqual({ codes: 0, tokens: 0 })
})

it('other requests for tokens are refused, and so is the 31st from one network within a minute', async () => {
  const answers = []
  for (let sent = 0; sent < 31; sent++) {
    // The addresses differ in their last group alone and are counted as one network.
    const from = { 'x-forwarded-for': `2001:db8:1:2::${sent}` }
    answers.push(refusalOf(await client.refresh('', { grant_type: 'password' }, from)))
  }
  expect(answers[0]).toBe('400 unsupported_grant_type: Unsupported grant type')
  // Holds the 30th and 31st answers. Requests with an unsupported grant type use up the limit too.
  expect(answers.slice(29)).toEqual([answers[0], '429 slow_down: Too many token requests'])
})
