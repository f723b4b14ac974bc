/*
 * Drives the listener over raw sockets, because an ordinary HTTP client would not misbehave in
 * these ways: sending ahead, not reading, or trickling a body. Each case gets a listener of its
 * own from the helper, which starts it, connects and hands back a paused socket.
 */
import { once } from 'node:events'
import type { IncomingMessage } from 'node:http'
import { connect } from 'node:net'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createGatewayListener, type GatewayRequest } from './gateway-listener.ts'

const REQUEST = 'POST / HTTP/1.1\r\nhost: here\r\ncontent-length: 0\r\n\r\n'

/** Returns a caller that is connected to a listener and reads nothing yet. */
async function aCaller(handle: (request: GatewayRequest) => Promise<void>, idleMs = 10_000) {
  const listener = createGatewayListener()
  onTestFinished(listener.stop)
  const caller = connect(Number(new URL(await listener.listen(handle, idleMs)).port), '127.0.0.1')
  await once(caller, 'connect')
  return caller.pause()
}

it('ends the connection of a caller that sends the next request before it has its answer', async () => {
  // The promise never settles, so the first answer stays open and the second request finds its
  // response without a socket. That is where the listener destroys the connection, before the
  // handler is called again.
  const handle = vi.fn(() => new Promise<void>(() => {}))
  const caller = await aCaller(handle)
  caller.resume().write(REQUEST.repeat(100))
  await once(caller, 'close')
  expect(handle).toHaveBeenCalledTimes(1)
})

it('ends the connection of a caller that never reads its answer', async () => {
  const closed = Promise.withResolvers<void>()
  const caller = await aCaller(async ({ response }) => {
    // These 32 MiB are meant to exceed what the sockets buffer, so the answer stalls until the
    // idle limit of 100 ms closes it.
    response.once('close', closed.resolve).end(Buffer.alloc(2 ** 25))
  }, 100)
  caller.write(REQUEST)
  await closed.promise
})

it('takes in little of a body that comes byte by byte before anybody reads it', async () => {
  const arrived = Promise.withResolvers<IncomingMessage>()
  const caller = await aCaller(async ({ request }) => {
    arrived.resolve(request)
  })
  caller.on('error', () => {})
  // Each chunk is six bytes on the wire for one byte of body, so 2 ** 18 of them carry 256 KiB.
  // The last check allows less than 32 KiB of that to be waiting.
  caller.write(`POST / HTTP/1.1\r\nhost: here\r\ntransfer-encoding: chunked\r\n\r\n${'1\r\na\r\n'.repeat(2 ** 18)}`)
  const request = await arrived.promise
  await expect.poll(() => request.readableLength).toBeGreaterThan(4096)
  // In each of them, a listener that goes on would take in more.
  for (let turn = 0; turn < 100; turn++) await nextTurn()
  expect(request.readableLength).toBeLessThan(2 ** 15)
})
