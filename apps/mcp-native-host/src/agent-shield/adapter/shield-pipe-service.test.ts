/*
 * Runs the pipe service against a real local socket server that speaks the host's frames, or
 * against sockets that never open. The scripted host answers, hangs up or sends rubbish, and the
 * tests look at both the error code and the requests that arrived. Much of it turns on one piece
 * of state in the service: a use whose answer was lost blocks later uses until recent activity has
 * been read by an agent that still waits for it. Tests of that block therefore depend on the order
 * of their calls.
 */
import { once } from 'node:events'
import { createServer, Socket } from 'node:net'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, it, onTestFinished, vi } from 'vitest'
import { aFolder } from '../../../../../packages/local-agents/test/a-folder.ts'
import { receipt } from '../../../../../packages/tavra-mcp/src/test/tool-service.ts'
import { createNativeIpcReader, encodeNativeIpcFrame, type FrameBody } from '../native-ipc-frame.ts'
import { createShieldPipeService } from './shield-pipe-service.ts'

const USE = { grantId: 'grant-1', itemId: 'item-1' }
const USED = { status: 'succeeded', output: { used: true }, receipt }
const PROFILE = { id: 'account-1', name: 'Ada' }
const frameOf = (body: object) => encodeNativeIpcFrame(body, 'response')

/** Serves the pipe. `answer` returns the bytes to answer a request with, or null to hang up. */
async function aPipe(answer: (request: FrameBody) => Buffer | null, answerMs = 20_000) {
  const path = join(await aFolder(), 'pipe')
  const requests: FrameBody[] = []
  // Each connection gets a reader of its own, as the service opens a new one for each request.
  const server = createServer((socket) => {
    const frames = createNativeIpcReader('request')
    socket.on('error', () => {})
    socket.on('data', (chunk) => {
      for (const request of frames.read(chunk)) {
        // Recorded before the answer is chosen, so a request counts as arrived even when the host
        // then hangs up.
        requests.push(request)
        const bytes = answer(request)
        // An empty buffer is truthy, so it leaves the connection open and silent; only null closes
        // it.
        if (bytes) socket.write(bytes)
        else socket.destroy()
      }
    })
  })
  onTestFinished(() => void server.close())
  // Kept apart from the setup so that a test can make a call before the pipe exists.
  const listen = () => once(server.listen(path), 'listening')
  return { path, requests, listen, service: createShieldPipeService({ path, turnMs: 20_000, answerMs }) }
}

/**
 * Echoes the id of the request, without which the service takes the answer for lost.
 */
const result = (value: unknown) => (request: FrameBody) =>
  frameOf({ version: 1, requestId: request.requestId, ok: true, result: value })

it('sends each request in a frame of its own, one after the other', async () => {
  const { service, requests, listen } = await aPipe(result(PROFILE))
  await listen()
  expect(await Promise.all([service.call('profile', {}), service.call('profile', {})])).toEqual([PROFILE, PROFILE])
  expect(requests).toEqual(
    Array(2).fill({
      version: 1,
      requestId: expect.stringMatching(/^mcp-[0-9a-f-]{36}$/),
      method: 'profile',
      params: {},
    }),
  )
  // The pattern alone would let both calls share an id.
  expect(new Set(requests.map(({ requestId }) => requestId)).size).toBe(2)
})

// Each host here breaks the protocol in its own way, and the service must treat them all as a lost
// answer. A refusal counts only with the error "denied", and a reply only with exactly four
// fields: the added token makes five.
it.each<[string, (request: FrameBody) => Buffer | null]>([
  ['hangs up', () => null],
  ['says nothing', () => Buffer.alloc(0)],
  ['answers another request', () => result(USED)({ requestId: 'another' })],
  ['adds something', ({ requestId }) => frameOf({ version: 1, requestId, ok: true, result: USED, token: 'a' })],
  ['gives a reason', ({ requestId }) => frameOf({ version: 1, requestId, ok: false, error: 'locked' })],
  ['sends more than the answer', (request) => Buffer.concat([result(USED)(request), Buffer.from('x')])],
  ['sends no frame', () => Buffer.from('HTTP/1.1 400 Bad Request\r\n')],
  ['returns no result that fits', result('hunter2')],
])('asks once, and takes no use for failed, when the host %s', async (what, answer) => {
  // Mends the host halfway through, which shows that the block lives in the service and not in the
  // host.
  let isWell = false
  const activity = result({ auditEvents: [], executionReceipts: [] })
  // Three requests reach the silent host and wait 1.5 seconds each, about 4.5 in all; with the
  // default of 20 seconds that would be a minute.
  const { service, requests, listen } = await aPipe(
    (request) => (isWell ? (request.method === 'recentActivity' ? activity : result(USED))(request) : answer(request)),
    what === 'says nothing' ? 1500 : undefined,
  )
  await listen()
  await expect(service.call('listAccess', {})).rejects.toMatchObject({ code: 'SHIELD_DISCONNECTED' })
  await expect(service.call('useCredential', USE)).rejects.toMatchObject({ code: 'USE_RESULT_UNKNOWN' })
  await expect(service.call('useCredential', USE)).rejects.toMatchObject({ code: 'USE_BLOCKED_UNKNOWN' })
  // This read fails, so it must not lift the block.
  await expect(service.call('recentActivity', {})).rejects.toMatchObject({ code: 'SHIELD_DISCONNECTED' })
  // The second use is absent: it was refused before anything was sent.
  expect(requests.map(({ method }) => method)).toEqual(['listAccess', 'useCredential', 'recentActivity'])

  isWell = true
  // A healthy host isn't enough; the block ends only with the successful read on the next line.
  await expect(service.call('useCredential', USE)).rejects.toMatchObject({ code: 'USE_BLOCKED_UNKNOWN' })
  await service.call('recentActivity', {})
  expect(await service.call('useCredential', USE)).toMatchObject({ status: 'succeeded' })
})

