import type { GatewayConnectionView } from '../../gateway/key-gateway.ts'
import type { VaultRuntime } from '../shield-parts.ts'

/** Ends connections of the owner. A lock has ended all of them, and then there is nothing to do. */
export function revokeWhere(
  { apps, revoke }: Pick<VaultRuntime['keys'], 'apps' | 'revoke'>,
  isMeant: (connection: GatewayConnectionView) => boolean,
) {
  for (const connection of apps()) if (isMeant(connection)) revoke(connection.id)
}
