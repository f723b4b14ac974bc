/** Claude Desktop's settings: a JSON file, in which our server is one of several. */
import { isUtf8 } from 'node:buffer'
import { posix, win32 } from 'node:path'
import { isPlainObject } from '@orvane-tavra/agent-broker/field-checks'
import { atomicWritePrivate, readPrivateFile, refuseSymlink } from '../private-files/private-files.ts'
import { withJsonValue } from './json-text.ts'
import { keepPreviousSettings } from './keep-previous-settings.ts'

/** The program that Claude Desktop starts. */
export interface ClaudeDesktopServer {
  command: string
  args?: readonly string[]
}

export const SERVER_NAME = 'orvane-tavra'

const FILE = 'claude_desktop_config.json'
const BYTE_ORDER_MARK = '\uFEFF'

export function claudeDesktopConfigPath(platform: NodeJS.Platform, env: NodeJS.ProcessEnv, home: string): string {
  if (platform === 'darwin') return posix.join(home, 'Library', 'Application Support', 'Claude', FILE)
  if (platform === 'win32') return win32.join(env.APPDATA || win32.join(home, 'AppData', 'Roaming'), 'Claude', FILE)
  return posix.join(env.XDG_CONFIG_HOME || posix.join(home, '.config'), 'Claude', FILE)
}

/** Returns the settings with our server in them. Every other character stays as it is. */
export function mergeDesktopConfig(existing: string, server: ClaudeDesktopServer): string {
  if (existing.trim() === '') return `${JSON.stringify({ mcpServers: { [SERVER_NAME]: server } }, null, 2)}\n`
  if (existing.startsWith(BYTE_ORDER_MARK)) return BYTE_ORDER_MARK + mergeDesktopConfig(existing.slice(1), server)

  const config = parseSettings(existing)
  if (!isPlainObject(config)) throw new Error(`${FILE} is not a JSON object`)
  const servers = config.mcpServers ?? null
  if (servers === null) return withJsonValue(existing, [], 'mcpServers', { [SERVER_NAME]: server })
  if (!isPlainObject(servers)) throw new Error(`${FILE} has a non-object mcpServers`)
  // The same entry stays as it is laid out.
  if (JSON.stringify(servers[SERVER_NAME]) === JSON.stringify(server)) return existing
  return withJsonValue(existing, ['mcpServers'], SERVER_NAME, server)
}

/** Whether our server is in settings that have just been merged. */
function holdsServer(existing: string): boolean {
  const text = existing.replace(BYTE_ORDER_MARK, '').trim()
  return text !== '' && Object.hasOwn(Object(Object(parseSettings(text)).mcpServers), SERVER_NAME)
}

/** The parser's own error would quote the file, which may hold the keys of other servers. */
function parseSettings(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new Error(`${FILE} is not valid JSON`)
  }
}

/** Returns the path of the settings. What they held before is kept beside them. */
export async function writeDesktopConfig(server: ClaudeDesktopServer, path: string): Promise<string> {
  const previous = (await refuseSymlink(path)) ? await readPrivateFile(path) : null
  if (previous && !isUtf8(previous)) throw new Error(`${FILE} is not UTF-8 text`)
  const existing = previous?.toString() ?? ''
  const merged = mergeDesktopConfig(existing, server)
  // A copy of unchanged settings would take the place of the copy of the earlier ones.
  if (merged === existing) return path
  if (previous) await keepPreviousSettings(path, previous, { hasServer: holdsServer(existing) })
  await atomicWritePrivate(path, merged)
  return path
}
