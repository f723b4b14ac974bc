import { once } from 'node:events'
import type { Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { closeServer } from '../src/http/shutdown.ts'
import { createOrvaneTavraServer, type ServerOptions } from '../src/server.ts'
import { CiphertextStore } from '../src/store/ciphertext-store.ts'

const TOKEN = 'token-of-the-tests'

export type TestServer = Awaited<ReturnType<typeof startTestServer>>

interface TestRequest {
  /** The user who asks; null for a request without any proof. */
  as?: string | null
  /** Sent as JSON, or as it is when it is text. */
  body?: unknown
  headers?: Record<string, string>
}

/** The real server on a free port over a store in memory. Stop it when the tests are done. */
export async function startTestServer({
  store = new CiphertextStore(),
  ...options
}: Partial<ServerOptions> & { store?: CiphertextStore } = {}) {
  const server = createOrvaneTavraServer(store, { auth: { mode: 'dev-token', token: TOKEN }, ...options })
  async function close() {
    await closeServer(server)
    store.close()
  }
  return { ...(await listenForTests(server, close)), store }
}

/** Lets the tests in, and returns how they talk to the server. `close` ends it. */
export async function listenForTests(server: Server, close: () => Promise<void>) {
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  const url = `http://127.0.0.1:${port}`

  /** Sends one request and returns its status, its headers and its body, read as JSON where there is one. */
  async function send(method: string, path: string, { as = 'ada', body, headers }: TestRequest = {}) {
    const response = await fetch(url + path, {
      method,
      headers: { ...(as === null ? {} : proofOf(as)), ...headers },
      body: typeof body === 'string' || body === undefined ? body : JSON.stringify(body),
    })
    const text = await response.text()
    return { status: response.status, headers: response.headers, body: text && JSON.parse(text) }
  }

  async function stop() {
    server.closeAllConnections()
    await close()
  }

  return { url, port, send, stop }
}

/** The headers by which a user is known to the test server. */
export function proofOf(userId: string) {
  return { authorization: `Bearer ${TOKEN}`, 'x-orvane-tavra-user': userId }
}
