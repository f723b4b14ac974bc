import { X509Certificate } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:http'
import { setTimeout as wait } from 'node:timers/promises'
import { createSecureContext, TLSSocket } from 'node:tls'
import { afterAll, expect, it, onTestFinished, vi } from 'vitest'
import { WebSocket } from 'ws'
import { createAgentProxy } from '../../../packages/tavra-agent/src/proxy/agent-proxy.ts'
import { spkiSha256 } from '../../../packages/tavra-agent/src/proxy/connect-pinned.ts'
import { relayStream } from '../../../packages/tavra-agent/src/relay/relay-stream.ts'
import { aRelay, identity, type PcRoute } from '../test/a-relay.ts'

const relay = await aRelay()
afterAll(relay.close)

/** Serves a route as the desktop app does: with six lines at most, of which one is free. */
async function aPc(route: PcRoute) {
  const secureContext = createSecureContext({ cert: identity.cert, key: identity.key, minVersion: 'TLSv1.3' })
  const lines = new Set<WebSocket>()
  let free: WebSocket | undefined
  let isLocked = false
  const http = createServer((request, response) => {
    request.pipe(response)
  })

  async function openLine() {
    if (isLocked || free || lines.size === 6) return
    const line = relay.connect(`/v1/pc/${route.routeId}`, { authorization: `Bearer ${route.token}` })
    lines.add(line)
    free = line
    function taken() {
      if (free === line) free = undefined
      openLine().catch(() => {})
    }
    line.once('message', taken)
    line.once('close', () => {
      lines.delete(line)
      taken()
    })
    const session = new TLSSocket(relayStream(line), { isServer: true, secureContext })
    http.emit(
      'connection',
      session.on('error', () => {}),
    )
    await once(line, 'open')
  }
  await openLine()

  return {
    async lock() {
      isLocked = true
      for (const line of lines) line.close(1000)
      await Promise.all(Array.from(lines, (line) => once(line, 'close')))
    },
  }
}

it('answers fifty calls at once through the six lines of a PC, and says that a locked one is locked', async () => {
  const route = relay.aRoute()
  const pc = await aPc(route)
  const agent = createAgentProxy({
    ticket: {
      version: 1,
      relayAuthority: `127.0.0.1:${relay.port}`,
      routeId: route.routeId,
      pin: spkiSha256(new X509Certificate(identity.cert)),
      bearer: 'b'.repeat(43),
    },
    WebSocketImpl: class extends WebSocket {
      constructor(address: string | URL, options?: object) {
        super(address, { ...options, ca: identity.ca })
      }
    } as typeof WebSocket,
  })
  const url = `http://127.0.0.1:${await agent.listen()}/`
  const call = (body: string) => fetch(url, { method: 'POST', body })

  const bodies = Array.from({ length: 50 }, (_, n) => `${n} `.repeat(50_000))
  const answers = await Promise.all(bodies.map(async (body) => (await call(body)).text()))
  expect(answers.every((answer, n) => answer === bodies[n])).toBe(true)

  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const refused = pc.lock().then(() => call('hello'))
  // The relay waits some seconds for the PC to come back.
  await wait(200)
  await vi.advanceTimersByTimeAsync(8000)
  expect((await refused).status).toBe(503)
  const refusals = await Promise.all(bodies.map(async (body) => (await call(body)).status))
  expect(refusals).toEqual(bodies.map(() => 503))
  await agent.close()
})
