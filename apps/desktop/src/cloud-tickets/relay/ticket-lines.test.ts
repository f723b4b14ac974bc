import { buffer } from 'node:stream/consumers'
import { setTimeout as realPause } from 'node:timers/promises'
import { relayStream } from '@orvane-tavra/tavra-agent/relay-stream'
import { parseTicket } from '@orvane-tavra/tavra-agent/ticket'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { giveWay } from '../../lib/give-way.ts'
import { aService, policy } from '../test/a-service.ts'
import { callThrough, textOf } from '../test/an-agent.ts'

vi.mock(import('../../lib/give-way.ts'), { spy: true })

const SECOND = 1000
const MEGABYTE = 2 ** 20

/** Sockets stay as they are. Only the timers of the lines wait for the test. */
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'performance'] })
})
afterEach(() => void vi.useRealTimers())

/** Every second of it, the sockets get a moment of real time. What needs more of it has to be waited for. */
async function pass(seconds: number) {
  for (let second = 0; second < seconds; second++) {
    await vi.advanceTimersByTimeAsync(SECOND)
    await realPause(10)
  }
}

it('notices within a minute that a waiting line has died silently', async () => {
  const { service, relay, call } = await aService()
  const { id } = await service.create(policy)
  await pass(120)
  expect(relay.lines).toHaveLength(1)
  const sinceMs = performance.now()
  // It doesn't hear any more, and so answers nothing.
  relay.lines[0]!.pause()
  await pass(50)
  await expect.poll(() => relay.lines).toHaveLength(2)
  expect(performance.now() - sinceMs).toBeLessThan(60 * SECOND)
  await expect.poll(() => service.relayState(id)).toBe('connected')
  expect(await textOf(await call())).toBe('hello')
})

it('lets a call last, however long the provider is silent', async () => {
  const { service, admission, call } = await aService()
  await service.create(policy)
  const provider = Promise.withResolvers<void>()
  admission.answer.mockImplementation(async (_request, response) => {
    await provider.promise
    response.write('late ')
    await pass(90)
    response.end('and whole')
  })
  const answer = call()
  await pass(90)
  provider.resolve()
  expect(await textOf(await answer)).toBe('late and whole')
})

it.each([12, 64])(
  'loses nothing of %d MB for a slow agent, and takes them only as fast as they are read',
  async (size) => {
    const { service, admission, call } = await aService()
    await service.create(policy)
    let taken = 0
    admission.answer.mockImplementation(async (_request, response) => {
      for (; taken < size; taken++) {
        if (!response.write(Buffer.alloc(MEGABYTE, taken))) await new Promise((done) => response.once('drain', done))
      }
      response.end()
    })
    const answer = await call()
    await pass(90)
    expect(taken).toBeLessThan(32)
    let length = 0
    for await (const chunk of answer) length += chunk.length
    expect(length).toBe(size * MEGABYTE)
  },
)

it('lets the window react between any two pieces of what an agent sends', async () => {
  const { service, relay, admission, copied } = await aService()
  await service.create(policy)
  admission.answer.mockImplementation(async (request, response) => response.end(String((await buffer(request)).length)))
  vi.mocked(giveWay).mockClear()
  const answer = callThrough(relay, copied[0]!, { method: 'POST' }, ' '.repeat(MEGABYTE))
  expect(await textOf(await answer)).toBe(String(MEGABYTE))
  expect(vi.mocked(giveWay).mock.calls.length).toBeGreaterThanOrEqual(64)
})

it('has six lines at the most while agents come and say nothing sensible, and then waits for others again', async () => {
  const { service, relay, call, copied } = await aService()
  await service.create(policy)
  const { routeId } = parseTicket(copied[0])
  async function stall() {
    const socket = relay.openAgentSocket(routeId)
    relayStream(socket)
      .on('error', () => {})
      .write(Buffer.of(22))
    await expect.poll(() => socket.readyState).toBe(socket.OPEN)
  }
  for (let agent = 1; agent <= 6; agent++) {
    await expect.poll(() => relay.free).toHaveLength(1)
    await stall()
  }
  await pass(3)
  expect([relay.lines.length, relay.free.length]).toEqual([6, 0])
  await pass(20)
  await expect.poll(() => relay.free).toHaveLength(1)
  expect(await textOf(await call())).toBe('hello')
})

it('ends a line on which the relay sends text', async () => {
  const { service, relay } = await aService()
  await service.create(policy)
  relay.lines[0]!.send('hello')
  await expect.poll(() => relay.lines[0]!.readyState).toBe(WebSocket.CLOSED)
  await pass(1)
  await expect.poll(() => relay.free).toHaveLength(1)
})

it.each([0, 3])('comes back to a relay that was away, sooner at first, also when %d calls were lost', async (calls) => {
  const { service, relay, admission, call } = await aService()
  const { id } = await service.create(policy)
  admission.answer.mockImplementation((_request, response) => response.write('half of'))
  for (let lost = 0; lost < calls; lost++) await call()
  await expect.poll(() => relay.free).toHaveLength(1)
  relay.behaviour.refusal = 503
  const arrivals = relay.arrivals()
  const tries = () => relay.arrivals() - arrivals
  // First the one that waits for an agent.
  for (const line of relay.lines.toReversed()) {
    line.terminate()
    await expect.poll(() => service.relayState(id)).toBe('connecting')
  }
  await pass(3)
  expect(tries()).toBe(0)
  await pass(1)
  await expect.poll(() => tries()).toBe(1)
  await pass(6)
  expect(tries()).toBe(1)
  await pass(2)
  await expect.poll(() => tries()).toBe(2)
})
