import { isPlainObject } from '@orvane-tavra/agent-broker/field-checks'
import { ConfigError } from '../config-error.ts'
import { type ClineFormat, mergeClineGatewayConfig } from './cline-providers.ts'
import { mergeCodexProvider } from './codex-provider.ts'
import { connection, type GatewayConnection } from './connection.ts'
import type { Merged, Settings } from './merged-settings.ts'
import { mergeOpenCodeConfig, type OpenCodeVersion } from './opencode-config.ts'
import { orvaneCodeConfig } from './orvane-code-config.ts'

export interface FormatOptions {
  openCodeVersion?: OpenCodeVersion
  clineFormat?: ClineFormat
}

/** Returns an app's settings with the gateway in them. Those that are handed in stay as they are. */
export function mergeKeyGatewayConfig(existing: unknown, input: GatewayConnection, options?: FormatOptions): Settings {
  return structuredClone(mergeSettings(existing, input, options).config)
}

/** The same, and says what it meant for the person's own settings. */
export function mergeSettings(
  existing: unknown,
  input: GatewayConnection,
  { openCodeVersion = 2, clineFormat }: FormatOptions = {},
): Merged {
  const gateway = connection(input)
  if (!isPlainObject(existing)) throw new ConfigError('invalid_config')
  switch (gateway.app) {
    case 'opencode':
      return mergeOpenCodeConfig(existing, gateway, openCodeVersion)
    case 'codex':
      return mergeCodexProvider(existing, gateway)
    case 'cline':
      assertKnownClineFormat(clineFormat)
      return mergeClineGatewayConfig(existing, gateway)
    case 'orvane-code':
      return { config: orvaneCodeConfig(gateway), replacesOwn: false, wasConnected: true }
  }
}

/** Cline keeps its keys where only Cline itself gets at them, unless its store has the known form. */
export function assertKnownClineFormat(format: ClineFormat | undefined): void {
  if (format !== 'providers-v1') throw new ConfigError('cline_extension_secret_storage_required')
}
