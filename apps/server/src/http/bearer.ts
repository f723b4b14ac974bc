/** The bearer token that a request carries, and what its beginning says about the caller. */
import type { IncomingMessage } from 'node:http'

/**
 * Agent credentials and machine tokens begin with these prefixes. The server never tries such a bearer as a person's
 * session, so no session token may begin with one of them.
 */
export const AGENT_CREDENTIAL_PREFIX = 'ota_'
export const MACHINE_TOKEN_PREFIX = 'ot_tok_'
/** Credentials of agents that came through the hosted MCP endpoint begin with this. */
export const HOSTED_MCP_TOKEN_PREFIX = 'ota_oauth_'

/** Returns the empty text for a request without a bearer token. */
export function bearerOf({ headers }: IncomingMessage): string {
  const { authorization = '' } = headers
  return authorization.startsWith('Bearer ') ? authorization.slice('Bearer '.length) : ''
}

export function hasReservedPrefix(bearer: string): boolean {
  return [AGENT_CREDENTIAL_PREFIX, MACHINE_TOKEN_PREFIX].some((prefix) => bearer.startsWith(prefix))
}
