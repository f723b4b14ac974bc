/*
 * Sets up a running server with one signed-up account, so that tests can take a deletion from the
 * password proof to the receipts. `prove` obtains an intent over HTTP, the peer server started
 * here collects a receipt for each instruction it gets, and a test sends those receipts to
 * `receiptsAt` itself. The account service, the deletion parts and the main server share one
 * store, and the receipts are dated by the same clock. `startHost` has to run inside a test,
 * because the peer servers register their own shutdown with `onTestFinished`; the rest ends only
 * when `stop` is called.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { json as readJson } from 'node:stream/consumers'
import { proving } from '../../../../test/opaque-client.ts'
import { startTestServer } from '../../../../test/test-server.ts'
import { anAccountService, PASSWORD } from '../../../accounts/test/an-account-service.ts'
import { assembleDeletion } from '../../../index.ts'
import { sha256Hex } from '../../../lib/tokens.ts'
import { aKeyBundle, aVault } from '../../../store/test/records.ts'
import { csrfTokenOf } from '../../common/same-site.ts'
import { SESSION_COOKIE } from '../../common/session-cookie.ts'
import type { DeletionReceipt } from '../receipts.ts'
import { COORDINATOR, ISSUER, KID, privateKey, receiptFor, SEAL_KEY } from './deletions.ts'
import { coordinator, mirel, startPeerServer } from './peers.ts'

export const EMAIL = 'ada@example.org'
export const ORIGIN = 'http://accounts.example'
const WEB_ORIGIN = 'http://vault.example'
/**
 * The server checks with this key and the `cookie` headers below are made with it, so both must
 * use the same one.
 */
const CSRF_KEY = Buffer.alloc(32, 3)

type Headers = Record<string, string>

/**
 * A host program that switches on deletion across applications, with Ada, who uses the vault and Mirel. Mirel accepts
 * every instruction and confirms none by itself. Its clock may be behind, and it may leave every request open.
 */
export async function startHost({ hasDeletionRoutes = true, mirelBehindMs = 0, mirelAnswers = true } = {}) {
  const accounts = anAccountService()
  const { store, clock, service } = accounts
  /** The receipts for the instructions that Mirel has accepted, for tests to send. */
  const accepted: DeletionReceipt[] = []
  async function answerLate(request: IncomingMessage, response: ServerResponse) {
    const { intent } = (await readJson(request)) as { intent: string }
    // Recorded before any answer, so a test finds the receipt even when the request is left open.
    // With the clock at 100000 and `mirelBehindMs` at 5000, `receiptFor` gets 95000.
    accepted.push(receiptFor(intent, 'mirel', clock.now() - mirelBehindMs))
    // Without an answer the request hangs until the sender gives up or the peer server closes its
    // connections at the end of the test.
    if (mirelAnswers) response.writeHead(202).end()
  }

  // Mirel's server has to listen first, as its port is picked at random and becomes part of the
  // URL given here.
  const { deletion, receipts, delivery } = assembleDeletion({
    store,
    accounts: service,
    issuer: ISSUER,
    privateKey: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
    kid: KID,
    sealKey: SEAL_KEY,
    coordinatorIdentity: COORDINATOR,
    mirel: { url: `${await startPeerServer(answerLate, mirel)}/internal/v1/deletions`, ...coordinator },
    peers: { 'mirel.example': 'mirel' },
    now: clock.now,
  })
  // This server comes second because its handler, `receipts`, exists only after the assembly.
  const receiptsAt = `${await startPeerServer(receipts, coordinator)}/internal/v1/deletions`
  const v1 = { origin: ORIGIN, csrfKey: CSRF_KEY }
  // Null leaves out the deletion routes of the main server only; the receipts server above runs
  // either way.
  const auth = { mode: 'accounts', accounts: service, v1, deletion: hasDeletionRoutes ? deletion : null } as const
  const server = await startTestServer({ store, auth, webOrigin: WEB_ORIGIN })

  const { accountId, sessionToken } = await accounts.signUp(EMAIL)
  store.putKeyBundle(accountId, aKeyBundle({ userId: accountId }))
  store.putVault(accountId, 'home', aVault({ id: 'home', userId: accountId }))
  store.enrolApp(accountId, 'mirel', clock.now())

  const bearer: Headers = { authorization: `Bearer ${sessionToken}` }
  // The CSRF token is derived from the digest of this session's token, so a test that signs in
  // again needs headers of its own.
  const cookie: Headers = {
    cookie: `${SESSION_COOKIE}=${sessionToken}`,
    origin: ORIGIN,
    'x-csrf-token': csrfTokenOf(CSRF_KEY, sha256Hex(sessionToken)),
  }
  const send = (method: string, path: string, headers: Headers = {}, body?: unknown) =>
    server.send(method, path, { as: null, body, headers: { 'content-type': 'application/json', ...headers } })

  /** Proves the password for a deletion of the whole account, and returns the intent. */
  async function prove(family = '/api/auth', headers = bearer): Promise<string> {
    // Read with the cookie whatever `headers` are, since the generations must be the current ones
    // when the proof starts.
    const { memberships } = (await send('GET', '/v1/session', cookie)).body
    const expectedGenerations = { mirel: memberships.mirel.generation, tavra: memberships.tavra.generation }
    const { startLoginRequest, finishFor } = proving(PASSWORD)
    const wish = { version: 1, action: 'account-delete', confirmApps: ['mirel', 'tavra'], expectedGenerations }
    const started = await send('POST', `${family}/deletion-intents/start`, headers, { ...wish, startLoginRequest })
    const { loginId, loginResponse } = started.body
    // The wish isn't repeated here: `loginId` is the only link to what was asked for at the start.
    const proof = { version: 1, loginId, finishLoginRequest: finishFor(loginResponse) }
    return (await send('POST', `${family}/deletion-intents/finish`, headers, proof)).body.intent
  }

  async function stop() {
    // Delivery is awaited before the account service closes, since it was assembled on the same
    // store and service.
    await delivery.close()
    service.close()
    await server.stop()
  }
  return { ...accounts, accountId, accepted, receiptsAt, bearer, cookie, send, prove, stop }
}

export type Host = Awaited<ReturnType<typeof startHost>>
