/** A relay whose vault server knows every token, and beside it the least that could stand in its place. */
import { once } from 'node:events'
import type { AddressInfo, Server } from 'node:net'
import { createServer, type TLSSocket } from 'node:tls'
import { createRelay } from '../apps/relay/src/relay.ts'

const [cert = '', key = ''] = process.argv.slice(2)

// Each PC of the figures registers with its route's id and some letters that fill up the token.
const registrations = {
  find: async (token: string) => ({ routeId: token.slice(0, 32), expiresAtMs: Number.POSITIVE_INFINITY }),
  close() {},
}
const relay = createRelay({ tls: { cert, key }, registrations })

let waiting: TLSSocket | undefined
/** Joins each second connection to the one before it. */
const forwarder = createServer({ cert, key }, (socket) => {
  socket.on('error', () => {})
  if (waiting) waiting.pipe(socket).pipe(waiting)
  waiting = waiting ? undefined : socket
})

async function portOf(server: Server): Promise<number> {
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return (server.address() as AddressInfo).port
}

process.on('message', () => {
  globalThis.gc?.()
  process.send!(process.memoryUsage.rss())
})
process.send!({ relay: await portOf(relay.server), forwarder: await portOf(forwarder) })
