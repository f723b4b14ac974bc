/** What the owner's computer asks of the server for its cloud tickets. */
import { json } from '../http/answers.ts'
import { type ApiRoute, type CallerRequest, sessionOf } from '../http/api-request.ts'
import { readJson } from '../http/bodies.ts'
import { USER_ONLY } from '../http/callers.ts'
import { route } from '../http/routes.ts'
import type { CloudTickets } from './cloud-tickets.ts'
import { StopEpochHub } from './stop-epoch-hub.ts'

/**
 * `ApiRoute` takes this as its parameter, so the table's handlers get `cloudTickets` along with
 * the call.
 */
interface CloudTicketServices {
  cloudTickets: CloudTickets
}

type CloudTicketRequest = CallerRequest & CloudTicketServices

// biome-ignore format: a table reads by its columns
export const cloudTicketRoutes: readonly ApiRoute<CloudTicketServices>[] = [
  route('GET',     '/api/agent/v1/stop-epoch',                        USER_ONLY,  readStopEpoch),
  route('POST',    '/api/agent/v1/relay-routes',                      USER_ONLY,  createRoute),
  route('DELETE',  '/api/agent/v1/relay-routes',                      USER_ONLY,  deleteRoutesOfInstall),
  route('DELETE',  '/api/agent/v1/relay-routes/:id([0-9a-f]{32})',    USER_ONLY,  deleteRoute),
]

/**
 * Answers with the user's stop count, perhaps after a long wait. The epoch is read before the
 * second `authenticate()`, but is sent only if that doesn't throw.
 */
async function readStopEpoch({ cloudTickets, principal, query, request, authenticate }: CloudTicketRequest) {
  const { stopEpochs } = cloudTickets
  stopEpochs.hit(principal.userId)
  const epoch = await stopEpochs.read(principal.userId, StopEpochHub.parse(query), request.socket)
  // The session may have ended during the wait.
  authenticate()
  return json(200, { version: 1, epoch })
}

/**
 * The body goes on unchecked, as `create` validates it. This answer is the only one that holds the
 * token.
 */
async function createRoute(asked: CloudTicketRequest) {
  const body = await readJson(asked.request)
  return json(201, asked.cloudTickets.relayRoutes.create(sessionOf(asked), body))
}

/**
 * Passes the whole query, since `deleteInstall` also refuses parameters beside `installId`.
 * `deleted` is a number here, but `true` for a single route.
 */
function deleteRoutesOfInstall(asked: CloudTicketRequest) {
  return json(200, { version: 1, ...asked.cloudTickets.relayRoutes.deleteInstall(sessionOf(asked), asked.query) })
}

/**
 * The path pattern has already limited `routeId` to 32 lower-case hex digits.
 */
function deleteRoute(asked: CloudTicketRequest, routeId: string) {
  return json(200, { version: 1, ...asked.cloudTickets.relayRoutes.delete(sessionOf(asked), routeId) })
}
