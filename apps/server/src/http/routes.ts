/**
 * Route tables. Each room of the server brings the rows that it answers, all written in this way.
 *
 * A row says what is asked for, who may ask, and what answers. The path is compared exactly as it was received, so that
 * no other way of writing it gets past a row.
 */
import type { IncomingMessage } from 'node:http'
import { UUID } from '../validate/checks.ts'
import type { Answer } from './answers.ts'

/** A request as every handler gets it. */
export interface Received {
  request: IncomingMessage
  query: URLSearchParams
  /** The caller's address, by which attempts are counted. */
  address: string
}

/** `pathValues` are what the request has in place of the `:names` of the route's path, in their order. */
export type Handler<Asked> = (asked: Asked, ...pathValues: string[]) => Answer | Promise<Answer>

export interface Route<Asked, Callers> {
  method: string
  path: RegExp
  callers: Callers
  handle: Handler<Asked>
}

/** Stands in a row in place of its callers. Anybody may call the route, without a proof of who they are. */
export const ANYBODY = 'anybody'

/**
 * The patterns that the `:names` of a route's path stand for. A path can also bring a pattern of its own, in brackets
 * behind the name: `/uses/:handle([a-z]{8})`.
 */
const PATH_VALUES: Record<string, string> = {
  id: '[A-Za-z0-9._:-]{1,128}',
  uuid: UUID,
  any: '[^/]+',
}

export function route<Asked, const Callers>(
  method: string,
  path: string,
  callers: Callers,
  handle: Handler<Asked>,
): Route<Asked, Callers> {
  const pattern = path
    .replaceAll('.', '\\.')
    .replaceAll(/:(\w+)(\([^)]+\))?/g, (_, name, own) => own ?? `(${PATH_VALUES[name]})`)
  return { method, path: new RegExp(`^${pattern}$`), callers, handle }
}

/** The first row for this method and path; without a method, the first one for the path. */
export function findRoute<Row extends Pick<Route<never, unknown>, 'method' | 'path'>>(
  routes: readonly Row[],
  path: string,
  method?: string,
): Row | undefined {
  return routes.find((row) => (method === undefined || row.method === method) && row.path.test(path))
}

/** Returns what the requested path has in place of the `:names` of the route's path. */
export function pathValues({ path }: Pick<Route<never, unknown>, 'path'>, asked: string): string[] {
  return path.exec(asked)?.slice(1) ?? []
}

/** Rows that are there only while the server has the services that they need. */
export interface RouteGroup<Row> {
  needs: readonly PropertyKey[]
  routes: readonly Row[]
}

/** `Services` whose named members are never null. */
export type Having<Services, Name extends keyof Services> = Services & {
  [name in Name]: NonNullable<Services[name]>
}

/** Returns the rows of all groups whose services are there. The paths of the others look like any unknown path. */
export function servedRoutes<Row>(groups: readonly RouteGroup<Row>[], services: object): Row[] {
  const isThere = (name: PropertyKey) => Reflect.get(services, name) != null
  return groups.filter(({ needs }) => needs.every(isThere)).flatMap(({ routes }) => routes)
}
