/*
 * Drives the relay through WebSocket clients that play PCs and agents, and checks which frames
 * reach each end and with which code its line closes. Most tests share one relay and keep apart by
 * using routes of their own; those that close the vault server or lower the memory limit start
 * another. Order between connections has to be forced: `heard` waits for a ping's answer, `turns`
 * lets the event loop run, and fake timers stand for long waits.
 */
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { endWhenDead } from '@orvane-tavra/tavra-agent/relay-stream'
import { afterAll, afterEach, expect, it, vi } from 'vitest'
import type { WebSocket } from 'ws'
import { aRelay } from '../test/a-relay.ts'

const relay = await aRelay()
const { aRoute, connect, pc, agent } = relay
afterAll(relay.close)
afterEach(() => {
  // Also after a failed test, so that the next one doesn't wait on a clock that stands still.
  vi.useRealTimers()
})

/**
 * 32 hex digits, and 43 characters for the token: both have the right form, so a refusal comes
 * from what they stand for and not from how they look.
 */
const anyRoute = 'ab'.repeat(16)
const anyToken = 'x'.repeat(43)

/** Answers each frame with the same bytes, as a PC would answer an agent's handshake. */
function echo(socket: WebSocket) {
  return socket.on('message', (frame) => socket.send(frame))
}

async function frameTo(socket: WebSocket): Promise<Buffer> {
  const [frame] = await once(socket, 'message')
  return frame
}

async function closeCodeOf(socket: WebSocket): Promise<number> {
  const [code] = await once(socket, 'close')
  return code
}

/** Completes once the relay has taken in what the socket has sent so far. */
async function heard(socket: WebSocket) {
  // The ping travels behind the earlier frames on the same connection, so its pong means they have
  // been read.
  socket.ping()
  await once(socket, 'pong')
}

/** Both ends and the relay run in this process: what isn't held up arrives within these turns. */
async function turns(count = 200) {
  for (let turn = 0; turn < count; turn++) await nextTurn()
}

/** Lets time pass in which every end can answer the relay's pings. */
async function pass(seconds: number) {
  // Goes in steps of 15 s, the interval of a line's expiry check, and gives pongs time to arrive
  // after each. One big jump would let several checks pass with no chance to answer. 150 s makes
  // ten steps.
  for (let passed = 0; passed < seconds; passed += 15) {
    await vi.advanceTimersByTimeAsync(15_000)
    await turns()
  }
}

// The first two fail on the header's form, before the vault server is asked. The third has a token
// it doesn't know, the fourth a valid one whose route isn't the one in the path, and the last
// fails on the path alone.
it.each([
  ['without a token', `/v1/pc/${anyRoute}`, {}, 401],
  ['with half a token', `/v1/pc/${anyRoute}`, { authorization: 'Bearer abc' }, 401],
  ['with an unknown token', `/v1/pc/${anyRoute}`, { authorization: `Bearer ${anyToken}` }, 401],
  ['with the token of another route', `/v1/pc/${anyRoute}`, { authorization: `Bearer ${aRoute().token}` }, 403],
  ['at an unknown address', '/v1/other', {}, 404],
])('answers the upgrade of a PC %s with a refusal', async (_case, path, headers, status) => {
  const [, response] = await once(connect(path, headers), 'unexpected-response')
  expect(response.statusCode).toBe(status)
})

it('refuses PCs for as long as the vault server gives no answer', async () => {
  const alone = await aRelay()
  const { routeId, token } = alone.aRoute()
  // Closed after the route was made, so the token is good and only the answer is lacking. That
  // must give 503 and not 401, which would tell the PC that its token is wrong.
  await alone.vault.close()
  const socket = alone.connect(`/v1/pc/${routeId}`, { authorization: `Bearer ${token}` })
  const [, response] = await once(socket, 'unexpected-response')
  expect(response.statusCode).toBe(503)
  await alone.close()
})

it('passes on every frame of both ends unchanged, and ends both together', async () => {
  const route = aRoute()
  const owner = echo(await pc(route))
  const caller = await agent(route)
  // A WebSocket header writes 1 and 70,000 in different length formats, and 2 ** 20 is the largest
  // frame that is let through.
  for (const length of [1, 70_000, 2 ** 20]) {
    const frame = randomBytes(length)
    caller.send(frame)
    expect((await frameTo(caller)).equals(frame)).toBe(true)
  }
  owner.close(1000)
  expect(await closeCodeOf(caller)).toBe(1000)
})

