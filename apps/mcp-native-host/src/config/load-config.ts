/** Reads `mcp.json` with the tokens of all its agents, for the programs that serve or check them. */
import { readFile } from 'node:fs/promises'
import { resolve } from 'node:path'
import { isPlainObject } from '@orvane-tavra/agent-broker/field-checks'
import { MCP_CLIENT_ID, MCP_CLIENT_NAME } from '@orvane-tavra/local-agents/agent-ids'
import { BearerFileRefusal, bearerToken, readNativeAuthorizationFile } from '@orvane-tavra/local-agents/bearer-files'
import { clientEntries, parseConfig } from './config-file.ts'
import {
  isEndpointPort,
  type NativeHostClient,
  type NativeHostConfig,
  SUPPORTED_MCP_CLIENT_IDS,
} from './native-host-config.ts'
import { assertLegacyNativeTransportPermitted } from './security-mode.ts'

/**
 * Accepts exactly 32 letters from a to p. Without the `m` flag, `$` matches only at the very end,
 * so an id followed by a line break is refused.
 */
export function isExtensionId(value: unknown): value is string {
  return typeof value === 'string' && /^[a-p]{32}$/.test(value)
}

/**
 * Either returns a complete configuration or throws; one bad agent makes the whole load fail. The
 * result, both lists, the record of agents and each agent are frozen, so programs can share them
 * without changing them for one another.
 */
export async function loadNativeHostConfig(path: string): Promise<NativeHostConfig> {
  const raw = await readJson(resolve(path))
  if (!isPlainObject(raw)) throw new Error('Orvane Tavra MCP config must be an object')
  // This must come before `loadClients`, so that no bearer file is opened in a mode that forbids
  // tokens.
  assertLegacyNativeTransportPermitted(raw)

  const extensionIds = Object.freeze(extensionIdsOf(raw))
  const { port } = raw
  if (!isEndpointPort(port)) throw new Error('Orvane Tavra MCP port is invalid')
  return Object.freeze({
    extensionIds,
    extensionOrigins: Object.freeze(extensionIds.map((id) => `chrome-extension://${id}/`)),
    port,
    clients: await loadClients(raw),
  })
}

/** A parser's own error would quote the file, and older files hold tokens. */
async function readJson(path: string): Promise<unknown> {
  try {
    return parseConfig(await readFile(path, 'utf8'))
  } catch {
    throw new Error(`Orvane Tavra MCP config is unavailable at ${path}`)
  }
}

function extensionIdsOf({ extensionIds, extensionId }: Record<string, unknown>): string[] {
  // Without either setting this gives `[undefined]`, which fails the id check below. An empty
  // array needs the separate length test, because `every` is true for an empty list.
  const ids: unknown[] = Array.isArray(extensionIds) ? extensionIds : [extensionId]
  if (!ids.length || !ids.every(isExtensionId)) {
    throw new Error('Orvane Tavra extensionIds are invalid')
  }
  return ids
}

async function loadClients(raw: Record<string, unknown>): Promise<NativeHostConfig['clients']> {
  const entries = clientEntries(raw)
  if (!entries) throw new Error('Orvane Tavra MCP clients are unavailable')
  const clients: [string, NativeHostClient][] = []
  // Agents are loaded one after another in the order of the entries, so the first bad one decides
  // the message and later bearer files are not read.
  for (const [id, entry] of entries) clients.push([id, await loadClient(id, entry)])
  // An empty `clients` object gets this far, since `clientEntries` returns an empty list for it
  // and not null.
  if (!clients.length) throw new Error('Orvane Tavra MCP must configure at least one client identity')
  return Object.freeze(Object.fromEntries(clients))
}

async function loadClient(clientId: string, entry: unknown): Promise<NativeHostClient> {
  // The id is checked first because every later message quotes it.
  if (!MCP_CLIENT_ID.test(clientId)) throw new Error(`Orvane Tavra MCP client identity is invalid: ${clientId}`)
  if (!isPlainObject(entry)) throw new Error(`Orvane Tavra MCP client config is invalid for ${clientId}`)
  const { name } = entry
  if (name !== undefined && !(typeof name === 'string' && MCP_CLIENT_NAME.test(name))) {
    throw new Error(`Orvane Tavra MCP client name is invalid for ${clientId}`)
  }
  // A relative path is resolved against the working directory of the process, not against the
  // folder of `mcp.json`. An empty string or a value that is no string counts as no file.
  const authorizationFile =
    typeof entry.authorizationFile === 'string' && entry.authorizationFile ? resolve(entry.authorizationFile) : null
  // A named file wins over an inline token. If it can't be read, the load fails and does not fall
  // back.
  const token = authorizationFile ? await tokenInFile(authorizationFile, clientId) : entry.token
  // This also catches the null that `tokenInFile` may return, so text without a usable bearer
  // token ends in the same message as a token of the wrong length.
  if (typeof token !== 'string' || token.length < 32 || token.length > 512) {
    throw new Error(`Orvane Tavra MCP token is invalid for ${clientId}`)
  }
  // An agent without a name gets no `name` key at all, not one that holds undefined.
  return Object.freeze({ clientId, token, authorizationFile, ...(name === undefined ? {} : { name }) })
}

async function tokenInFile(path: string, clientId: string): Promise<string | null> {
  try {
    return bearerToken(await readNativeAuthorizationFile(path))
  } catch (error) {
    // A `BearerFileRefusal` brings its own wording, such as "permissions must deny group/other
    // access". Other failures, a missing file among them, become "is unavailable".
    const problem = error instanceof BearerFileRefusal ? error.problem : 'is unavailable'
    throw new Error(`Orvane Tavra MCP authorization file ${problem} for ${clientId}`)
  }
}

/** The agents in the order in which they are always listed: those set up without being asked for come first. */
export function configuredClientIds({ clients }: Pick<NativeHostConfig, 'clients'>): string[] {
  if (!isPlainObject(clients)) throw new Error('Orvane Tavra MCP clients are unavailable')
  const supported: readonly string[] = SUPPORTED_MCP_CLIENT_IDS
  // `hasOwn` keeps out supported agents that are not configured. With x, Claude and Codex in the
  // file, the result is Codex, Claude, x.
  return [
    ...supported.filter((id) => Object.hasOwn(clients, id)),
    ...Object.keys(clients).filter((id) => !supported.includes(id)),
  ]
}

/** The agents with the names that people see. */
export function configuredAgents(config: Pick<NativeHostConfig, 'clients'>): { id: string; name: string }[] {
  // An id of 63 characters without a name is shown as its first 57 and three dots, 60 in all. The
  // `id` itself is never shortened, so it still works for lookups.
  return configuredClientIds(config).map((id) => ({
    id,
    name: config.clients[id]?.name ?? (id.length <= 60 ? id : `${id.slice(0, 57)}...`),
  }))
}

export function clientConfig({ clients }: Pick<NativeHostConfig, 'clients'>, clientId: string): NativeHostClient {
  if (!MCP_CLIENT_ID.test(clientId)) throw new Error(`Orvane Tavra MCP client identity is invalid: ${clientId}`)
  // A plain lookup would find inherited members such as `constructor` and pass them off as an
  // agent.
  const client = Object.hasOwn(clients, clientId) ? clients[clientId] : undefined
  if (!client) throw new Error(`Orvane Tavra MCP client is not configured: ${clientId}`)
  return client
}
