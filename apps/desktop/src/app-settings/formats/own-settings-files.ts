import type { GatewayApp } from '../../gateway/apps-and-providers.ts'
import { codexGatewayProfileToml } from './codex-profile.ts'
import type { GatewayConnection } from './connection.ts'
import { orvaneCodeGatewayConfigJson } from './orvane-code-config.ts'

/** Returns the new text of a file, or refuses to change what somebody else has written. */
type OwnSettingsFile = (existing: string, gateway: GatewayConnection) => string

/**
 * The apps that learn of the gateway from a file of its own. Where it's null, the gateway gets an entry in the person's own
 * settings.
 */
export const OWN_SETTINGS_FILES: Readonly<Record<GatewayApp, OwnSettingsFile | null>> = {
  opencode: null,
  codex: codexGatewayProfileToml,
  cline: null,
  'orvane-code': orvaneCodeGatewayConfigJson,
}
