/**
 * Writes the gateway's address and token into an app's settings. Here it is decided what the new text is and what is
 * refused; an updater reads the file and puts the text in its place.
 */
import { isPlainObject } from '@orvane-tavra/agent-broker/field-checks'
import type { GatewayApp } from '../../gateway/apps-and-providers.ts'
import { ConfigError } from '../config-error.ts'
import { assertSession, type ConfigTransform, type ConfigUpdater, sessionTest } from '../updaters/config-updater.ts'
import { updatePrivateGatewayConfig } from '../updaters/linux-config-updater.ts'
import { connection, type GatewayConnection } from './connection.ts'
import { withChanges } from './json-layout.ts'
import { parseWithoutLoss, readSettings } from './json-texts.ts'
import { assertKnownClineFormat, type FormatOptions, mergeSettings } from './merge-key-gateway-config.ts'
import type { Merged } from './merged-settings.ts'
import { assertNoLaterOverride } from './opencode-config.ts'
import { OWN_SETTINGS_FILES } from './own-settings-files.ts'

/** Reads and writes the text of settings as `JSON` does. */
export interface SettingsCodec {
  parse(text: string): unknown
  stringify(settings: unknown, replacer: null, indent: number): string
}

export interface ConfigWriterOptions extends FormatOptions {
  paths: Partial<Record<GatewayApp, string>>
  /** The one for Linux by default. */
  nativeUpdater?: ConfigUpdater
  jsonCodec?: SettingsCodec
  /** With one, Codex's own settings are changed. Otherwise it gets a profile. */
  tomlCodec?: SettingsCodec
}

export interface ConfigWriterInput extends GatewayConnection {
  /** Whether the vault is still open for which the connection was made. */
  validateSession?: () => boolean
}

export interface ConfigWriterHooks {
  /**
   * Runs when merged settings are sound, right before they are written. `replacesOwn` says that something of the person's is
   * no longer in them, so a copy is due in any case.
   */
  onConfigValidated?: (change: Omit<Merged, 'config'>) => void
  /** Returns the text of `opencode.jsonc`, empty when there is no such file. */
  readOpenCodeJsonc?: () => string
}

const BYTE_ORDER_MARK = '\uFEFF'
const STRICT_JSON: SettingsCodec = { parse: parseWithoutLoss, stringify: JSON.stringify }

export function createKeyGatewayConfigWriter(options: ConfigWriterOptions) {
  const { paths, nativeUpdater = updatePrivateGatewayConfig, clineFormat } = options
  if (typeof nativeUpdater !== 'function') throw new ConfigError('invalid_config_backend')

  return async function writeConfig(input: ConfigWriterInput, hooks: ConfigWriterHooks = {}): Promise<void> {
    const gateway = connection(input)
    const { app, validateSession } = gateway
    assertSession(sessionTest({ validateSession }))
    if (app === 'cline') assertKnownClineFormat(clineFormat)
    const file = paths[app]
    if (!file) throw new ConfigError('app_config_path_required')
    await nativeUpdater(file, transformFor(gateway, hooks, options), { validateSession })
  }
}

function transformFor(
  gateway: GatewayConnection,
  hooks: ConfigWriterHooks,
  options: ConfigWriterOptions,
): ConfigTransform {
  const { jsonCodec = STRICT_JSON, tomlCodec } = options
  const mergesCodex = gateway.app === 'codex' && tomlCodec !== undefined
  const newText = OWN_SETTINGS_FILES[gateway.app]
  if (newText && !mergesCodex) return (text) => newText(text, gateway)

  const codec = mergesCodex ? tomlCodec : jsonCodec
  if (typeof codec?.parse !== 'function' || typeof codec.stringify !== 'function') {
    throw new ConfigError('config_codec_required')
  }
  return function merged(text): string {
    // Editors on Windows put it first, and apps read past it.
    if (text.startsWith(BYTE_ORDER_MARK)) return BYTE_ORDER_MARK + merged(text.slice(1))
    const existing = readSettings(text, (settings) => codec.parse(settings))
    const { config, ...change } = mergeSettings(existing, gateway, options)
    if (gateway.app === 'opencode') assertNoLaterOverride(hooks.readOpenCodeJsonc?.() ?? '', gateway.providers)
    // Settings on a single line are laid out anew.
    const hasLayout = codec === STRICT_JSON && text.trim().includes('\n')
    const stringify = () => withChanges(text, existing, config)
    const next = written(config, hasLayout ? { ...codec, stringify } : codec)
    hooks.onConfigValidated?.(change)
    return next.endsWith('\n') ? next : `${next}\n`
  }
}

/** Settings that don't come back as an object would leave the app without any. */
function written(config: unknown, codec: SettingsCodec): string {
  try {
    const text: unknown = codec.stringify(config, null, 2)
    if (typeof text === 'string' && isPlainObject(codec.parse(text))) return text
  } catch {
    // The codec's own error may quote the settings.
  }
  throw new ConfigError('config_serialize_failed')
}
