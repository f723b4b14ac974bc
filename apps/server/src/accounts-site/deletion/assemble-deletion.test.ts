/*
 * Runs the deletion of an account against a started host, with other applications played by test
 * peers. A deletion is committed with a proven intent, goes on in the background, and is complete
 * once the application mirel has confirmed it with a receipt. The tests therefore poll for what
 * happens after the commit instead of expecting it at once. Each test gets a new host, and those
 * that need special settings or faked timers start and stop a second one themselves.
 */
import { randomUUID } from 'node:crypto'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { assembleDeletion, type DeletionAssemblyOptions } from './assemble-deletion.ts'
import { COORDINATOR, ISSUER, KID, privateKey, SEAL_KEY } from './test/deletions.ts'
import { EMAIL, type Host, startHost } from './test/host.ts'
import { authority, coordinator, mirel, send as sendAsPeer } from './test/peers.ts'

let host: Host
beforeEach(async () => {
  host = await startHost()
})
afterEach(() => host.stop())

it.each([
  ['vault server', '/api/auth', 'bearer'],
  ['accounts site', '/v1', 'cookie'],
] as const)('deletes an account everywhere, as its owner asks on the %s', async (_about, family, proof) => {
  const { accountId, accepted, send } = host
  // Picks the bearer or the cookie credentials of the host, to match the family of routes under
  // test.
  const signedIn = host[proof]
  const emailOf = () => host.service.emailOf(accountId)

  const body = { version: 1, intent: await host.prove(family, signedIn) }
  const committed = await send('POST', `${family}/deletions`, signedIn, body)
  expect(committed).toMatchObject({ status: 202, body: { version: 1, operation: { state: 'pending' } } })
  const { operation, statusToken } = committed.body
  // The commit ends the person's session, so the progress is read with the status token instead.
  const asTokenHolder = { authorization: `DeletionStatus ${statusToken}` }
  const status = () => send('GET', `${family}/deletions/${operation.operationId}`, asTokenHolder)

  expect(await send('GET', '/api/auth/session', host.bearer)).toMatchObject({ status: 401 })
  expect(() => host.signIn(EMAIL)).toThrow('this account is being deleted')
  // The same commit succeeds again although the session has ended, and returns the same token. A
  // client that lost the first answer can still follow the deletion.
  const repeated = await send('POST', `${family}/deletions`, signedIn, body)
  expect(repeated).toMatchObject({ status: 202, body: { statusToken } })

  // Here mirel has been reached but hasn't confirmed yet, which shows as retrying without an
  // error.
  const apps = { mirel: { state: 'retrying', error: null }, tavra: { state: 'complete' } }
  await expect.poll(status).toMatchObject({ status: 200, body: { state: 'retrying', apps } })
  // The vault goes first. The email address stays until the last application has confirmed.
  expect([host.store.holdsVault(accountId), emailOf()]).toEqual([false, EMAIL])

  const confirmation = { version: 1, receipt: accepted[0] }
  const path = `${host.receiptsAt}/${operation.operationId}/receipts`
  // A receipt that is delivered twice gets the same answer both times.
  for (let count = 0; count < 2; count++) {
    expect(await sendAsPeer(mirel, path, confirmation)).toMatchObject({ status: 200, body: { state: 'complete' } })
  }
  await expect.poll(() => emailOf()).toBeUndefined()
  // The status can still be read after the account is gone, and it now includes the receipt.
  expect(await status()).toMatchObject({ status: 200, body: { apps: { mirel: { receipt: accepted[0] } } } })
})

