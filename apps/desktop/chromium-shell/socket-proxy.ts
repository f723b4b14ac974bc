/** Stands between the pages of a private profile and their WebSockets, and asks before one is opened. */
import { once } from 'node:events'
import { createServer } from 'node:http'
import { type AddressInfo, connect, type Socket } from 'node:net'

/** With this byte TLS begins. */
const HANDSHAKE = 0x16

export async function openSocketProxy(isAllowed: (url: string) => Promise<boolean>) {
  const sockets = new Set<Socket>()
  const server = createServer((_request, response) => response.writeHead(403).end())

  function keep(socket: Socket) {
    sockets.add(socket)
    socket.on('close', () => sockets.delete(socket))
    socket.on('error', () => socket.destroy())
  }

  server.on('connect', async ({ url: authority = '' }, stream) => {
    const page = stream as Socket
    keep(page)
    page.write('HTTP/1.1 200 OK\r\n\r\n')
    const [first] = (await once(page, 'data').catch(() => [])) as [Buffer?]
    page.pause()
    const address = first && addressOf(authority, first)
    if (!address || !(await isAllowed(address))) return page.destroy()
    const { hostname, port } = new URL(`http://${authority}`)
    const site = connect(Number(port || 80), hostname.replace(/^\[|\]$/g, ''))
    keep(site)
    site.write(first)
    page.pipe(site).pipe(page)
    page.on('close', () => site.destroy())
    site.on('close', () => page.destroy())
  })
  server.listen(0, '127.0.0.1').unref()
  await once(server, 'listening')

  return {
    port: (server.address() as AddressInfo).port,
    close() {
      for (const socket of sockets) socket.destroy()
      server.close()
    },
  }
}

/** Of an encrypted one only the site can be seen. Any program on this computer can ask, also for what is no address. */
function addressOf(authority: string, first: Buffer): string | undefined {
  if (first[0] === HANDSHAKE) return URL.parse(`wss://${authority}`)?.href
  const [, path = '/'] = first.toString('latin1').split(' ', 2)
  // A path can begin with two slashes, and would then pass for another site.
  return URL.parse(`ws://${authority}${path}`)?.href
}
