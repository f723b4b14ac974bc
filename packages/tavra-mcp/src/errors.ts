/** The codes with which agents, and the programs between them and the vault, tell failures apart. */
export type McpErrorCode =
  // The hosted endpoint's refusals: `hosted-refusals.ts` holds their texts.
  | 'ACCESS_DENIED'
  | 'REQUEST_PENDING'
  | 'REQUEST_EXPIRED'
  | 'GRANT_EXPIRED'
  | 'GRANT_EXHAUSTED'
  | 'GRANT_REVOKED'
  | 'PASSPORT_NEVER'
  | 'HOST_NOT_ALLOWED'
  | 'OPERATION_EXPIRED'
  | 'NO_MATCHING_TAB'
  | 'SPEND_CAP_REACHED'
  // The hosted endpoint and access requests.
  | 'RATE_LIMITED'
  | 'USE_FAILED'
  // Whoever reads an agent's arguments.
  | 'INVALID_INPUT'
  // The tool server.
  | 'CANCELLED'
  // The tools beside an unlocked vault.
  | 'AUTH_REQUIRED'
  | 'AUTH_CONTEXT_INVALID'
  | 'VAULT_LOCKED'
  | 'PROFILE_UNAVAILABLE'
  | 'WEBMCP_UNAVAILABLE'
  | 'REQUEST_ACCESS_UNAVAILABLE'
  | 'REQUEST_INVALID'
  | 'GRANT_UNAVAILABLE'
  | 'USE_NOT_GRANTED'
  | 'IDEMPOTENCY_CONFLICT'
  | 'HANDLE_UNAVAILABLE'
  | 'HANDLE_IN_USE'
  | 'HANDLE_CONTEXT_CHANGED'
  | 'EXECUTION_INVALID'
  | 'EXECUTION_FAILED'
  | 'DIODE_VIOLATION'
  | 'DENIED'
  // The bridge from an agent's computer to the unlocked vault.
  | 'USE_RESULT_UNKNOWN'
  | 'AGENT_ID_DENIED'
  | 'BRIDGE_UNAVAILABLE'
  | 'BRIDGE_TIMEOUT'
  | 'BRIDGE_METHOD_DENIED'
  | 'BRIDGE_PROTOCOL_ERROR'
  | 'BRIDGE_RESULT_INVALID'
  | 'BRIDGE_RESULT_TOO_LARGE'
  | 'TAVRA_MCP_BRIDGE_ERROR'

/** A failure whose code and message reach the agent as they are, so neither ever holds a secret. */
export class OrvaneTavraMcpError extends Error {
  override readonly name = 'OrvaneTavraMcpError'
  /** One of the codes above, or one that only the program at the other end of the bridge knows. */
  readonly code: string

  constructor(code: McpErrorCode, message: string) {
    super(message)
    this.code = code
  }
}

/** What an agent reads when the answer to a credential use was lost: the credential may have been used. */
export const USE_RESULT_UNKNOWN =
  'Orvane Tavra lost the credential-use result. Check tavra_recent_activity before retrying so a completed use is not repeated.'
