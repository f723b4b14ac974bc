import type { GatewayConnectionView } from '../gateway/key-gateway.ts'
import type { VaultRuntime } from './shield-parts.ts'

/** Returns the owner's connections that apps can still use. While the vault is locked, there are none. */
export function liveConnections({ keys }: VaultRuntime, now: number): GatewayConnectionView[] {
  return keys.apps().filter(({ revoked, expiresAt }) => !revoked && expiresAt > now)
}
