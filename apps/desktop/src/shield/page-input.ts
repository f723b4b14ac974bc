/** What the page sends, checked. Each refusal is a sentence for the owner. */
import type { GatewayConfigLauncher } from '../app-settings/launcher/gateway-config-launcher.ts'
import type { ConnectableApp } from '../app-settings/launcher/gateway-config-paths.ts'
import { isGatewayApp, isKeyProvider, type KeyProvider } from '../gateway/apps-and-providers.ts'
import { refuse } from './sentences/shield-error.ts'

/**
 * Takes 1 to 160 letters, digits, underscores or hyphens, so an empty id or one with a slash or a
 * dot fails.
 */
const CONNECTION_ID = /^[\w-]{1,160}$/

export function fieldsOf(input: unknown, refusal = "That isn't a valid request."): Record<string, unknown> {
  // `typeof` says "object" for null and for arrays as well, so both need a check of their own.
  if (typeof input !== 'object' || input === null || Array.isArray(input)) refuse(refusal)
  return input as Record<string, unknown>
}

export function assertConnectionId(id: unknown): asserts id is string {
  // A malformed id gets the same sentence as an app that isn't connected.
  if (typeof id !== 'string' || !CONNECTION_ID.test(id)) refuse("That app isn't connected.")
}

export function connectableApp(app: unknown, { connectable }: GatewayConfigLauncher): ConnectableApp {
  if (!isGatewayApp(app)) refuse("Shield can't connect that app.")
  // The app is a known one by now, and the launcher decides whether it can be connected here.
  if (!connectable(app)) refuse("Shield can't connect that app yet.")
  return app
}

export function assertProvider(provider: unknown): asserts provider is KeyProvider {
  if (!isKeyProvider(provider)) refuse("That isn't a provider Shield supports.")
}
