/*
 * Sends HTTP calls from an agent's proxy through a relay to a PC and back, in one process. A call
 * goes from `fetch` into the proxy and over a WebSocket to the relay, which joins it to a free
 * line of the PC, where the agent server echoes the body. The PC must have a line before agents
 * call, as the relay refuses routes that it doesn't know.
 */
import { X509Certificate } from 'node:crypto'
import { pipeline } from 'node:stream/promises'
import { createSecureContext } from 'node:tls'
import { afterAll, expect, it, onTestFinished, vi } from 'vitest'
import { WebSocket } from 'ws'
import { createAgentProxy } from '../../../packages/tavra-agent/src/proxy/agent-proxy.ts'
import { spkiSha256 } from '../../../packages/tavra-agent/src/proxy/connect-pinned.ts'
import { createAgentServer } from '../../desktop/src/cloud-tickets/agent-server.ts'
import { createTicketLines } from '../../desktop/src/cloud-tickets/relay/ticket-lines.ts'
import type { TicketAdmission } from '../../desktop/src/cloud-tickets/ticket-admission.ts'
import { aRelay, identity, type PcRoute } from '../test/a-relay.ts'

const relay = await aRelay()
afterAll(relay.close)

/** The PC of somebody with a ticket, for which it sends back whatever it gets. */
async function aPc({ routeId, token }: PcRoute) {
  const agents = createAgentServer({ onCall() {} })
  // Only `handle` is there, hence the cast. The pipeline ends the response with the request, and
  // the status stays at the default 200.
  const admission = { handle: (request, response) => pipeline(request, response) } as TicketAdmission<never>
  const lines = createTicketLines({
    openSocket: () => relay.connect(`/v1/pc/${routeId}`, { authorization: `Bearer ${token}` }),
    secureContext: createSecureContext({ cert: identity.cert, key: identity.key, minVersion: 'TLSv1.3' }),
    onSession: (session) => agents.serve(session, admission),
    onRefused() {},
  })
  await lines.start()
  onTestFinished(agents.close)
  return lines
}

/** Lets time pass at a tenth of its speed. On a busy machine, fifty calls take longer than an agent waits for a line. */
function slowTime() {
  // `setInterval` stays real, because it drives the faked clock: 2 ms for 20 real ones, so the
  // relay's wait of 10 s lasts about 100 s.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const clock = setInterval(() => vi.advanceTimersByTime(2), 20)
  onTestFinished(() => {
    clearInterval(clock)
    vi.useRealTimers()
  })
}

it('answers fifty calls at once through the six lines of a PC, and says that a locked one is locked', async () => {
  // Comes before the PC and the agent are made, so that timers they set are on the slow clock too.
  slowTime()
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
        // The proxy opens its sockets itself, so the test's authority is added here, after the
        // spread, where it wins over a `ca` in the options.
        super(address, { ...options, ca: identity.ca })
      }
    } as typeof WebSocket,
  })
  const url = `http://127.0.0.1:${await agent.listen()}/`
  const call = (body: string) => fetch(url, { method: 'POST', body })

  // Bodies differ, so an answer that reached the wrong call shows. They have 100,000 bytes up to
  // number 9, and 150,000 from 10 on.
  const bodies = Array.from({ length: 50 }, (_, n) => `${n} `.repeat(50_000))
  const answers = bodies.map(async (body) => {
    const answer = await call(body)
    return { status: answer.status, isWhole: (await answer.text()) === body }
  })
  expect(await Promise.all(answers)).toEqual(bodies.map(() => ({ status: 200, isWhole: true })))

  pc.stop()
  let refusedWith = 0
  // Not awaited, because the answer may need the clock to move. The poll below moves it 8 s at a
  // time, which is how long the relay keeps a route without lines.
  void call('hello').then(({ status }) => {
    refusedWith = status
  })
  // The relay waits some seconds for the PC to come back.
  await expect.poll(() => vi.advanceTimersByTimeAsync(8000).then(() => refusedWith)).toBe(503)
  const refusals = await Promise.all(bodies.map(async (body) => (await call(body)).status))
  expect(refusals).toEqual(bodies.map(() => 503))
  await agent.close()
})
