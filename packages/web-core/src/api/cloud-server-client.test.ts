/*
 * Checks that calls made through a session callback reach the right addresses, and that a refusal
 * gets past a callback that hides failures. The transport is a function in memory that logs to
 * `sent` and replies with `answer`. Neither is reset between tests, so the refusal set in the last
 * test has to come after the table.
 */
import { expect, it } from 'vitest'
import { OrvaneTavraApi } from './client.ts'
import { type CloudServerClient, createCloudServerClient, type WithApi } from './cloud-server-client.ts'

const sent: string[] = []
let answer = { status: 200, body: '{"version":1,"epoch":4}' }

const api = new OrvaneTavraApi({
  baseUrl: 'https://vault.example',
  async fetchImpl(url, { method, signal }) {
    // Throws before the push, so an aborted request is not logged.
    signal?.throwIfAborted()
    sent.push(`${method} ${url.slice('https://vault.example/api/agent/v1'.length)}`)
    return new Response(answer.body, { status: answer.status })
  },
})

/** Hides every failure, as the session in the desktop's main process does. */
const withApi: WithApi = (use) =>
  use(api).catch(() => {
    // Carries neither status nor code of the failure it replaces.
    throw new Error('Vault operation unavailable.')
  })
const client = createCloudServerClient(withApi)

it.each<[string, (client: CloudServerClient) => Promise<unknown>]>([
  ['GET /stop-epoch', ({ stopEpoch }) => stopEpoch()],
  ['GET /stop-epoch?wait=25&since=3', ({ stopEpochWait }) => stopEpochWait({ since: 3 })],
  ['POST /relay-routes', ({ createRelayRoute }) => createRelayRoute({ expiresAt: 0, installId: 'desk' })],
  ['DELETE /relay-routes?installId=desk', ({ deleteRelayRoutesForInstall }) => deleteRelayRoutesForInstall('desk')],
  ['DELETE /relay-routes/0f', ({ deleteRelayRoute }) => deleteRelayRoute('0f')],
])('asks the server: %s', async (line, call) => {
  expect(await call(client)).toEqual({ version: 1, epoch: 4 })
  expect(sent.at(-1)).toBe(line)
})

it('tells why the server refused, even where the session hides failures', async () => {
  answer = { status: 429, body: '{"error":"too_many_routes"}' }
  await expect(client.createRelayRoute({ expiresAt: 0 })).rejects.toMatchObject({
    status: 429,
    code: 'too_many_routes',
  })
  // An abort is no `ApiRequestError`, so it is rethrown inside the callback and hidden there,
  // while the refusal above was handed out as a value.
  const given = AbortSignal.abort()
  await expect(client.stopEpoch({ signal: given })).rejects.toThrow('Vault operation unavailable.')
})
