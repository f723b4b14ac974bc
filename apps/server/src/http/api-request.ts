/**
 * What the handlers of the vault API get, and the type of its route rows.
 *
 * A body can take minutes to arrive, and the caller's proof may have ended by then. So a handler asks who is calling
 * after it has read the body: `readCallerJson` does both. A handler that needs the session as it is then reads the body
 * with `readJson`, and gets the session from `sessionOf`.
 */
import { readJson } from './bodies.ts'
import { type AccountSession, type Callers, type Principal, wrongCaller } from './callers.ts'
import type { ANYBODY, Received, Route } from './routes.ts'

export interface ApiRequest extends Received {
  /** Returns who is calling, or throws when the proof no longer holds at this moment. */
  authenticate: () => Principal
}

/** A request whose caller is known and may use the route. */
export interface CallerRequest extends ApiRequest {
  principal: Principal
}

/** A row of the vault API. `Services` are what its handler works with. */
export type ApiRoute<Services = unknown> =
  Route<ApiRequest & Services, typeof ANYBODY> | Route<CallerRequest & Services, Callers>

/** Reads the body of a signed-in caller, and checks the caller again after it. */
export async function readCallerJson({ request, authenticate }: ApiRequest, maxBytes?: number): Promise<unknown> {
  const body = await readJson(request, maxBytes)
  authenticate()
  return body
}

/** Returns the session of the person who calls, as it is at this moment, and refuses everybody else. */
export function sessionOf({ authenticate }: ApiRequest): AccountSession {
  const { session } = authenticate()
  if (!session) throw wrongCaller()
  return session
}
