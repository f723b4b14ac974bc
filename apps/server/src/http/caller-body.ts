import { authenticate } from './authenticate.ts'
import { readJson } from './bodies.ts'
import type { RouteContext } from './context.ts'

/** The body of somebody who is signed in. It can take minutes to arrive, so they must still be signed in after that. */
export async function readCallerJson(
  { request, auth }: RouteContext,
  maxBytes?: number,
  maxValues?: number,
): Promise<unknown> {
  const body = await readJson(request, maxBytes, maxValues)
  authenticate(request, auth)
  return body
}