it('tells the other end when one breaks off', async () => {
  const route = aRoute()
  const owner = await pc(route)
  const caller = await agent(route)
  // Without `binary` a string goes out as a text frame, which ends the line.
  caller.send('x'.repeat(3), { binary: true })
  await frameTo(owner)
  caller.terminate()
  expect(await closeCodeOf(owner)).toBe(1001)
})

it.each([
  ['a text frame', 'text'],
  ['a frame of more than 1 MiB', Buffer.alloc(2 ** 20 + 1)],
])('ends both lines at %s', async (_case, frame) => {
  const route = aRoute()
  const owner = echo(await pc(route))
  const caller = await agent(route)
  // This exchange joins the two lines. Before it, a bad frame would concern the agent alone.
  caller.send(Buffer.from('hello'))
  await frameTo(caller)
  const closed = Promise.all([closeCodeOf(owner), closeCodeOf(caller)])
  caller.send(frame)
  await closed
})

it('tells an agent at once that no PC serves its route', async () => {
  const caller = await agent({ routeId: anyRoute })
  caller.send(Buffer.from('hello'))
  expect(await closeCodeOf(caller)).toBe(4404)
})

it('gives the free line to the agent that speaks first, not to a silent one', async () => {
  const route = aRoute()
  const owner = await pc(route)
  // Connected first but silent, so it must not take the line.
  await agent(route)
  const caller = await agent(route)
  caller.send(Buffer.from('hello'))
  expect(String(await frameTo(owner))).toBe('hello')
})

it('keeps agents waiting, in their order, until the PC has a free line again', async () => {
  const route = aRoute()
  const busy = await pc(route)
  const [first, second, third] = [await agent(route), await agent(route), await agent(route)]
  first.send(Buffer.from('first'))
  await frameTo(busy)
  second.send(Buffer.from('second'))
  // Frames on different connections have no order between them. The pong shows that the second is
  // in the queue before the third speaks.
  await heard(second)
  third.send(Buffer.from('third'))
  await heard(third)
  // Whoever leaves while it waits takes no line.
  second.close()
  await closeCodeOf(second)

  const next = await pc(route)
  expect(String(await frameTo(next))).toBe('third')
})

it('tells a waiting agent after ten seconds that no line has become free', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const route = aRoute()
  const busy = await pc(route)
  const first = await agent(route)
  first.send(Buffer.from('first'))
  await frameTo(busy)
  const second = await agent(route)
  second.send(Buffer.from('second'))
  await heard(second)
  // 9.9 s and then 0.2 s, just under and just over the ten seconds. The pong in between shows that
  // the line is still open.
  await vi.advanceTimersByTimeAsync(9900)
  await heard(second)
  const code = closeCodeOf(second)
  await vi.advanceTimersByTimeAsync(200)
  expect(await code).toBe(4404)
  expect(first.readyState).toBe(first.OPEN)
})

it('forgets a route some seconds after its PC has left', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const route = aRoute()
  const owner = await pc(route)
  owner.close()
  await closeCodeOf(owner)
  const early = await agent(route)
  early.send(Buffer.from('hello'))
  await heard(early)
  const code = closeCodeOf(early)
  // Less than the ten seconds an agent may wait, so it is the forgotten route that ends this one.
  // The next agent is then refused without having said anything.
  await vi.advanceTimersByTimeAsync(8000)
  expect(await code).toBe(4404)
  expect(await closeCodeOf(await agent(route))).toBe(4404)
})

it('keeps the newest free line of a route', async () => {
  const route = aRoute()
  const older = await pc(route)
  // Not awaited yet: the listener for the older line's close has to be in place before the newer
  // one arrives.
  const newer = pc(route)
  await closeCodeOf(older)
  const caller = await agent(route)
  caller.send(Buffer.from('hello'))
  expect(String(await frameTo(await newer))).toBe('hello')
})

it('slows a PC down to the speed at which the agent reads', async () => {
  const route = aRoute()
  const owner = await pc(route)
  const caller = await agent(route)
  caller.send(Buffer.from('hello'))
  await frameTo(owner)

  caller.pause()
  const frame = Buffer.alloc(2 ** 16)
  const frames = 1000
  // 1000 frames of 64 KiB are 62.5 MiB. More than 32 MiB of them must still be in the PC's own
  // buffer after the turns.
  for (let n = 0; n < frames; n++) owner.send(frame)
  await turns(2000)
  // What the network's own buffers don't take has stayed with the PC.
  expect(owner.bufferedAmount).toBeGreaterThan(2 ** 25)

  let received = 0
  caller.on('message', (data: Buffer) => {
    received += data.length
  })
  caller.resume()
  // The close frame queues behind the data, so the agent gets every byte before the code.
  owner.close(1000)
  expect(await closeCodeOf(caller)).toBe(1000)
  expect(received).toBe(frames * frame.length)
})

