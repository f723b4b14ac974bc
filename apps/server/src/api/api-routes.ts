/**
 * Every route of the vault API, and who may call it.
 *
 * Each room brings its rows, and they are there while the server has the services named beside them. A path that doesn't
 * stand in any of them, or only under another method, is for people only and ends as not found.
 */
import { accountRoutes, devOutboxRoutes, signInConfigRoutes } from '../accounts/account-routes.ts'
import { deletionRoutes } from '../accounts-site/deletion/deletion-routes.ts'
import type { ApiRoute } from '../http/api-request.ts'
import { type Callers, USER_ONLY } from '../http/callers.ts'
import { ANYBODY, findRoute, type Having, type RoomRoutes, type Route, servedRoutes } from '../http/routes.ts'
import { recordRoutes } from '../vault/record-routes.ts'
import { sharingRoutes } from '../vault/sharing-routes.ts'
import { siteCheckRoutes } from '../vault/site-evidence/site-check-routes.ts'
import { tokenRoutes } from '../vault/token-issuer/token-routes.ts'
import type { Services } from './services.ts'

// biome-ignore format: a table reads by its columns
const rooms = [
  room([],                        signInConfigRoutes),
  room(['accounts'],              accountRoutes),
  room(['devOutbox'],             devOutboxRoutes),
  room(['accounts', 'deletion'],  deletionRoutes),
  room(['tokenIssuer'],           tokenRoutes),
  room([],                        recordRoutes),
  room([],                        siteCheckRoutes),
  room([],                        sharingRoutes),
]

export const apiRoutes: readonly ApiRoute<Services>[] = rooms.flatMap(({ routes }) => routes)

/** The routes that say more about their callers than that they are people. */
export const AGENT_ROUTE_MATRIX: readonly Route<never, Callers>[] = Object.freeze(
  apiRoutes.filter((row) => row.callers !== ANYBODY).filter(({ callers }) => callers !== USER_ONLY),
)

export function routePolicy(method: string | undefined, path: string): Callers {
  return findRoute(AGENT_ROUTE_MATRIX, path, method ?? '')?.callers ?? USER_ONLY
}

export function apiRoutesOf(services: Services): ApiRoute<Services>[] {
  return servedRoutes(rooms, services)
}

function room<Name extends keyof Services = never>(
  needs: readonly Name[],
  routes: readonly ApiRoute<Having<Services, Name>>[],
): RoomRoutes<ApiRoute<Services>> {
  // No row is found while one of its services is missing.
  return { needs, routes: routes as readonly ApiRoute<Services>[] }
}
