/**
 * Ends the older way in which local agents reach the vault, with a key for each agent in a file of the owner's.
 *
 * The installer of Agent Shield runs this, with rights that the owner's own programs don't have. So it stays within
 * `.orvane-tavra`, follows no link there, and no path that the configuration names: any of those programs could have put it
 * there. Each step leaves less than there was, and a second run finishes what a first has begun. There is no way back.
 */
import { lstat, readdir, realpath, rm } from 'node:fs/promises'
import { connect } from 'node:net'
import { join } from 'node:path'
import { isPlainObject } from '@orvane-tavra/agent-broker/field-checks'
import { atomicWritePrivate, readPrivateFile, refuseSymlink } from '@orvane-tavra/local-agents/private-files'
import { defaultConfigPath, parseConfig } from '../../config/config-file.ts'
import { DEFAULT_PORT, isEndpointPort } from '../../config/native-host-config.ts'
import { HOST_NAME } from '../../install/browsers.ts'

interface ShutdownOptions {
  home: string
  isListenerLive?: (port: number) => Promise<boolean>
}

export interface ShutdownReport {
  ok: true
  configPath: string
  port: number
  replacedMalformedConfig: boolean
  /** How many keys stood in the configuration itself. */
  scrubbedInlineTokens: number
  removed: Record<keyof typeof REMOVALS, number>
}

const LEGACY = '.orvane-tavra'
const SCRIPTS = join(LEGACY, 'native-host')

/** What goes, in this order. A writer that was killed has left its temporary file, with the same keys in it. */
const REMOVALS = {
  authorizationFiles: { folder: LEGACY, isGoing: (name) => /^\.?mcp-authorization-/.test(name) },
  helpers: { folder: SCRIPTS, isGoing: (name) => /^orvane-tavra-[a-z0-9-]+(?:\.bat|\.cmd)?$/.test(name) },
  manifests: { folder: SCRIPTS, isGoing: (name) => name === `${HOST_NAME}.json` },
  backups: { folder: LEGACY, isGoing: (name) => /^(?:mcp\.json\.bak|\.mcp\.json\..+\.tmp)$/.test(name) },
} satisfies Record<string, { folder: string; isGoing: (name: string) => boolean }>

export async function shutdownLegacyCompatibility({
  home,
  isListenerLive = probeLegacyListener,
}: ShutdownOptions): Promise<ShutdownReport> {
  if (!home) throw new Error('A home directory is required')
  const configPath = defaultConfigPath(home)
  await refuseLinks(home)
  const text = (await refuseSymlink(configPath)) ? await readPrivateFile(configPath, 'utf8') : null
  const previous = text === null ? {} : parsed(text)
  const config = previous ?? {}

  const port = isEndpointPort(config.port) ? config.port : DEFAULT_PORT
  // The program behind it still knows the keys.
  if (await isListenerLive(port)) {
    throw new Error(
      `A legacy Orvane Tavra listener is live on port ${port}; stop it, then run the installer again. Nothing was changed.`,
    )
  }

  const scrubbedInlineTokens = deleteInlineTokens(config)
  const isolated = { ...config, nativeSecurityMode: 'isolated' }
  await refuseLinks(home)
  await atomicWritePrivate(configPath, `${JSON.stringify(isolated, null, 2)}\n`)
  if (parsed(await readPrivateFile(configPath, 'utf8'))?.nativeSecurityMode !== 'isolated') {
    throw new Error('Compatibility shutdown could not be verified')
  }

  const removed = { authorizationFiles: 0, helpers: 0, manifests: 0, backups: 0 }
  for (const [kind, { folder, isGoing }] of Object.entries(REMOVALS)) {
    await refuseLinks(home)
    removed[kind as keyof typeof REMOVALS] = await removeFiles(join(home, folder), isGoing)
  }
  return { ok: true, configPath, port, replacedMalformedConfig: previous === null, scrubbedInlineTokens, removed }
}

/** Called before each step, since a link can be put there at any time. */
async function refuseLinks(home: string) {
  for (const folder of [LEGACY, SCRIPTS]) {
    const path = join(home, folder)
    if (!(await refuseSymlink(path))) continue
    // Windows has junctions that Node takes for folders, and `realpath` follows them. Letters can differ in their case.
    const place = join(await realpath(home), folder)
    if ((await realpath(path)).toLowerCase() !== place.toLowerCase()) {
      throw new Error(`Refusing to write through symlink: ${path}`)
    }
  }
}

/** Returns null for what is no JSON object. */
function parsed(text: string): Record<string, unknown> | null {
  try {
    const config = parseConfig(text)
    return isPlainObject(config) ? config : null
  } catch {
    return null
  }
}

function deleteInlineTokens(config: Record<string, unknown>): number {
  const clients = isPlainObject(config.clients) ? Object.values(config.clients).filter(isPlainObject) : []
  const holders = [config, ...clients].filter((holder) => Object.hasOwn(holder, 'token'))
  for (const holder of holders) delete holder.token
  return holders.length
}

/** Removes links as they are, and leaves folders alone. Returns how many files are gone. */
async function removeFiles(folder: string, isGoing: (name: string) => boolean): Promise<number> {
  const found = await readdir(folder).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return []
    throw error
  })
  let removed = 0
  for (const name of found.filter(isGoing)) {
    const path = join(folder, name)
    if ((await lstat(path)).isDirectory()) continue
    await rm(path)
    removed++
  }
  return removed
}

/** Whether something on this computer listens at the port. */
function probeLegacyListener(port: number, timeoutMs = 1000): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect({ host: '127.0.0.1', port, timeout: timeoutMs })
    const settle = (isLive: boolean) => {
      socket.destroy()
      resolve(isLive)
    }
    socket.on('connect', () => settle(true))
    socket.on('timeout', () => settle(false))
    socket.on('error', () => settle(false))
  })
}

/** The command. Returns the exit status. */
export async function runCompatShutdown(args: readonly string[]): Promise<number> {
  const home = args.find((argument) => argument.startsWith('--home='))?.slice('--home='.length)
  try {
    if (!home) throw new Error('--home=<directory> is required')
    const { ok, port, scrubbedInlineTokens, removed } = await shutdownLegacyCompatibility({ home })
    process.stdout.write(`${JSON.stringify({ ok, port, scrubbedInlineTokens, removed })}\n`)
    return 0
  } catch (error) {
    process.stderr.write(`Compatibility shutdown failed: ${(error as Error).message}\n`)
    return 1
  }
}
