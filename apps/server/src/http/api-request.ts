/** What the handlers of the vault API get, and the form of its rows. */
import { readJson } from './bodies.ts'
import type { Callers, Principal } from './callers.ts'
import type { ANYBODY, Received, Route } from './routes.ts'

export interface ApiRequest extends Received {
  /** Says who is calling at this moment, or refuses. */
  authenticate: () => Principal
}

/** A request of somebody whom the row lets in. */
export interface CallerRequest extends ApiRequest {
  principal: Principal
}

/** A row of the vault API. `Services` are what its handler works with. */
export type ApiRoute<Services = unknown> =
  Route<ApiRequest & Services, typeof ANYBODY> | Route<CallerRequest & Services, Callers>

/** The body of somebody who is signed in. It can take minutes to arrive, so they must still be signed in after that. */
export async function readCallerJson(
  { request, authenticate }: ApiRequest,
  maxBytes?: number,
  maxValues?: number,
): Promise<unknown> {
  const body = await readJson(request, maxBytes, maxValues)
  authenticate()
  return body
}
