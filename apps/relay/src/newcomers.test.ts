/*
 * Tries the limits on connections that haven't been let in, with a real HTTPS server and limits
 * small enough to reach. Clients connect over loopback, and a 'close' on their side shows that the
 * server has ended them. The listeners for it are in place before the step that triggers it.
 */
import { once } from 'node:events'
import { createServer, type Server } from 'node:https'
import { type AddressInfo, connect } from 'node:net'
import { connect as connectTls } from 'node:tls'
import { expect, it, onTestFinished, vi } from 'vitest'
import { identity } from '../test/a-relay.ts'
import { limitNewcomers } from './newcomers.ts'

async function aServer(limits: { most?: number; patienceMs?: number }) {
  const server = createServer(identity)
  const newcomers = limitNewcomers(server, limits)
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => {
    newcomers.endAll()
    server.close()
  })
  return { server, newcomers }
}

/** A connection that never says a word. */
async function aSilentOne(server: Server) {
  const { port } = server.address() as AddressInfo
  const socket = connect(port, '127.0.0.1').on('error', () => {})
  // The server's event shows that the connection has been counted, so newcomers line up in the
  // order of the calls.
  await Promise.all([once(server, 'connection'), once(socket, 'connect')])
  return socket
}

it('ends the oldest newcomer when there are too many', async () => {
  const { server } = await aServer({ most: 2 })
  const [first, second] = [await aSilentOne(server), await aSilentOne(server)]
  const gone = once(first, 'close')
  // Makes three where two may be, so the first entry has to go.
  const third = await aSilentOne(server)
  await gone
  expect([second.destroyed, third.destroyed]).toEqual([false, false])
})

it('ends whoever takes too long, and nobody who has been let in', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const { server, newcomers } = await aServer({ patienceMs: 300 })
  const { port } = server.address() as AddressInfo
  const guest = connectTls({ port, host: '127.0.0.1', ca: identity.ca })
  const [socket] = await once(server, 'secureConnection')
  // This is the TLS socket, not the one that was counted on 'connection'. Only the far address and
  // port tie the two together.
  newcomers.letIn(socket)
  // Begins to ask, and never ends.
  const slow = connectTls({ port, host: '127.0.0.1', ca: identity.ca }).on('error', () => {})
  await once(slow, 'secureConnect')
  slow.write('GET / HTTP/1.1\r\n')
  const ended = Promise.all([once(await aSilentOne(server), 'close'), once(slow, 'close')])
  // The guest's timer fires too, but finds its entry gone and ends nothing.
  vi.advanceTimersByTime(300)
  await ended
  expect(guest.destroyed).toBe(false)
  guest.destroy()
})
