/*
 * Runs the official client library against a real hosted server for four simulated weeks.
 * aConnectedApp() signs an app in once and keeps its tokens in a map, and the test then lets them
 * grow old, calls in parallel and drops an answer. The app has to recover from its stored tokens
 * alone, as no owner is asked again.
 */
import {
  Client,
  DpopSession,
  type OAuthClientProvider,
  StreamableHTTPClientTransport,
} from '@modelcontextprotocol/client'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { type HostedServer, PUBLIC_ORIGIN, REDIRECT, startHostedServer } from '../test/hosted-server.ts'

const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE

let server: HostedServer
beforeEach(async () => {
  // The client library signs its proofs with the time of this computer.
  vi.useFakeTimers({ toFake: ['Date'] })
  server = await startHostedServer()
})
afterEach(async () => {
  vi.useRealTimers()
  await server.stop()
})

function advance(ms: number) {
  server.clock.advance(ms)
  // The server's clock and the faked Date have to move by the same step, or the proofs would seem
  // to be from another time.
  vi.setSystemTime(Date.now() + ms)
}

/** Connects an app that is built on the official client library. */
async function aConnectedApp(key: DpopSession | undefined) {
  let losesNextTokens = false
  const kept = new Map<string, unknown>()
  const keep = (name: string) => (value: unknown) => void kept.set(name, value)
  const recall = (name: string) => () => kept.get(name) as never
  const authProvider: OAuthClientProvider = {
    redirectUrl: REDIRECT,
    clientMetadata: { client_name: 'Claude', redirect_uris: [REDIRECT] },
    discoveryState: recall('discovery'),
    saveDiscoveryState: keep('discovery'),
    clientInformation: recall('client'),
    saveClientInformation: keep('client'),
    tokens: recall('tokens'),
    saveTokens: keep('tokens'),
    codeVerifier: recall('verifier'),
    saveCodeVerifier: keep('verifier'),
    redirectToAuthorization: keep('opened'),
    dpop: () => key,
    sdkLogger: {},
  }

  async function fetchPublic(address: string | URL, init?: RequestInit) {
    const answer = await server.fetchPublic(address, init)
    // Only a successful answer is dropped: the server has then renewed the tokens, while the app
    // still holds the old ones.
    if (!losesNextTokens || !String(address).endsWith('/oauth/token') || !answer.ok) return answer
    losesNextTokens = false
    throw new TypeError('the connection was lost')
  }

  const newTransport = () =>
    new StreamableHTTPClientTransport(new URL(`${PUBLIC_ORIGIN}/mcp`), { authProvider, fetch: fetchPublic })
  const client = new Client({ name: 'Claude', version: '1' }, { versionNegotiation: { mode: 'auto' } })
  const transport = newTransport()
  // Fails for lack of a token, but by then the library has stored the address to open, which the
  // next line reads.
  await client.connect(transport).catch(() => {})
  const { body } = await server.decide(Object.fromEntries((kept.get('opened') as URL).searchParams))
  await transport.finishAuth(new URL(body.redirectTo).searchParams)
  await client.connect(newTransport())

  return {
    call: () => client.callTool({ name: 'tavra_profile', arguments: {} }),
    loseNextTokens: () => {
      losesNextTokens = true
    },
    close: () => client.close(),
  }
}

it.each([
  ['plain tokens', false],
  ['tokens bound to its key', true],
])('an app with %s stays connected for four weeks, whatever it calls at once or misses', async (_about, hasKey) => {
  const app = await aConnectedApp(hasKey ? await DpopSession.create() : undefined)
  for (let week = 0; week < 4; week++) {
    advance(7 * DAY - 16 * MINUTE)
    await Promise.all(Array.from({ length: 5 }, app.call))
    advance(16 * MINUTE)
    // The call rejects only if the app asks for new tokens at this point, which is why 16 minutes
    // pass first.
    app.loseNextTokens()
    await expect(app.call()).rejects.toThrow()
    await app.call()
  }
  await app.close()
})
