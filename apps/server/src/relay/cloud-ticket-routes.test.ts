/*
 * Drives the stop count and the relay routes over HTTP, through a server that is started once and
 * shared. `ask` sends with the owner's session, while other callers go through `server.send`. The
 * tests also share the database and the stop count, so their order matters: the one that expects
 * epoch 0 has to run before anything stops all agents.
 */
import { setTimeout } from 'node:timers/promises'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { startAgentServer } from '../agents/test/agent-server.ts'
import { query } from '../database/query.ts'

const EPOCH = '/api/agent/v1/stop-epoch'
const ROUTES = '/api/agent/v1/relay-routes'
const notFound = { status: 404, body: { error: 'not_found' } }

let server: Awaited<ReturnType<typeof startAgentServer>>
let ask: (method: string, path: string, body?: unknown) => ReturnType<typeof server.send>
beforeAll(async () => {
  server = await startAgentServer({}, { cloudTickets: true })
  ask = (method, path, body) => server.send(server.sessionToken, method, path, body)
})
afterAll(() => server.stop())

/**
 * Reads the server's clock, so it can be called only once `beforeAll` has run. The route ends a
 * minute after that time.
 */
const aRoute = (more: object = {}) => ({
  version: 1,
  expiresAt: new Date(server.now() + 60_000).toISOString(),
  ...more,
})

it("the owner's computer makes routes and deletes them", async () => {
  const { status, body } = await ask('POST', ROUTES, aRoute({ installId: 'desk' }))
  expect([status, Object.keys(body)]).toEqual([201, ['routeId', 'token', 'expiresAt']])
  // The path takes lower-case hex only, so this id reaches no handler and gets the bare 404. The
  // zeros below fit the pattern, so the handler runs and its 404 carries a message.
  expect(await ask('DELETE', `${ROUTES}/${body.routeId.toUpperCase()}`)).toEqual(notFound)
  const gone = { status: 404, body: { error: 'not_found', message: 'route not found' } }
  expect(await ask('DELETE', `${ROUTES}/${'0'.repeat(32)}`)).toEqual(gone)
  expect(await ask('DELETE', `${ROUTES}/${body.routeId}`)).toEqual({ status: 200, body: { version: 1, deleted: true } })

  await ask('POST', ROUTES, aRoute({ installId: 'desk' }))
  // Without an `installId` the call is refused, and doesn't delete everything the account has.
  expect(await ask('DELETE', ROUTES)).toMatchObject({ status: 400, body: { error: 'invalid_request' } })
  expect(await ask('DELETE', `${ROUTES}?installId=desk`)).toEqual({ status: 200, body: { version: 1, deleted: 1 } })
  for (const method of ['GET', 'PUT']) expect(await ask(method, ROUTES)).toEqual(notFound)
})

it('"Stop all agents" deletes every route, and answers whoever waits for it', async () => {
  await ask('POST', ROUTES, aRoute())
  expect(await ask('GET', EPOCH)).toEqual({ status: 200, body: { version: 1, epoch: 0 } })
  // `since` equals the current epoch, so there is nothing new to tell and the request stays open.
  const waiting = ask('GET', `${EPOCH}?wait=25&since=0`)
  // The timer resolves to 'waits' after 100 ms. An answer that came sooner would win the race and
  // fail the test.
  expect(await Promise.race([waiting, setTimeout(100, 'waits')])).toBe('waits')
  expect(await server.send(server.signIn(), 'POST', '/api/agent/v1/stop-all', { version: 1 })).toMatchObject({
    status: 200,
  })
  expect(await waiting).toEqual({ status: 200, body: { version: 1, epoch: 1 } })
  expect(query(server.store.db, 'SELECT 1 FROM relay_routes').all()).toEqual([])
})

it('a session that ends while it waits learns nothing more', async () => {
  // A session of its own, since the logout would otherwise end the one that `ask` uses.
  const session = server.signIn()
  const waiting = server.send(session, 'GET', `${EPOCH}?wait=25&since=9`)
  // Sent later and answered, so the first has arrived too.
  expect(await ask('GET', EPOCH)).toMatchObject({ status: 200 })
  expect(await server.send(session, 'POST', '/api/auth/logout')).toMatchObject({ status: 200 })
  await ask('POST', '/api/agent/v1/stop-all', { version: 1 })
  // The handler authenticates again after the wait. Without that, the ended session would still be
  // told the epoch.
  expect(await waiting).toMatchObject({ status: 401 })
})

describe('the routes', () => {
  const paths = [
    ['GET', EPOCH],
    ['POST', ROUTES],
    ['DELETE', ROUTES],
    ['DELETE', `${ROUTES}/${'0'.repeat(32)}`],
  ] as const

  it('are closed to agents and strangers', async () => {
    const { credential } = server.anAgent()
    // No body is sent, yet POST gives 403 and not 400: the caller is checked before the body.
    for (const [method, path] of paths) {
      const refused = { error: 'forbidden_principal', message: "this credential can't use this route" }
      expect(await server.send(credential, method, path)).toEqual({ status: 403, body: refused })
      expect(await server.send('nobody', method, path)).toMatchObject({ status: 401 })
    }
  })

  it('are not there while cloud tickets are off, whoever asks', async () => {
    const other = await startAgentServer({}, { cloudTickets: false })
    for (const [method, path] of paths) {
      expect(await other.send(other.sessionToken, method, path)).toEqual(notFound)
      // With the tickets on, a stranger gets 401 here. Off, the paths look like any unknown one.
      expect(await other.send('nobody', method, path)).toEqual(notFound)
    }
    await other.stop()
  })
})
