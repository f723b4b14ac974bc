import { once } from 'node:events'
import { connect } from 'node:net'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createGatewayListener, type GatewayRequest } from './gateway-listener.ts'

const REQUEST = 'POST / HTTP/1.1\r\nhost: here\r\ncontent-length: 0\r\n\r\n'

/** Returns a caller that is connected to a listener and reads nothing yet. */
async function aCaller(handle: (request: GatewayRequest) => Promise<void>, idleMs = 10_000) {
  const listener = createGatewayListener(handle, idleMs)
  onTestFinished(listener.stop)
  const caller = connect(Number(new URL(await listener.listen()).port), '127.0.0.1')
  await once(caller, 'connect')
  return caller.pause()
}

it('ends the connection of a caller that sends the next request before it has its answer', async () => {
  const handle = vi.fn(() => new Promise<void>(() => {}))
  const caller = await aCaller(handle)
  caller.resume().write(REQUEST.repeat(100))
  await once(caller, 'close')
  expect(handle).toHaveBeenCalledTimes(1)
})

it('ends the connection of a caller that never reads its answer', async () => {
  const closed = Promise.withResolvers<void>()
  const caller = await aCaller(async ({ response }) => {
    response.once('close', closed.resolve).end(Buffer.alloc(2 ** 25))
  }, 100)
  caller.write(REQUEST)
  await closed.promise
})
