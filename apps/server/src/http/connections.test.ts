/*
 * Sends 100 requests of one user and then one of another, each on its own connection, and checks
 * that the last doesn't come last. Handlers wait for their turn, use up 6 ms on a fake clock and
 * note whom they served.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { expect, it, onTestFinished, vi } from 'vitest'
import { noteCaller } from './callers.ts'
import { tendConnections } from './connections.ts'
import { takeTurn } from './turns.ts'

it('whoever connects last need not wait for the requests of all connections before', async () => {
  // Only `performance` is faked, so sockets work as usual while the measured time moves by exact
  // steps.
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const done: string[] = []
  const server = createServer(async (request, response) => {
    const userId = request.url!.slice(1)
    noteCaller(request, { kind: 'user', userId })
    await takeTurn(request)
    vi.advanceTimersByTime(6)
    done.push(userId)
    response.end()
  })
  tendConnections(server)
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  onTestFinished(() => void server.close().closeAllConnections())

  const askers = [...Array<string>(100).fill('eve'), 'ada'].map((userId) => {
    const socket = connect(port, '127.0.0.1')
    socket.write(`GET /${userId} HTTP/1.1\r\nhost: a\r\n\r\n`)
    return once(socket, 'data').finally(() => socket.destroy())
  })
  await Promise.all(askers)
  // In order of arrival, `ada` would stand at index 100, behind all of `eve`.
  expect(done.indexOf('ada')).toBeLessThan(50)
})
