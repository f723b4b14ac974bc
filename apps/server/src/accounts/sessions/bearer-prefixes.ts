/**
 * What the bearers of other callers begin with: agent credentials and machine tokens. A bearer that begins so is never
 * tried as a person's session, so no session's token may begin so either.
 */
export const AGENT_CREDENTIAL_PREFIX = 'ota_'
export const MACHINE_TOKEN_PREFIX = 'ot_tok_'
/** Those of agents that came through the hosted MCP endpoint. */
export const HOSTED_MCP_TOKEN_PREFIX = 'ota_oauth_'

export function hasReservedPrefix(bearer: string): boolean {
  return [AGENT_CREDENTIAL_PREFIX, MACHINE_TOKEN_PREFIX].some((prefix) => bearer.startsWith(prefix))
}
