/**
 * Every route, and who may call it.
 *
 * A path that doesn't stand here, or only under another method, is for people only and ends as not found.
 */
import { putItem, putKeyBundle, putVault, readKeyBundle } from '../vault/records.ts'
import { readChanges } from '../vault/sync.ts'
import { json } from './answers.ts'
import { type Callers, USER_ONLY } from './callers.ts'
import type { Handler, RequestContext, RouteContext } from './context.ts'

type Route = { method: string; path: RegExp; callers: Callers } & (
  | { open: false; handle: Handler<RouteContext> }
  /** Answers before anybody is authenticated. */
  | { open: true; handle: Handler<RequestContext> }
)

/** What may stand in a path in place of a name behind a colon. */
const PATH_VALUES: Record<string, string> = {
  id: '[A-Za-z0-9._:-]{1,128}',
}

// biome-ignore format: a table reads by its columns
const routes: readonly Route[] = [
  open( 'GET', '/api/auth/config',             ({ auth }) => json(200, { mode: auth.mode })),
  route('GET', '/api/key-bundle',  USER_ONLY,  readKeyBundle),
  route('PUT', '/api/key-bundle',  USER_ONLY,  putKeyBundle),
  route('GET', '/api/sync',        USER_ONLY,  readChanges),
  route('PUT', '/api/vaults/:id',  USER_ONLY,  putVault),
  route('PUT', '/api/items/:id',   USER_ONLY,  putItem),
]

/** The routes that say more about their callers than that they are people. */
export const AGENT_ROUTE_MATRIX: readonly Route[] = Object.freeze(routes.filter(({ callers }) => callers !== USER_ONLY))

export function findRoute(method: string | undefined, path: string, among = routes): Route | undefined {
  return among.find((route) => route.method === method && route.path.test(path))
}

export function routePolicy(method: string | undefined, path: string): Callers {
  return findRoute(method, path, AGENT_ROUTE_MATRIX)?.callers ?? USER_ONLY
}

function route(method: string, path: string, callers: Callers, handle: Handler<RouteContext>): Route {
  return { method, path: pathPattern(path), callers, open: false, handle }
}

function open(method: string, path: string, handle: Handler<RequestContext>): Route {
  return { method, path: pathPattern(path), callers: USER_ONLY, open: true, handle }
}

function pathPattern(path: string): RegExp {
  const pattern = path.replaceAll('.', '\\.').replaceAll(/:(\w+)/g, (_, name) => `(${PATH_VALUES[name]})`)
  return new RegExp(`^${pattern}$`)
}
