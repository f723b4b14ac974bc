/**
 * Reads what a header helper needs of `mcp.json`.
 *
 * What a helper holds could end up with the AI app that started it, so it opens the bearer file of its own agent and no
 * other.
 */
import { lstat, open } from 'node:fs/promises'
import { isPlainObject } from '@orvane-tavra/agent-broker/field-checks'
import { MCP_CLIENT_ID } from '@orvane-tavra/local-agents/agent-ids'
import { bearerToken, readNativeAuthorizationFile } from '@orvane-tavra/local-agents/bearer-files'
import { READ_NO_LINK } from '@orvane-tavra/local-agents/private-files'
import { parseConfig } from './config-file.ts'
import { isEndpointPort } from './native-host-config.ts'
import { assertLegacyNativeTransportPermitted } from './security-mode.ts'

const MAX_CONFIG_BYTES = 65_536

/** Returns the header of one agent, and opens no other agent's file. */
export async function loadNativeClientAuthorization(
  clientId: string,
  configPath: string,
): Promise<{ Authorization: string }> {
  if (!MCP_CLIENT_ID.test(clientId)) throw new Error('Orvane Tavra MCP client identity is invalid')
  const config = await readSmallConfig(configPath)
  assertLegacyNativeTransportPermitted(config)

  const entry = clientEntry(config, clientId)
  if (!isPlainObject(entry)) throw new Error(`Orvane Tavra MCP client is not configured: ${clientId}`)
  const { authorizationFile } = entry
  const text =
    typeof authorizationFile === 'string' && authorizationFile !== ''
      ? await readNativeAuthorizationFile(authorizationFile).catch(() => null)
      : null
  if (text === null) throw new Error('Orvane Tavra MCP authorization file is unavailable')
  if (!bearerToken(text)) throw new Error('Orvane Tavra MCP authorization file is invalid')
  return { Authorization: text }
}

/** Returns the configured port of the native host, and opens no agent's file. */
export async function loadEndpointPort(configPath: string): Promise<number> {
  const { port } = await readSmallConfig(configPath)
  if (!isEndpointPort(port)) throw new Error('Orvane Tavra MCP port is invalid')
  return port
}

async function readSmallConfig(path: string): Promise<Record<string, unknown>> {
  const config = await readSmallJson(path).catch(() => {
    throw new Error('Orvane Tavra MCP config is unavailable')
  })
  if (!isPlainObject(config)) throw new Error('Orvane Tavra MCP config is invalid')
  return config
}

async function readSmallJson(path: string): Promise<unknown> {
  if (!(await lstat(path)).isFile()) throw new Error('not a regular file')
  const file = await open(path, READ_NO_LINK)
  try {
    const { size } = await file.stat()
    if (size < 2 || size > MAX_CONFIG_BYTES) throw new Error('wrong size')
    return parseConfig(await file.readFile('utf8'))
  } finally {
    await file.close()
  }
}

function clientEntry(config: Record<string, unknown>, clientId: string): unknown {
  const { clients } = config
  if (isPlainObject(clients)) return Object.hasOwn(clients, clientId) ? clients[clientId] : undefined
  // An older configuration, for a single agent, names no file.
  return config.clientId === clientId ? {} : undefined
}
