/** The bearer token that a request carries, and what its beginning says of the caller. */
import type { IncomingMessage } from 'node:http'

/**
 * Agent credentials and machine tokens begin so. Such a bearer is never tried as a person's session, so no session's
 * token may begin so either.
 */
export const AGENT_CREDENTIAL_PREFIX = 'ota_'
export const MACHINE_TOKEN_PREFIX = 'ot_tok_'
/** Those of agents that came through the hosted MCP endpoint. */
export const HOSTED_MCP_TOKEN_PREFIX = 'ota_oauth_'

/** A request without a bearer reads as one with the empty text. */
export function bearerOf({ headers }: IncomingMessage): string {
  const { authorization = '' } = headers
  return authorization.startsWith('Bearer ') ? authorization.slice('Bearer '.length) : ''
}

export function hasReservedPrefix(bearer: string): boolean {
  return [AGENT_CREDENTIAL_PREFIX, MACHINE_TOKEN_PREFIX].some((prefix) => bearer.startsWith(prefix))
}

export function hasMachineToken(request: IncomingMessage): boolean {
  return bearerOf(request).startsWith(MACHINE_TOKEN_PREFIX)
}
