/** Tries the tools the way one AI app does: over the local address, with that app's own token. */
import {
  type CallToolResult,
  Client,
  StreamableHTTPClientTransport,
  type Transport,
} from '@modelcontextprotocol/client'
import { clientConfig } from '../config/load-config.ts'
import { endpointUrl, type NativeHostConfig } from '../config/native-host-config.ts'
import { assertHostKnowsToken, HostNotProvedError, NOT_RUNNING_HINT } from '../host-proof/host-proof.ts'
import { type Check, oneLine } from './check.ts'

export interface ClientResult {
  clientId: string
  ok: boolean
  checks: Check[]
}

/**
 * The four methods that the checks use, so a test can pass a client of its own.
 */
export type ClientFactory = (clientId: string) => Pick<Client, 'connect' | 'listTools' | 'callTool' | 'close'>
export type TransportFactory = (url: URL, token: string) => Transport

/**
 * Must stay in sorted order, since checkTools sorts the names it gets and compares the joined
 * texts.
 */
const EXPECTED_TOOLS = [
  'tavra_list_access',
  'tavra_profile',
  'tavra_recent_activity',
  'tavra_request_access',
  'tavra_revoke_access',
  'tavra_use_credential',
].join(', ')

/**
 * Runs the checks in order and turns a failure into a result instead of throwing, from the lookup
 * of the token onwards. Checks that were finished before a failure stay in the list. If the host
 * ends after connecting, local_mcp therefore appears twice, first as ok and then as a problem.
 */
export async function checkClient(
  config: NativeHostConfig,
  clientId: string,
  clientFactory: ClientFactory = createClient,
  transportFactory: TransportFactory = createTransport,
): Promise<ClientResult> {
  const url = endpointUrl(config.port)
  const checks: Check[] = []
  const client = clientFactory(clientId)
  try {
    const { token } = clientConfig(config, clientId)
    // Must come before connecting, because the transport sends the token in a header. When this
    // throws, no transport is made.
    await assertHostKnowsToken(url, { clientId, token })
    await client.connect(transportFactory(new URL(url), token))
    checks.push({ name: 'local_mcp', ok: true, detail: url })
    checks.push(await checkTools(client))
    const session = await checkSession(client)
    checks.push(session.check)
    // A locked or silent extension would fail here for the same reason, so the grants are skipped.
    if (session.answered) checks.push(await checkGrants(client, clientId))
  } catch (error) {
    const message = oneLine(error instanceof Error ? error.message : String(error))
    // The browser may have ended the host since the first check.
    const problem = /ECONNREFUSED|fetch failed/i.test(message) ? NOT_RUNNING_HINT : message
    // A failed proof is reported in its own words. Other failures get the address in front.
    const detail = error instanceof HostNotProvedError ? message : `${url}: ${problem}`
    checks.push({ name: 'local_mcp', ok: false, detail })
  } finally {
    // Also runs when connecting has failed. An error while closing must not replace the result.
    await client.close().catch(() => {})
  }
  return { clientId, ok: checks.every(({ ok }) => ok), checks }
}

function createClient(clientId: string): Client {
  return new Client(
    { name: `orvane-tavra-doctor-${clientId}`, version: '0.1.0' },
    { versionNegotiation: { mode: 'auto' } },
  )
}

function createTransport(url: URL, token: string): Transport {
  return new StreamableHTTPClientTransport(url, { requestInit: { headers: { Authorization: `Bearer ${token}` } } })
}

async function checkTools(client: Pick<Client, 'listTools'>): Promise<Check> {
  const { tools } = await client.listTools()
  const names = tools
    .map(({ name }) => name)
    .sort()
    .join(', ')
  // A missing, additional or repeated tool makes the texts differ. The detail then lists what was
  // served.
  const ok = names === EXPECTED_TOOLS
  return { name: 'tool_surface', ok, detail: ok ? `${tools.length} expected tools` : `got: ${names}` }
}

/** Says whether the extension answers with an open vault. Without an answer, the agent's grants can't be read either. */
async function checkSession(client: Pick<Client, 'callTool'>): Promise<{ check: Check; answered: boolean }> {
  const check = (ok: boolean, detail: string): Check => ({ name: 'extension_session', ok, detail })
  const result = await client.callTool({ name: 'tavra_profile', arguments: {} })
  if (result.isError) {
    const text = errorText(result)
    // Looks for the word in the error's text. An error without any text falls back to a general
    // sentence below.
    const detail = /locked/i.test(text) ? 'connected, but Orvane Tavra is locked' : text
    return { check: check(false, detail || 'profile tool returned an error'), answered: false }
  }
  const { id } = (result.structuredContent ?? {}) as { id?: unknown }
  const isIdentity = typeof id === 'string' && id !== ''
  // A reply without an identity is a problem but still counts as an answer, so the grants are
  // asked for.
  return { check: check(isIdentity, isIdentity ? `connected as ${id}` : 'profile identity missing'), answered: true }
}

async function checkGrants(client: Pick<Client, 'callTool'>, clientId: string): Promise<Check> {
  const result = await client.callTool({ name: 'tavra_list_access', arguments: {} })
  if (result.isError) {
    return { name: 'grant_surface', ok: false, detail: errorText(result) || 'access tool returned an error' }
  }
  const { grants } = (result.structuredContent ?? {}) as { grants?: unknown }
  // Having no grants is not a problem. An answer without a list counts as 0.
  const count = Array.isArray(grants) ? grants.length : 0
  return { name: 'grant_surface', ok: true, detail: `${count} visible grant${count === 1 ? '' : 's'} for ${clientId}` }
}

function errorText({ content }: CallToolResult): string {
  // Joins the text items and skips other kinds. Without any the result is empty, which lets
  // callers use their own wording.
  return oneLine(content.flatMap((item) => (item.type === 'text' ? [item.text] : [])).join(' '))
}
