/** The connections that the owner's apps have at the gateway. A lock ends all of them, and then none are listed. */
import type { GatewayConnectionView } from '../gateway/key-gateway.ts'
import type { VaultRuntime } from './shield-parts.ts'

/** Returns those that apps can still use. */
export function liveConnections({ keys }: VaultRuntime, now: number): GatewayConnectionView[] {
  return keys.apps().filter(({ revoked, expiresAt }) => !revoked && expiresAt > now)
}

export function revokeWhere({ keys }: VaultRuntime, isMeant: (connection: GatewayConnectionView) => boolean) {
  for (const connection of keys.apps()) if (isMeant(connection)) keys.revoke(connection.id)
}
