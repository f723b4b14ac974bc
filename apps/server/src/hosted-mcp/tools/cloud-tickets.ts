/** What a hosted agent learns of a route through the relay to the owner's computer. */
import type { CloudTicketStatusResult } from '@orvane-tavra/tavra-mcp/tools'
import { readStopEpoch } from '../../accounts/state/stop-epoch.ts'
import type { AccessSources } from '../../agents/access/overview/access-context.ts'

/** Times are in milliseconds. */
export interface CloudRoute {
  accountId: string
  expiresAt: number
  revokedAt?: number | null
  relayHost?: string | null
  /** How often the owner had stopped all agents when the route was made. */
  stopEpochAtCreate?: number | null
}

export interface CloudRoutes {
  lookup(accountId: string, routeId: string): CloudRoute | null
}

const UNKNOWN: CloudTicketStatusResult = { status: 'unknown', expiresAt: null, relayHost: null, stopAllAdvanced: null }

/** A route that is missing, another account's or damaged is "unknown", so that nobody can tell these cases apart. */
export function cloudTicketStatus(
  routes: CloudRoutes,
  { store, now }: Pick<AccessSources, 'store' | 'now'>,
  accountId: string,
  routeId: string,
): CloudTicketStatusResult {
  const route = routes.lookup(accountId, routeId)
  const expiry = new Date(Number(route?.expiresAt))
  if (route?.accountId !== accountId || Number.isNaN(expiry.getTime())) return UNKNOWN
  const { revokedAt, relayHost, stopEpochAtCreate } = route
  return {
    status: revokedAt != null ? 'revoked' : expiry.getTime() <= now() ? 'expired' : 'active',
    expiresAt: expiry.toISOString(),
    relayHost: relayHost ?? null,
    stopAllAdvanced: stopEpochAtCreate != null && readStopEpoch(store.db, accountId) > stopEpochAtCreate,
  }
}
