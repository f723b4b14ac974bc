import { isAbsolute, join } from 'node:path'
import { type ConnectableKeyAppId, KEY_APPS } from '@orvane-tavra/local-agents/key-apps'
import { GATEWAY_APPS } from '../../gateway/apps-and-providers.ts'

/** The apps whose settings can be written. */
export type ConnectableApp = ConnectableKeyAppId
export const CONNECTABLE_APPS = Object.freeze(
  GATEWAY_APPS.filter((app): app is ConnectableApp => KEY_APPS[app].connectable),
)

export function isConnectable(app: unknown): app is ConnectableApp {
  return CONNECTABLE_APPS.includes(app as ConnectableApp)
}

/** Returns the file that tells each app of the gateway. */
export function gatewayConfigPaths(home: string): Readonly<Record<ConnectableApp, string>> {
  if (typeof home !== 'string' || !isAbsolute(home)) throw new TypeError('Absolute home directory required')
  return Object.freeze({
    opencode: join(home, '.config', 'opencode', 'opencode.json'),
    // A profile beside the person's own settings.
    codex: join(home, '.codex', 'tavra.config.toml'),
    'orvane-code': join(home, '.config', 'orvane-code', 'tavra-gateway.json'),
  })
}
