/** Reads the parameters of a query or a form, and checks the form of their values. */
import type { IncomingMessage } from 'node:http'
import { invalidRequest } from '../../oauth/oauth-error.ts'

export type Parameters<Name extends string> = { readonly [name in Name]?: string }

/** Reads the parameters of these names. Each may come only once; all others are ignored, however often they come. */
export function readParameters<Name extends string>(
  parameters: URLSearchParams,
  names: readonly Name[],
): Parameters<Name> {
  if (names.some((name) => parameters.getAll(name).length > 1)) throw invalidRequest('a parameter is repeated')
  const present = names.filter((name) => parameters.has(name))
  return Object.fromEntries(present.map((name) => [name, parameters.get(name)])) as Parameters<Name>
}

export function assertForm({ headers }: IncomingMessage) {
  const isForm = /^application\/x-www-form-urlencoded\s*(;|$)/i.test(headers['content-type'] ?? '')
  if (!isForm) throw invalidRequest('the body must be application/x-www-form-urlencoded')
}

/** The form of what this server generates (a code, a token, an id): 32 bytes in base64url. */
export function isOpaque(value: unknown): value is string {
  return typeof value === 'string' && /^[A-Za-z0-9_-]{43}$/.test(value)
}

export function isState(value: unknown): value is string {
  return typeof value === 'string' && /^[ -~]{1,512}$/.test(value)
}
