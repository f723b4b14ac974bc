/**
 * Sets up the native host for this user: its configuration, a token for each agent, the launch scripts, and the browsers.
 *
 * A later run keeps every agent and every token that works, so AI apps that are set up go on working. All options are
 * checked before anything is written.
 */
import { rm } from 'node:fs/promises'
import { AgentId } from '@orvane-tavra/local-agents/agent-ids'
import { bearerFilePath } from '@orvane-tavra/local-agents/bearer-files'
import { defaultConfigPath } from '../config/config-file.ts'
import { loadNativeHostConfig } from '../config/load-config.ts'
import { DEFAULT_PORT, endpointUrl, isEndpointPort, type NativeHostConfig } from '../config/native-host-config.ts'
import type { SystemUser } from '../system-user.ts'
import { setUpClaudeDesktop } from './claude-desktop-setup.ts'
import { bundledExtensionId, resolveExtensionIds } from './extension-ids.ts'
import { installerOptions, isBuiltIn, requestedClientIds } from './installer-options.ts'
import { assertOwnHome } from './own-home.ts'
import { type PreviousInstallation, readPreviousInstallation } from './previous-installation.ts'
import { registerNativeHost } from './registration.ts'
import { setupText } from './setup-text.ts'
import { customWrapperPath, writeWrappers } from './wrappers.ts'
import { writeConfig } from './write-config.ts'

interface InstallRequest {
  argv: readonly string[]
  user: SystemUser
  /** Whether to print what people do next. */
  writeOutput?: boolean
  /** The single-file connector, when it is the program that the launch scripts run. */
  bundledEntry?: string
}

export interface InstalledNativeHost {
  clientIds: string[]
  config: NativeHostConfig
  configPath: string
  registration: { browsers: string[]; manifests: string[] }
  /** What browsers start. */
  wrapperPath: string
  /** What each AI app starts, or null when that agent isn't configured. */
  codexHeadersPath: string | null
  claudeHeadersPath: string | null
  claudeDesktopBridgePath: string | null
}

export async function installNativeHost({
  argv,
  user,
  writeOutput = true,
  bundledEntry,
}: InstallRequest): Promise<InstalledNativeHost> {
  const { home } = user
  await assertOwnHome(home)
  const configPath = defaultConfigPath(home)
  const previous = await readPreviousInstallation(configPath)
  const extensionIds = resolveExtensionIds({
    argv,
    // Beside a downloaded connector stands no source tree: what lies there could be anybody's.
    bundledId: bundledEntry ? null : await bundledExtensionId(),
    existingIds: previous.extensionIds,
  })
  const options = installerOptions(argv)
  const clientIds = requestedClientIds(options, [...previous.clients.keys()])
  const port = portFor(options.port, previous)

  const { addClient, removeClient, name } = options
  const named = addClient !== undefined && name !== undefined ? { clientId: addClient, name } : undefined
  await writeConfig(configPath, { extensionIds, port, clientIds, named }, previous)
  if (removeClient !== undefined) {
    await rm(bearerFilePath(configPath, removeClient), { force: true })
    await rm(customWrapperPath(home, removeClient), { force: true })
  }
  const wrappers = await writeWrappers(user, clientIds, bundledEntry)
  const registration = await registerNativeHost({ ...user, hostPath: wrappers.host, extensionIds })
  // What the host's own reader refuses must not be called installed.
  const config = await loadNativeHostConfig(configPath)

  const codexHeadersPath = wrappers.agents.get(AgentId.CODEX) ?? null
  const claudeHeadersPath = wrappers.agents.get(AgentId.CLAUDE) ?? null
  const claudeDesktopBridgePath = wrappers.agents.get(AgentId.CLAUDE_DESKTOP) ?? null
  const text = setupText({
    ...registration,
    extensionIds,
    url: endpointUrl(port),
    isMoved: isEndpointPort(previous.port) && previous.port !== port,
    clientIds,
    configPath,
    bearerFiles: clientIds.map((clientId) => bearerFilePath(configPath, clientId)),
    codexHeadersPath,
    claudeHeadersPath,
    home,
    addedAgent: addClient !== undefined && !isBuiltIn(addClient) ? addClient : null,
    claudeDesktopLines: claudeDesktopBridgePath
      ? await setUpClaudeDesktop({ bridgePath: claudeDesktopBridgePath, port, write: options.claudeDesktop, user })
      : [],
  })
  if (writeOutput) process.stdout.write(text)
  if (previous.isUnreadable) {
    console.error(
      `\nThe earlier configuration could not be read. It is kept as ${configPath}.bak, and a new one took its place. If you had chosen a port, allowed an extension or added an agent, do it again with --port=, --extension-id= and --add-client=.`,
    )
  }

  return {
    clientIds,
    config,
    configPath,
    registration,
    wrapperPath: wrappers.host,
    codexHeadersPath,
    claudeHeadersPath,
    claudeDesktopBridgePath,
  }
}

/** An agent that is set up would look for the host at the earlier port, so that one stays unless another is asked for. */
function portFor(requested: number | undefined, previous: PreviousInstallation): number {
  if (requested === undefined) return isEndpointPort(previous.port) ? previous.port : DEFAULT_PORT
  if (!isEndpointPort(requested)) throw new Error('--port must be 1024..65535')
  return requested
}