it('says of a refused use alone that it may have happened', async () => {
  const { service, listen } = await aPipe(({ requestId }) =>
    frameOf({ version: 1, requestId, ok: false, error: 'denied' }),
  )
  await listen()
  const sentence = 'the login may have been filled in'
  await expect(service.call('useCredential', USE)).rejects.toMatchObject({
    ...{ code: 'DENIED', message: expect.stringContaining(sentence) },
  })
  await expect(service.call('listAccess', {})).rejects.toMatchObject({
    ...{ code: 'DENIED', message: expect.not.stringContaining(sentence) },
  })
})

it('asks nothing with arguments that don’t fit', async () => {
  const { service, requests, listen } = await aPipe(result(USED))
  await listen()
  // A handle together with the two ids is neither of the accepted forms, and the check comes
  // before the pipe is opened.
  await expect(service.call('useCredential', { ...USE, operationHandle: 'a' })).rejects.toMatchObject({
    ...{ code: 'INVALID_INPUT', message: 'useCredential requires either operationHandle or grantId + itemId' },
  })
  expect(requests).toEqual([])
})

it('finds a pipe that is missing for a moment, and says after two seconds that there is none', async () => {
  const { service, listen } = await aPipe(result(PROFILE))
  // Starts with no pipe there. The service tries again every 100 ms, so it finds the one that
  // opens after 300 ms.
  const early = service.call('profile', {})
  await pause(300)
  await listen()
  expect(await early).toEqual(PROFILE)

  const beganAt = performance.now()
  const { service: lonely } = await aPipe(result(PROFILE))
  await expect(lonely.call('profile', {})).rejects.toMatchObject({ code: 'SHIELD_NOT_RUNNING' })
  expect(performance.now() - beganAt).toBeGreaterThan(1900)
})

/** A connection that never opens, as Windows reports it. */
function notOpened(code: string, afterMs = 0) {
  // A bare socket never connects by itself. Destroying it in a timer, even after 0 ms, lets the
  // service attach its listeners first.
  const socket = new Socket()
  setTimeout(() => socket.destroy(Object.assign(new Error(code), { code })), afterMs)
  return socket
}

// The number is the least count of tries, and 1 means exactly one. The bare socket uses up the
// whole turn in its single try.
it.each([
  ['was refused', 'SHIELD_REFUSED', () => notOpened('EACCES'), 1],
  ['always finds others before it', 'SHIELD_BUSY', () => notOpened('EBUSY'), 5],
  // Windows waits for a pipe that others use, and finds none in the moment in which it opens anew.
  ['always loses its place', 'SHIELD_BUSY', () => notOpened('ENOENT', 200), 3],
  ['never gets an answer', 'SHIELD_BUSY', () => new Socket(), 1],
  ['fails otherwise', 'SHIELD_DISCONNECTED', () => notOpened('EPIPE'), 5],
] as const)('gives up when it %s, and has used nothing', async (_why, code, open, tries) => {
  const connect = vi.fn(open)
  // The turn lasts longer than the two seconds after which a missing pipe counts as not running.
  // So the slow ENOENT case ends as busy only because a wait of 200 ms is taken as a sign that the
  // pipe was there.
  const service = createShieldPipeService({ path: 'pipe', turnMs: 3000, answerMs: 100, connect })
  await expect(service.call('useCredential', USE)).rejects.toMatchObject({ code })
  expect(connect.mock.calls.length).toBeGreaterThanOrEqual(tries)
  if (tries === 1) expect(connect).toHaveBeenCalledOnce()
  // Nothing was lost, so the next use is tried too.
  const triedSoFar = connect.mock.calls.length
  // How this use ends doesn't matter, only that it connects again; the empty catch keeps its
  // rejection from going unhandled.
  service.call('useCredential', USE).catch(() => {})
  await expect.poll(() => connect.mock.calls.length).toBeGreaterThan(triedSoFar)
})

it('takes no activity for read that the app has given up', async () => {
  const activity = result({ auditEvents: [], executionReceipts: [] })
  const { service, listen } = await aPipe((request) => (request.method === 'recentActivity' ? activity(request) : null))
  await listen()
  await expect(service.call('useCredential', USE)).rejects.toMatchObject({ code: 'USE_RESULT_UNKNOWN' })
  // Given up while the host answers.
  await service.call('recentActivity', {}, vi.fn(() => true).mockReturnValueOnce(false))
  // The service asked twice whether the read was given up: no before sending, yes after the
  // answer. The second reply keeps the block in place.
  await expect(service.call('useCredential', USE)).rejects.toMatchObject({ code: 'USE_BLOCKED_UNKNOWN' })
})
