/*
 * Runs the relay stream over real loopback sockets, with a local WebSocket server in the part of
 * the relay. Each test hands the server's end of the next connection to a callback, which sends,
 * closes or falls silent, and then checks what the stream over the client's end reports. The
 * server is new for every test and takes a free port. Tests that fake timers leave the sockets and
 * `setImmediate` real, so bytes still travel while the clock is moved by hand.
 */
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { buffer, text } from 'node:stream/consumers'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { WebSocket, WebSocketServer } from 'ws'
import { endWhenDead, MAX_FRAME_BYTES, relayStream, SOCKET_OPTIONS } from './relay-stream.ts'

let relay: WebSocketServer
beforeEach(async () => {
  relay = new WebSocketServer({ port: 0, host: '127.0.0.1', ...SOCKET_OPTIONS })
  await once(relay, 'listening')
})
afterEach(() => {
  vi.useRealTimers()
  relay.close()
})

function dial(join: (socket: WebSocket) => void, giveWay?: () => Promise<void>) {
  // Listens before it dials, so the connection can't come unnoticed, and only once, so a later
  // dial gets its own callback.
  relay.once('connection', join)
  const socket = new WebSocket(`ws://127.0.0.1:${(relay.address() as AddressInfo).port}`, SOCKET_OPTIONS)
  return { socket, stream: relayStream(socket, giveWay) }
}

/** Waits until the relay's close has come, but not yet its end of the connection. */
async function closing(socket: WebSocket) {
  while (socket.readyState !== socket.CLOSING) await nextTurn()
}

it('what is written while the relay says that the PC is locked fails with exactly that', async () => {
  const { socket, stream } = dial((socket) => socket.close(4404))
  const failed = once(stream, 'error')
  await closing(socket)
  // The socket is already closing, so this send fails. The stream holds that failure back until
  // its readable side is finished, and by then the close with 4404 has set the `RelayRefusal`.
  stream.write('hello')
  expect(await failed).toMatchObject([
    { name: 'RelayRefusal', message: "tavra is locked or offline on the owner's PC" },
  ])
})

it('what came before the close can be read, although a write fails meanwhile', async () => {
  const { socket, stream } = dial((socket) => {
    socket.send(Buffer.from('too large'))
    socket.close(1000)
  })
  await closing(socket)
  const failed = once(stream, 'error')
  stream.write('more')
  await once(socket, 'close')
  // Nobody has read until here, so the bytes wait in the stream's queue with the end behind them.
  // Reading both is what lets the failed write report its `RelayError`.
  expect(await new Promise((read) => stream.once('data', read))).toEqual(Buffer.from('too large'))
  expect(await failed).toMatchObject([{ name: 'RelayError' }])
})

it('after some bytes, 4404 is an end like any other', async () => {
  // The five bytes set `hasReceived`, so the close puts an end into the queue and raises no
  // `RelayRefusal`.
  const { stream } = dial((socket) => {
    socket.send(Buffer.from('hello'))
    socket.close(4404)
  })
  expect(await text(stream)).toBe('hello')
})

it('sends more than a frame may hold as several, and closes the socket with 1000 at the end', async () => {
  let received = 0
  const closed = Promise.withResolvers<number>()
  const { stream } = dial((socket) => {
    socket.on('message', (data: Buffer) => {
      received += data.length
    })
    socket.on('close', closed.resolve)
  })
  // One write of 3 MiB and a byte becomes four frames, the last with a single byte. The server's
  // `maxPayload` would refuse it as one frame.
  stream.end(Buffer.alloc(3 * MAX_FRAME_BYTES + 1))
  expect(await closed.promise).toBe(1000)
  expect(received).toBe(3 * MAX_FRAME_BYTES + 1)
})

/** Only the timers of the line wait for the test. */
async function pass(seconds: number) {
  for (let passed = 0; passed < seconds; passed += 15) {
    await vi.advanceTimersByTimeAsync(15_000)
    // Both ends are in this process: what they say in 200 turns arrives.
    for (let turn = 0; turn < 200; turn++) await nextTurn()
  }
}

it('ends within a minute when the relay has died without a word, also in the middle of a call', async () => {
  // Has to come before the dial, since the stream starts its ping interval when the socket opens.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const joined = Promise.withResolvers<WebSocket>()
  const { stream } = dial(joined.resolve)
  const relayEnd = await joined.promise
  endWhenDead(relayEnd)
  relayEnd.send(Buffer.from('half of '))
  await once(stream, 'readable')
  // For as long as the provider says nothing.
  await pass(600)
  expect(stream.closed).toBe(false)

  // From here the relay's end neither reads nor pings. The stream's timer counts one silent ping,
  // then two, and ends the line at the third tick, after 45 seconds, so the 60 below suffice.
  Object.assign(relayEnd, { ping() {} }).pause()
  const rest = text(stream)
  await pass(60)
  expect(await rest).toBe('half of ')
  relayEnd.terminate()
})

it('takes an end for alive that reads nothing for minutes', async () => {
  // The socket's close timeout runs on this clock too, and the 240 seconds stay below its 300. The
  // paused reader forgives the silence it can't hear, and its own pings keep the sender from
  // giving up.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'setTimeout', 'clearTimeout'] })
  const sent = Buffer.alloc(20 * MAX_FRAME_BYTES, 'x')
  const { stream } = dial((socket) => relayStream(socket).end(sent))
  await pass(240)
  expect((await buffer(stream)).equals(sent)).toBe(true)
})

it('lets others have their turn between any two frames, however many come at once', async () => {
  const frames = 2000
  const { stream } = dial((socket) => {
    // Empty frames add nothing to the stream's queue, so the turns counted below come from how the
    // socket hands out its messages.
    for (let sent = 0; sent < frames; sent++) socket.send(Buffer.alloc(0))
    socket.close(1000)
  })
  let isOpen = true
  stream.resume().once('end', () => {
    isOpen = false
  })
  let turns = 0
  for (; isOpen; turns++) await nextTurn()
  expect(turns).toBeGreaterThanOrEqual(frames)
})

it('waits before each piece of a long frame, and loses none of it', async () => {
  const sent = randomBytes(MAX_FRAME_BYTES)
  const giveWay = vi.fn(() => nextTurn())
  const { stream } = dial((socket) => {
    socket.send(sent)
    socket.close(1000)
  }, giveWay)
  expect((await buffer(stream)).equals(sent)).toBe(true)
  // A frame of 1 MiB in pieces of 16 KiB makes 64 waits, and the end of the stream may add one
  // more.
  expect(giveWay.mock.calls.length).toBeGreaterThanOrEqual(64)
})
