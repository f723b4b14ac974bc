/**
 * The places at the relay that this computer has. The vault server knows them, and gives an account ten.
 *
 * A ticket needs one until it ends. What a crash has left there, or a deletion that failed, is deleted before the next is
 * made. Without that, an owner could run out of places that nobody uses.
 */
import { ApiRequestError, type CloudServerClient } from '@orvane-tavra/web-core/api'
import { CloudTicketFailure } from '../ticket-admission.ts'

interface RelayRoutesOptions {
  server: Pick<CloudServerClient, 'createRelayRoute' | 'deleteRelayRoute' | 'deleteRelayRoutesForInstall'>
  installId: () => Promise<string>
}

const ROUTE_ID = /^[0-9a-f]{32}$/

export type RelayRoutes = ReturnType<typeof createRelayRoutes>

export function createRelayRoutes({ server, installId }: RelayRoutesOptions) {
  /** How many are in use or being made. */
  let inUse = 0
  /** Those whose deletion has failed. */
  const abandoned = new Set<string>()
  let reclaiming: Promise<void> | null = null

  async function create(expiresAt: number) {
    await reclaim()
    inUse++
    try {
      const id = await installId().catch(() => undefined)
      const route = await server.createRelayRoute({ expiresAt, installId: id })
      if (!ROUTE_ID.test(route.routeId) || !route.token) throw new Error('the server has made no route')
      return route
    } catch (error) {
      inUse--
      const code = error instanceof ApiRequestError ? error.code : undefined
      if (code === 'too_many_routes') throw new CloudTicketFailure('ticket_limit', 429)
      throw new CloudTicketFailure('relay_unreachable', 502)
    }
  }

  /** Gives a place back. */
  async function release(routeId: string): Promise<void> {
    inUse--
    await deleteRoute(routeId)
  }

  async function deleteRoute(routeId: string) {
    abandoned.add(routeId)
    try {
      await server.deleteRelayRoute(routeId)
      abandoned.delete(routeId)
    } catch (error) {
      // Whoever stops all agents deletes their places too. Or it belongs to another account that was signed in here.
      if (error instanceof ApiRequestError && error.status === 404) abandoned.delete(routeId)
    }
  }

  async function deleteAll() {
    if (inUse > 0) return void (await Promise.all([...abandoned].map(deleteRoute)))
    try {
      // Also finds those whose ids were never learnt here, because the app or an answer was lost.
      await server.deleteRelayRoutesForInstall(await installId())
      abandoned.clear()
    } catch {
      // The next ticket tries again.
    }
  }

  /** Deletes what nobody uses any more. Whoever asks meanwhile waits for the same: it must not meet a new route. */
  function reclaim(): Promise<void> {
    reclaiming ??= deleteAll().finally(() => {
      reclaiming = null
    })
    return reclaiming
  }

  return { create, release, reclaim }
}
