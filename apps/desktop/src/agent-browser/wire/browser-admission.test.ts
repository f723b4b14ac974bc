/*
 * Runs the admission behind a real HTTP server on the loopback address, with sessions over played
 * pages and a mocked stop epoch. `aWire` registers one grant for each test and returns `call`,
 * which sends that ticket's bearer unless told otherwise. The tests follow a ticket from its issue
 * through refused calls and a stop of all agents to its end. They compare both the status and the
 * body, because the status depends on whether the ticket is still known and whether the session
 * has ended.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, expect, it, vi } from 'vitest'
import { CloudTicketFailure } from '../../cloud-tickets/ticket-admission.ts'
import type { PlayedPage } from '../test/a-played-browser.ts'
import { aGrant, sessionsOver } from '../test/a-session.ts'
import { SHOP } from '../test/played-forms.ts'
import { statusOf } from './answer-status.ts'
import { type BrowserAdmission, createBrowserAdmission, END_GRACE_MS } from './browser-admission.ts'

const closers: (() => unknown)[] = []
// `splice(0)` empties the list while handing it over, so no test closes the server of another.
// Within a test, the server first stops accepting and then cuts the connections that `fetch` keeps
// open.
afterEach(async () => {
  vi.useRealTimers()
  for (const close of closers.splice(0)) await close()
})

async function aWire(pages: Record<string, PlayedPage> = { '/': { title: 'Shop' } }) {
  const { sessions } = sessionsOver(pages)
  // Registering reads this 7 into the ticket. Calls pass only while later reads give 7 as well.
  const epoch = { fresh: vi.fn(async () => 7) }
  const admission = createBrowserAdmission({ sessions, epoch, onEpochMoved: () => admission.endAll('stop_all') })
  // Port 0 lets the system choose a free one, which is known only after "listening".
  const server = createServer((request, response) => void admission.handle(request, response)).listen(0, '127.0.0.1')
  await once(server, 'listening')
  closers.push(
    () => server.close(),
    () => server.closeAllConnections(),
  )
  const grant = aGrant()
  const ticket = await admission.register(grant)
  const { port } = server.address() as AddressInfo
  const origin = `http://127.0.0.1:${port}`

  async function call(path: string, body: string | null = '', change: { method?: string; headers?: object } = {}) {
    // `change.headers` comes last, so a test can replace the bearer or the content type.
    const headers = { authorization: `Bearer ${ticket.bearer}`, 'content-type': 'application/json', ...change.headers }
    const { method = 'POST' } = change
    const answer = await fetch(`${origin}${path}`, { method, headers, body: method === 'GET' ? null : body })
    return [answer.status, await answer.json()]
  }
  return { admission, sessions, epoch, ticket, grant, call, port }
}

const V1 = '/tavra-browser/v1'

it('issues a ticket that outlives its grant, and serves the agent’s calls', async () => {
  const { ticket, grant, call, sessions } = await aWire()
  expect(ticket).toMatchObject({ epoch: 7, expiresAt: grant.expiresAt + END_GRACE_MS })
  expect(ticket.bearer).toMatch(/^[\w-]{43}$/)
  // The query is cut off before the operation is looked up, so "?x=1" changes nothing.
  expect(await call(`${V1}/open?x=1`, JSON.stringify({ url: `${SHOP}/` }))).toEqual([
    200,
    { ok: true, url: `${SHOP}/`, title: 'Shop' },
  ])
  expect(await call(`${V1}/read`)).toMatchObject([200, { ok: true }])
  expect(await call(`${V1}/close`, '{}')).toEqual([200, { ok: true }])
  // Closing ends the session but leaves the ticket, so the agent gets 410 with the reason instead
  // of 401.
  expect(await call(`${V1}/read`)).toEqual([410, { ok: false, code: 'SESSION_CLOSED', ended: true }])
  expect(sessions.liveCount).toBe(0)
})

const badRequest = (message?: string) => ({ ok: false, code: 'BAD_REQUEST', message })
const plain = { headers: { 'content-type': 'text/plain' } }

// The rows also pin the order of the checks. Without a bearer, the broken body "[" still gives
// 401, and a text gives 415 although "{}" would parse. The last row sends 16,385 bytes, one more
// than the limit.
it.each<[string, string, string, { method?: string; headers?: object }, number, object]>([
  ['another method', `${V1}/read`, '', { method: 'GET' }, 404, { ok: false, code: 'NOT_FOUND' }],
  ['a sixth call', `${V1}/run`, '', {}, 404, { ok: false, code: 'NOT_FOUND' }],
  ['a path that goes on', `${V1}/read/`, '', {}, 404, { ok: false, code: 'NOT_FOUND' }],
  ['no bearer', `${V1}/read`, '[', { headers: { authorization: '' } }, 401, { ok: false, code: 'UNAUTHORIZED' }],
  [
    'an unknown bearer',
    `${V1}/read`,
    '',
    { headers: { authorization: `Bearer ${'a'.repeat(43)}` } },
    401,
    { ok: false, code: 'UNAUTHORIZED' },
  ],
  ['a text', `${V1}/read`, '{}', plain, 415, badRequest('json required')],
  ['what is no JSON', `${V1}/read`, '{', {}, 400, badRequest('invalid json')],
  ['a list', `${V1}/read`, '[]', {}, 400, badRequest()],
  ['null', `${V1}/read`, 'null', {}, 400, badRequest()],
  ['16 KiB and a byte', `${V1}/read`, ' '.repeat(16 * 1024 + 1), {}, 413, badRequest('request too large')],
])('refuses %s', async (_what, path, body, change, status, answer) => {
  const { call, epoch } = await aWire()
  // The round trip through JSON drops a `message` that is undefined, as the wire does.
  expect(await call(path, body, change)).toEqual([status, JSON.parse(JSON.stringify(answer))])
  // The one read belongs to `register`: a refused call is turned away before the epoch is asked
  // for.
  expect(epoch.fresh).toHaveBeenCalledOnce()
})

it('takes JSON with a character set, and an answer is kept by nobody', async () => {
  const { ticket, port } = await aWire()
  const headers = { authorization: `Bearer ${ticket.bearer}`, 'content-type': 'application/json; charset=utf-8' }
  const answer = await fetch(`http://127.0.0.1:${port}${V1}/read`, { method: 'POST', headers })
  // A wrong content type would have given 415, so this refusal comes from the session itself. The
  // missing body was taken as "{}".
  expect(answer.status).toBe(403)
  expect(Object.fromEntries(answer.headers)).toMatchObject({
    'content-type': 'application/json',
    'cache-control': 'no-store',
    'x-content-type-options': 'nosniff',
  })
})

it('serves no call that it can’t hold against the owner’s "Stop all agents"', async () => {
  const { epoch, call, sessions, admission } = await aWire()
  // One failure is for the call, the other for the registration after it.
  epoch.fresh.mockRejectedValueOnce(new Error('no connection')).mockRejectedValueOnce(new Error('no connection'))
  const unavailable = [503, { ok: false, code: 'STOP_EPOCH_UNAVAILABLE' }]
  expect(await call(`${V1}/read`)).toEqual(unavailable)
  const another = admission.register(aGrant({ grantId: 'g2' }))
  await expect(another).rejects.toMatchObject({ status: 503, code: 'stop_epoch_unavailable' })
  // A failed check ends nothing, and the second grant started no session, because the epoch is
  // read before the start.
  expect(sessions.liveCount).toBe(1)

  // The ticket still holds 7, so 8 means that all agents were stopped in between.
  epoch.fresh.mockResolvedValue(8)
  expect(await call(`${V1}/read`)).toEqual([423, { ok: false, code: 'STOPPED_ALL', ended: true }])
  // Polled, because the sessions are ended only after the answer has gone out.
  await expect.poll(() => sessions.liveCount).toBe(0)
  expect(await call(`${V1}/read`)).toMatchObject([401, {}])
})

// The first three ways delete the ticket, so the next call gets 401. A lock keeps it, so the call
// still reaches the session and gets 410.
it.each<[string, (admission: BrowserAdmission, id: string) => unknown, string, number]>([
  ['the owner’s end', (admission, id) => admission.revoke(id), 'OWNER_ENDED', 401],
  ['the end of the grant', (admission, id) => admission.revoke(id, 'GRANT_EXPIRED'), 'GRANT_EXPIRED', 401],
  ['a sign-out', (admission) => admission.endAll('sign_out'), 'SIGNED_OUT', 401],
  ['a lock', (admission) => admission.abortAll(), 'LOCKED', 410],
])('ends the session at %s, and needs no ticket any more ten minutes later', async (_when, end, code, status) => {
  // Only the date is faked. The network needs its real timers.
  vi.useFakeTimers({ toFake: ['Date'] })
  const { admission, sessions, ticket, call } = await aWire()
  await end(admission, ticket.id)
  expect(sessions.tombstone(ticket.id)?.code).toBe(code)
  expect(await call(`${V1}/read`)).toMatchObject([status, {}])
  // The session is over, but its tombstone keeps the ticket live until that is gone too.
  expect(admission.isLive(ticket.id)).toBe(true)
  vi.setSystemTime(Date.now() + 600_000)
  expect(admission.isLive(ticket.id)).toBe(false)
})

it('gives no ticket for a session that didn’t start', async () => {
  const { admission, grant } = await aWire()
  // `aWire` has already registered this grant. The session's code arrives in lower case, and
  // always with 400 here, not with the 409 that `statusOf` would give.
  await expect(admission.register(grant)).rejects.toEqual(new CloudTicketFailure('session_exists', 400))
})

it.each([
  [{ ok: true }, 200],
  [{ ok: false, code: 'LIMIT_REACHED', ended: true }, 410],
  [{ ok: false, code: 'LIMIT_REACHED' }, 429],
  [{ ok: false, code: 'NEEDS_OWNER' }, 409],
  [{ ok: false, code: 'GRANT_REVOKED' }, 400],
] as const)('answers %o with %i', (answer, status) => {
  expect(statusOf(answer)).toBe(status)
})
