/**
 * Connects the AI apps on the owner's computer to the key gateway, by their own settings files.
 *
 * All paths come from the person's home folder, never from a request. What stands in an app's way is found before anything
 * is written, and each refusal leaves the settings as they were.
 */
import * as nodeFs from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import type { GatewayApp } from '../../gateway/apps-and-providers.ts'
import { detectCompetingCredentials } from '../competing-credentials.ts'
import { ConfigError } from '../config-error.ts'
import { type ConfigWriterInput, createKeyGatewayConfigWriter } from '../formats/key-gateway-config-writer.ts'
import { OWN_SETTINGS_FILES } from '../formats/own-settings-files.ts'
import { type ConfigUpdater, textOf } from '../updaters/config-updater.ts'
import type { FileSystem } from '../updaters/found-file.ts'
import { updatePrivateGatewayConfig } from '../updaters/linux-config-updater.ts'
import type { AccessListTools } from '../updaters/owner-only-folder.ts'
import { createNodePrivateConfigUpdater } from '../updaters/windows-config-updater.ts'
import { keepOwnSettings, makePrivate, readAppFile, readOwnSettings } from './app-file.ts'
import { homeBelowLinks, prepareFolder } from './app-folder.ts'
import { assertNoLegacyBlock } from './codex-legacy-block.ts'
import { gatewayConfigPaths, isConnectable } from './gateway-config-paths.ts'

export interface LauncherOptions {
  home: string
  platform?: NodeJS.Platform
  fsImpl?: FileSystem
  /** Takes the place of the updater for this platform. */
  nativeUpdater?: ConfigUpdater
  /** Runs the programs of Windows that make a folder private. */
  aclExecFile?: AccessListTools['execFile']
  /** The environment of the app, in which AI apps may find keys of their own. */
  env?: NodeJS.ProcessEnv
}

export interface LauncherInput extends ConfigWriterInput {
  /**
   * Whether to keep a copy of the person's own settings. There is none of a file that only the gateway is in, nor of one in
   * which it has been before.
   */
  backup?: boolean
}

export type GatewayConfigLauncher = ReturnType<typeof createGatewayConfigLauncher>

export function createGatewayConfigLauncher({
  home,
  platform = process.platform,
  fsImpl: fs = nodeFs,
  nativeUpdater,
  aclExecFile,
  env = {},
}: LauncherOptions) {
  const paths = gatewayConfigPaths(home)
  const root = platform === 'linux' ? homeBelowLinks(resolve(home), fs) : resolve(home)
  const files = gatewayConfigPaths(root)
  const canUpdate = nativeUpdater !== undefined || platform === 'linux' || platform === 'win32'
  const updater = nativeUpdater ?? platformUpdater()
  const writeConfig = createKeyGatewayConfigWriter({ paths: files, nativeUpdater: updater })

  function platformUpdater(): ConfigUpdater {
    if (platform !== 'win32') return updatePrivateGatewayConfig
    return createNodePrivateConfigUpdater({ root, platform, execFile: aclExecFile, systemRoot: env.SystemRoot })
  }

  async function write(input: LauncherInput): Promise<void> {
    const app = input?.app
    if (!isConnectable(app)) throw new ConfigError('app_not_supported')
    if (!canUpdate) throw new ConfigError('native_private_config_backend_required')
    const file = files[app]
    const folder = dirname(file)
    if (app === 'codex') assertNoLegacyBlock(readOwnSettings(join(folder, 'config.toml'), fs))
    prepareFolder(folder, root, fs)

    const existing = readAppFile(file, fs)
    // Somebody else's file is refused before anything is changed.
    OWN_SETTINGS_FILES[app]?.(existing ? textOf(existing.bytes) : '', input)
    if (platform === 'linux') makePrivate(file, fs)
    await writeConfig(input, {
      readOpenCodeJsonc: () => readOwnSettings(join(folder, 'opencode.jsonc'), fs),
      onConfigValidated({ replacesOwn, wasConnected }) {
        if (replacesOwn || (input.backup === true && !wasConnected)) keepOwnSettings(file, fs)
      },
    })
  }

  return Object.freeze({
    /** Writes the gateway's address and token into the settings of an app. */
    write,
    /** Whether an app has a folder for its settings, which means that it's there. */
    detect(app: GatewayApp): boolean {
      try {
        return isConnectable(app) && fs.statSync(dirname(paths[app])).isDirectory()
      } catch {
        return false
      }
    },
    /** What would let an app bypass the gateway. */
    competing: (app: GatewayApp) => detectCompetingCredentials({ app, home, env, fsImpl: fs }),
    paths,
    connectable: isConnectable,
  })
}
