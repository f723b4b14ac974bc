/**
 * Route tables. Each room of the server brings the rows that it answers, all written in this way.
 *
 * A row says what is asked for, who may ask, and what answers. The path is compared exactly as it was received, so that no
 * other way of writing it gets past a row.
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

/** A handler gets what stands in the path in place of the names behind colons, in order. */
export type Handler<Asked> = (asked: Asked, ...pathValues: string[]) => Answer | Promise<Answer>

export interface Route<Asked, Callers> {
  method: string
  path: RegExp
  callers: Callers
  handle: Handler<Asked>
}

/** Callers of a row that answers before it is known who asks. */
export const ANYBODY = 'anybody'

/** What may stand in a path in place of a name behind a colon. */
const PATH_VALUES: Record<string, string> = {
  id: '[A-Za-z0-9._:-]{1,128}',
  uuid: UUID,
  any: '[^/]+',
  operation: '[0-9a-f-]{36}',
}

export function route<Asked, const Callers>(
  method: string,
  path: string,
  callers: Callers,
  handle: Handler<Asked>,
): Route<Asked, Callers> {
  const pattern = path.replaceAll('.', '\\.').replaceAll(/:(\w+)/g, (_, name) => `(${PATH_VALUES[name]})`)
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

/** What stands in the path in place of the names behind colons. */
export function pathValues({ path }: Pick<Route<never, unknown>, 'path'>, asked: string): string[] {
  return path.exec(asked)?.slice(1) ?? []
}

/** Rows of a room, which are there only while the server has the services that they need. */
export interface RoomRoutes<Row> {
  needs: readonly PropertyKey[]
  routes: readonly Row[]
}

/** Services of which the named ones are there. */
export type Having<Services, Name extends keyof Services> = Services & {
  [name in Name]: NonNullable<Services[name]>
}

/** The rows of all rooms whose services are there. To everybody else their paths look like any unknown one. */
export function servedRoutes<Row>(rooms: readonly RoomRoutes<Row>[], services: object): Row[] {
  const isThere = (name: PropertyKey) => Reflect.get(services, name) != null
  return rooms.filter(({ needs }) => needs.every(isThere)).flatMap(({ routes }) => routes)
}