it('ends a line within a minute when nothing comes from it any more', async () => {
  vi.useFakeTimers({ toFake: ['setInterval'] })
  const route = aRoute()
  // Answers its pings as usual, and so shows that time alone ends no line.
  const other = await pc(aRoute())
  const silent = await pc(route)
  // It gets the pings and can't answer, like a PC whose network has gone.
  silent.pause()
  await pass(60)
  expect(other.readyState).toBe(other.OPEN)
  const code = closeCodeOf(silent)
  // A paused socket doesn't notice its end, so it has to read again first. 1006 means that no
  // close frame came.
  silent.resume()
  expect(await code).toBe(1006)
})

it('leaves an agent time that reads nothing for minutes, also for what comes before the end', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'setTimeout'] })
  const route = aRoute()
  const owner = await pc(route)
  const caller = await agent(route)
  // Puts the agent's end under the same watch as the relay's, so neither may take the pause for a
  // dead connection.
  endWhenDead(caller)
  caller.send(Buffer.from('hello'))
  await frameTo(owner)
  caller.pause()
  // As much as the network's own buffers take, and a little more: that has to wait in the relay.
  const frame = Buffer.alloc(2 ** 14)
  // 260 frames of 16 KiB are 4 MiB and 64 KiB.
  const frames = 260
  for (let n = 0; n < frames; n++) owner.send(frame)
  owner.close(1000)
  await turns()
  await pass(120)
  let received = 0
  caller.on('message', (data: Buffer) => {
    received += data.length
  })
  caller.resume()
  expect(await closeCodeOf(caller)).toBe(1000)
  expect(received).toBe(frames * frame.length)
})

it("ends a PC's line when its route has expired", async () => {
  // `Date` is faked too, because a line compares its end with the current time.
  vi.useFakeTimers({ toFake: ['setInterval', 'Date'] })
  const owner = await pc(aRoute(60_000))
  const code = closeCodeOf(owner)
  // The route's 60 s and the relay's leeway of another 60 s end after 120 s, which a check every
  // 15 s finds well within 150 s.
  await pass(150)
  expect(await code).toBe(1000)
})

it('cuts off whoever makes it hold the most, when all lines together hold too much', async () => {
  const small = await aRelay({ maxHeldBytes: 2 ** 20 })
  const route = small.aRoute()
  const owner = echo(await small.pc(route))
  const caller = await small.agent(route)
  caller.send(Buffer.from('hello'))
  await frameTo(caller)

  const other = small.aRoute()
  await small.pc(other)
  // Twice 700,000 bytes is more than the limit of 1,048,576, and once is less: cutting off one of
  // them is enough. They hold about the same, so either may be the one.
  const hoarders = [await small.agent(other), await small.agent(other)]
  const gone = Promise.race(hoarders.map(closeCodeOf))
  // Each sends most of a frame and never its end.
  for (const hoarder of hoarders) hoarder.send(Buffer.alloc(700_000), { fin: false })
  // Broken off, and not refused for its silence later.
  expect(await gone).toBe(1006)
  caller.send(Buffer.from('still there'))
  expect(String(await frameTo(caller))).toBe('still there')
  // Ends the call, so that closing the relay doesn't have to wait for it.
  owner.close()
  await small.close()
})

it('does not count what an idle line answers to pings', async () => {
  // Before the relay starts, so that its memory check runs on the fake clock as well.
  vi.useFakeTimers({ toFake: ['setInterval'] })
  const small = await aRelay({ maxHeldBytes: 2 ** 14 })
  const idle = await small.pc(small.aRoute())
  // An empty pong from a client takes 6 bytes, so 5000 of them make 30,000, well over the limit of
  // 16,384 if they were counted as held.
  for (let n = 1; n <= 5000; n++) {
    idle.pong()
    if (n % 100 === 0) await heard(idle)
  }
  // Time for four memory checks, one every 250 ms. A line that was cut off would not answer the
  // ping that follows.
  await vi.advanceTimersByTimeAsync(1000)
  await heard(idle)
  await small.close()
})
