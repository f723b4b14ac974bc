/**
 * One file for each agent, with the whole value of its Authorization header. Only the owner may read it.
 *
 * What a header helper holds could end up with the AI app that started it, so a helper opens the file of its own agent
 * and no other. Failures never say what a file holds.
 */
import { constants } from 'node:fs'
import { lstat, open } from 'node:fs/promises'
import { MCP_CLIENT_ID } from './agent-identities.ts'
import { configPathInUse, isJsonObject, parseConfig } from './config-file.ts'
import { isEndpointPort } from './native-host-config.ts'
import { assertLegacyNativeTransportPermitted } from './security-mode.ts'

/** Windows has no flag that refuses links. */
const READ_NO_LINK = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0)

const MAX_BEARER_FILE_BYTES = 4096n
const MAX_CONFIG_BYTES = 65_536

/**
 * Returns the token in the text of a bearer file, or null when there is none that every reader takes. Only characters
 * that a header can carry count: an HTTP client would quote the others in its error.
 */
export function bearerToken(text: string): string | null {
  return /^Bearer[ \t]+([!-~]{32,512})$/.exec(text)?.[1] ?? null
}

const CHANGED = 'changed during authentication read'

/** `problem` completes the sentence in which the loader names the agent. */
export class BearerFileRefusal extends Error {
  readonly problem: string

  constructor(message: string, problem: string) {
    super(message)
    this.problem = problem
  }
}

/** Returns the text of a bearer file. What is checked and what is read is one opened file, and never a link. */
export async function readNativeAuthorizationFile(path: string): Promise<string> {
  const named = await lstat(path, { bigint: true })
  if (!named.isFile()) {
    throw new BearerFileRefusal('authorization path is not a regular file', 'must be a regular file (symlinks refused)')
  }
  assertSize(named.size)

  const file = await open(path, READ_NO_LINK)
  try {
    const opened = await file.stat({ bigint: true })
    if (!opened.isFile() || opened.dev !== named.dev || opened.ino !== named.ino) {
      throw new BearerFileRefusal('authorization path changed during open', CHANGED)
    }
    if (process.platform !== 'win32' && (opened.mode & 0o077n) !== 0n) {
      throw new BearerFileRefusal(
        'authorization file permissions are too broad',
        'permissions must deny group/other access',
      )
    }
    assertSize(opened.size)

    const text = await file.readFile('utf8')
    const { size, mtimeNs, ino, dev } = await file.stat({ bigint: true })
    if (size !== opened.size || mtimeNs !== opened.mtimeNs || ino !== opened.ino || dev !== opened.dev) {
      throw new BearerFileRefusal('authorization file changed during read', CHANGED)
    }
    return text.trim()
  } finally {
    await file.close()
  }
}

function assertSize(bytes: bigint) {
  if (bytes < 1n || bytes > MAX_BEARER_FILE_BYTES) {
    throw new BearerFileRefusal('authorization file size is invalid', 'is outside size limits')
  }
}

/** Returns the header of one agent, and opens no other agent's file. */
export async function loadNativeClientAuthorization(
  clientId: string,
  configPath = configPathInUse(),
): Promise<{ Authorization: string }> {
  if (!MCP_CLIENT_ID.test(clientId)) throw new Error('Orvane Tavra MCP client identity is invalid')
  const config = await readSmallConfig(configPath)
  assertLegacyNativeTransportPermitted(config)

  const entry = clientEntry(config, clientId)
  if (!isJsonObject(entry)) throw new Error(`Orvane Tavra MCP client is not configured: ${clientId}`)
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
export async function loadEndpointPort(configPath = configPathInUse()): Promise<number> {
  const { port } = await readSmallConfig(configPath)
  if (!isEndpointPort(port)) throw new Error('Orvane Tavra MCP port is invalid')
  return port
}

async function readSmallConfig(path: string): Promise<Record<string, unknown>> {
  const config = await readSmallJson(path).catch(() => {
    throw new Error('Orvane Tavra MCP config is unavailable')
  })
  if (!isJsonObject(config)) throw new Error('Orvane Tavra MCP config is invalid')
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
  if (isJsonObject(clients)) return Object.hasOwn(clients, clientId) ? clients[clientId] : undefined
  // An older configuration, for a single agent, names no file.
  return config.clientId === clientId ? {} : undefined
}