it('takes a receipt only from the application that it speaks for', async () => {
  const { accepted, receiptsAt } = host
  const body = { version: 1, intent: await host.prove() }
  const { operation } = (await host.send('POST', '/api/auth/deletions', host.bearer, body)).body
  // The application is contacted after the commit has been answered, so its receipt has to be
  // waited for.
  await expect.poll(() => accepted).toHaveLength(1)
  const confirmation = { version: 1, receipt: accepted[0] }
  const path = `${receiptsAt}/${operation.operationId}/receipts`
  const refused = (status: number, error: string) => ({ status, body: { version: 1, error } })

  // Every plain object in JavaScript inherits a property called constructor. A peer of that name
  // must not pass for a registered one.
  const stranger = await authority.issueTo('constructor')
  expect(await sendAsPeer(stranger, path, confirmation)).toMatchObject(refused(401, 'unauthorised'))
  // The sender is a known peer, but the receipt names another application, so the answer is 403
  // and not 401.
  const forged = { version: 1, receipt: { ...accepted[0], app: 'tavra' } }
  expect(await sendAsPeer(mirel, path, forged)).toMatchObject(refused(403, 'forbidden'))
  // The receipt is genuine, but no operation has this random id.
  const elsewhere = `${receiptsAt}/${randomUUID()}/receipts`
  expect(await sendAsPeer(mirel, elsewhere, confirmation)).toMatchObject(refused(404, 'operation_not_found'))
  expect(await sendAsPeer(mirel, path, '{')).toMatchObject(refused(400, 'invalid_request'))
  // The body is 16 × 1024 + 1 spaces. It is refused for its size, not as invalid JSON.
  expect(await sendAsPeer(mirel, path, ' '.repeat(16_385))).toMatchObject(refused(413, 'payload_too_large'))
  expect(await sendAsPeer(mirel, path, '', { method: 'PUT' })).toMatchObject(refused(405, 'method_not_allowed'))
  expect(await sendAsPeer(mirel, receiptsAt, confirmation)).toMatchObject(refused(404, 'not_found'))
})

it('reaches an application whose clock is a little behind', async () => {
  // The application's clock runs two seconds behind the host's, and the request must still be
  // accepted.
  const own = await startHost({ mirelBehindMs: 2000 })
  await own.send('POST', '/api/auth/deletions', own.bearer, { version: 1, intent: await own.prove() })
  await expect.poll(() => own.accepted).toHaveLength(1)
  await own.stop()
})

it('gives an application that never answers five more seconds when the host closes', async () => {
  const own = await startHost({ mirelAnswers: false })
  await own.send('POST', '/api/auth/deletions', own.bearer, { version: 1, intent: await own.prove() })
  // The request has to be under way before the host stops, or there would be nothing to wait for.
  await expect.poll(() => own.accepted).toHaveLength(1)

  // Only these two functions are faked. The clock behind performance.now stays real, so the last
  // check measures the time that really passes.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const stoppedAt = performance.now()
  // Not awaited yet: the faked five seconds pass only when the next line advances them, so waiting
  // here would leave that timer stuck.
  const stopped = own.stop()
  vi.advanceTimersByTime(5000)
  await stopped
  // Without an end of its own, the request would keep the host for 15 seconds.
  expect(performance.now() - stoppedAt).toBeLessThan(12_000)
})

it('needs the account service from the start', () => {
  const withoutAccounts = {
    store: host.store,
    issuer: ISSUER,
    privateKey: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
    kid: KID,
    sealKey: SEAL_KEY,
    coordinatorIdentity: COORDINATOR,
    mirel: { url: 'https://mirel.example/internal/v1/deletions', ...coordinator },
    peers: {},
  }
  // The cast gets past the type, which demands the account service, so that the check at run time
  // is reached.
  expect(() => assembleDeletion(withoutAccounts as unknown as DeletionAssemblyOptions)).toThrow(
    'deletion across applications needs the account service',
  )
})

it('deletes the sealed status token once a commit can no longer be repeated', async () => {
  // Faked before the host starts, so that an interval set during the start is already under the
  // test's control.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const own = await startHost()
  await own.send('POST', '/api/auth/deletions', own.bearer, { version: 1, intent: await own.prove() })
  const kept = () => own.db.prepare('SELECT sealed_status_token AS sealed FROM deletion_operations').get()
  expect(kept()).toEqual({ sealed: expect.any(String) })
  await expect.poll(() => own.accepted).toHaveLength(1)
  // Two clocks have to move. The host's own clock makes the token old enough, and the faked
  // interval then lets the periodic work run.
  own.clock.advance(60_000)
  vi.advanceTimersByTime(60_000)
  // Only the token is cleared. The row of the operation is still there, or the query would return
  // undefined.
  expect(kept()).toEqual({ sealed: null })
  await own.stop()
})
