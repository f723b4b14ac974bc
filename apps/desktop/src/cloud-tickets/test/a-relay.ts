/** A small relay on a free port. It joins each agent to the newest line that waits, and passes on what they send. */
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { type Duplex, pipeline } from 'node:stream'
import { setTimeout as pause } from 'node:timers/promises'
import { relayStream } from '@orvane-tavra/tavra-agent/relay-stream'
import { onTestFinished } from 'vitest'
import { type ClientOptions, WebSocket, WebSocketServer } from 'ws'
import { aCertificateAuthority } from '../../../../server/test/certificates.ts'

export async function aRelay() {
  const authority = await aCertificateAuthority()
  const { cert, key, ca } = await authority.issue({ type: 'dns', value: 'localhost' })
  const server = createServer({ cert, key })
  const sockets = new WebSocketServer({ noServer: true, perMessageDeflate: false })
  /** The lines of the owner's computer, all that ever came. */
  const lines: WebSocket[] = []
  /** The routes of those that are open. */
  const routeIds = new Map<WebSocket, string>()
  /** Those that wait for an agent. */
  const free: { line: WebSocket; routeId: string }[] = []
  /** With what the relay answers the next lines instead of taking them. */
  const behaviour = { refusal: 0, isSilent: false }
  let arrivals = 0

  server.on('upgrade', (request, socket: Duplex, head) => {
    const [, , end, routeId = ''] = request.url!.split('/')
    if (end === 'pc') arrivals++
    if (end === 'pc' && behaviour.isSilent) return
    if (end === 'pc' && behaviour.refusal) return void socket.end(`HTTP/1.1 ${behaviour.refusal} No\r\n\r\n`)
    sockets.handleUpgrade(request, socket, head, (webSocket) => {
      webSocket.on('error', () => {})
      if (end === 'agent') return void join(webSocket, routeId)
      lines.push(webSocket)
      routeIds.set(webSocket, routeId)
      free.push({ line: webSocket, routeId })
      webSocket.on('close', () => {
        routeIds.delete(webSocket)
        take(({ line }) => line === webSocket)
      })
    })
  })

  function take(isWanted: (entry: (typeof free)[number]) => boolean): WebSocket | undefined {
    const index = free.findLastIndex(isWanted)
    return index < 0 ? undefined : free.splice(index, 1)[0]!.line
  }

  /** Between two lines of the owner's computer, an agent waits: half a second, and longer while another line is open. */
  async function join(agent: WebSocket, routeId: string) {
    const end = relayStream(agent)
    end.on('error', () => {})
    let line = take((entry) => entry.routeId === routeId)
    const isServed = () => routeIds.values().some((open) => open === routeId)
    for (let wait = 0; !line && (wait < 50 || (wait < 1000 && isServed())); wait++) {
      await pause(10)
      line = take((entry) => entry.routeId === routeId)
    }
    if (line) pipeline(end, relayStream(line), end, () => {})
    else agent.close(4404)
  }

  async function listen(port = 0) {
    await new Promise<void>((done) => void server.listen(port, '127.0.0.1', done))
    return (server.address() as AddressInfo).port
  }

  async function stop() {
    for (const socket of sockets.clients) socket.terminate()
    server.closeAllConnections()
    await new Promise((done) => void server.close(done))
  }

  const port = await listen()
  onTestFinished(stop)
  const host = `localhost:${port}`

  /** Trusts the authority of this relay. */
  class TrustingSocket extends WebSocket {
    constructor(url: string, options?: ClientOptions) {
      super(url, { ...options, ca, family: 4 })
    }
  }

  return {
    host,
    lines,
    free,
    behaviour,
    /** How often the owner's computer has come, also in vain. */
    arrivals: () => arrivals,
    WebSocketImpl: TrustingSocket as typeof WebSocket,
    openAgentSocket: (routeId: string) =>
      new TrustingSocket(`wss://${host}/v1/agent/${routeId}`, { perMessageDeflate: false }),
    stop,
    restart: () => listen(port),
  }
}
