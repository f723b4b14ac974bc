import { isAbsolute, join } from 'node:path'

/** The apps whose settings can be written. Cline keeps its keys where only Cline itself gets at them. */
export const CONNECTABLE_APPS = Object.freeze(['opencode', 'codex', 'orvane-code'] as const)
export type ConnectableApp = (typeof CONNECTABLE_APPS)[number]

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
