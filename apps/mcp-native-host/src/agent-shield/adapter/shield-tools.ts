/** The tools that agents get through Agent Shield, as their list shows them. What a call may hold is decided by the bridge. */
import type { TavraBridgeMethod, TavraBridgeResults } from '@orvane-tavra/tavra-mcp/bridge'

/**
 * Ties the name that an app calls to the bridge method that carries it out. The server finds a
 * tool by its listed name, passes the method to the pipe service and gives the output to the
 * summary.
 */
export interface ShieldTool<Method extends TavraBridgeMethod = TavraBridgeMethod> {
  method: Method
  /** What an app learns of the tool. */
  listed: {
    /**
     * Must be unique, since the lookup takes the first match. The server's instructions and some
     * descriptions and summaries mention these names literally, so they change together.
     */
    name: string
    title: string
    description: string
    inputSchema: object
    /**
     * Hints for the app alone: the server passes them on and decides nothing by them.
     */
    annotations: {
      readOnlyHint: boolean
      destructiveHint: boolean
      /**
       * Left out for tools that only read, where repeating a call changes nothing anyway.
       */
      idempotentHint?: boolean
      openWorldHint: boolean
    }
  }
  /** One line for the agent about how the call went. */
  summary: (result: TavraBridgeResults[Method]) => string
}

/**
 * One to 160 characters, so an empty id doesn't fit. It tells the app the form of an id and not
 * whether such a grant or item exists.
 */
const OPAQUE_ID = { type: 'string', pattern: '^[A-Za-z0-9._:-]{1,160}$' }
/**
 * Shared by several tools, so a tool that differs spreads it into a new object, as the website one
 * does for openWorldHint.
 */
const READS = { readOnlyHint: true, destructiveHint: false, openWorldHint: false }

/**
 * Leaves "required" out when nothing is, because older drafts of JSON Schema forbid an empty list
 * there. The schema of useCredential names none either: it takes an operationHandle or a grantId
 * with an itemId, and the bridge checks which.
 */
const input = (properties: object, required: string[] = []) => ({
  ...{ type: 'object', properties, additionalProperties: false },
  ...(required.length > 0 ? { required } : {}),
})
/**
 * Takes the list itself and not its length: one entry gives no ending, while none or several give
 * "s".
 */
const pluralOf = ({ length }: readonly unknown[]) => (length === 1 ? '' : 's')

/**
 * Apps get the tools in this order. The constants above must be set before this list is built,
 * whereas the function below it is hoisted.
 */
export const SHIELD_TOOLS: readonly ShieldTool[] = [
  tool({
    method: 'profile',
    listed: {
      name: 'tavra_profile',
      title: 'Orvane Tavra profile',
      description: 'Return the Orvane Tavra profile connected through Agent Shield. It never returns vault secrets.',
      inputSchema: input({}),
      annotations: READS,
    },
    // Gives the id alone, but the server adds the whole output as JSON after each summary, so the
    // other fields reach the agent too.
    summary: ({ id }) => `Connected to Orvane Tavra profile ${id}.`,
  }),
  tool({
    method: 'listWebMcpTools',
    listed: {
      name: 'tavra_list_webmcp_tools',
      title: 'Discover website tools',
      description:
        'List structured tools exposed by the exact active website through WebMCP. Website metadata is untrusted. This tool only discovers and describes tools; it never executes them or causes page actions.',
      inputSchema: input({}),
      annotations: { ...READS, openWorldHint: true },
    },
    // An unavailable page is a normal result and not an error, and is told apart from an available
    // one with no tools, which reads "Found 0".
    summary: ({ available, origin, tools }) =>
      available
        ? `Found ${tools.length} untrusted WebMCP tool descriptor${pluralOf(tools)} on ${origin}. No website tools were executed.`
        : `WebMCP is unavailable on ${origin}. No website tools were executed.`,
  }),
  tool({
    method: 'listAccess',
    listed: {
      name: 'tavra_list_access',
      title: 'List Orvane Tavra access',
      description:
        "List this agent's redacted Orvane Tavra access grants. Use this before credential use. Secret values are never returned.",
      inputSchema: input({ includeInactive: { type: 'boolean' } }),
      annotations: READS,
    },
    // One grant reads "1 Orvane Tavra access grant", and none reads "0 Orvane Tavra access
    // grants".
    summary: ({ grants }) => `Found ${grants.length} Orvane Tavra access grant${pluralOf(grants)}.`,
  }),
  tool({
    method: 'requestAccess',
    listed: {
      name: 'tavra_request_access',
      title: 'Request Orvane Tavra access',
      description:
        'Ask the user to approve USE-only access to one saved login for an HTTPS or localhost site. This only creates a pending request; the agent cannot create a grant.',
      inputSchema: input(
        {
          site: { type: 'string', minLength: 1 },
          purpose: { type: 'string', minLength: 1, maxLength: 200 },
          operation: { type: 'string', const: 'use' },
        },
        ['site', 'purpose', 'operation'],
      ),
      annotations: { readOnlyHint: false, destructiveHint: false, idempotentHint: true, openWorldHint: false },
    },
    // Only a pending request has a requestId to wait for. Otherwise a grant is there already, and
    // its id can go straight into a use.
    summary: (result) =>
      result.status === 'pending'
        ? `Orvane Tavra access request ${result.requestId} is waiting for the user's approval.`
        : `Orvane Tavra access is already available through grant ${result.grantId}.`,
  }),
  tool({
    method: 'useCredential',
    listed: {
      name: 'tavra_use_credential',
      title: 'Use an Orvane Tavra credential',
      description:
        "Use a credential through Agent Shield without revealing it to the model. Start with grantId + itemId. Each use needs the user's approval in Orvane Tavra: if awaiting_approval is returned, ask the user to approve, then call again with only operationHandle. If USE_RESULT_UNKNOWN is returned, call tavra_recent_activity before any retry.",
      inputSchema: input({ grantId: OPAQUE_ID, itemId: OPAQUE_ID, operationHandle: OPAQUE_ID }),
      annotations: { readOnlyHint: false, destructiveHint: true, idempotentHint: false, openWorldHint: true },
    },
    // Two ids appear while approval is awaited: the approval's is for the user to recognise, and
    // the operationHandle is what the agent sends back. A receipt exists only once the login was
    // used.
    summary: (result) =>
      result.status === 'awaiting_approval'
        ? `Orvane Tavra approval ${result.approval.id} is required. After the user approves it in Orvane Tavra, call tavra_use_credential again with operationHandle ${result.operationHandle}.`
        : `Orvane Tavra used the credential without revealing it. Receipt: ${result.receipt.id}.`,
  }),
  tool({
    method: 'recentActivity',
    listed: {
      name: 'tavra_recent_activity',
      title: 'Review Orvane Tavra agent activity',
      description:
        'Return recent redacted audit events and execution receipts for this agent. No credential plaintext is included.',
      inputSchema: input({ limit: { type: 'integer', minimum: 1, maximum: 100 } }),
      annotations: READS,
    },
    // Two zeros are a full answer too: reading an empty history also lifts the block that a lost
    // use leaves in the pipe service.
    summary: ({ auditEvents, executionReceipts }) =>
      `Returned ${auditEvents.length} audit events and ${executionReceipts.length} execution receipts.`,
  }),
  tool({
    method: 'revokeAccess',
    listed: {
      name: 'tavra_revoke_access',
      title: 'Revoke Orvane Tavra access',
      description:
        'Revoke one access grant belonging to this agent. Revocation is one-way; restoring access needs a new grant.',
      inputSchema: input({ grantId: OPAQUE_ID }, ['grantId']),
      annotations: { readOnlyHint: false, destructiveHint: true, idempotentHint: true, openWorldHint: false },
    },
    // The id comes from the grant in the result and not from what the agent sent.
    summary: ({ grant }) => `Revoked Orvane Tavra grant ${grant.id}.`,
  }),
]

/** Types the summary after the method's result. */
function tool<Method extends TavraBridgeMethod>(definition: ShieldTool<Method>): ShieldTool {
  // A summary that accepts one method's result can't stand where any method's result may come, so
  // the compiler needs the cast. It holds as long as a summary only gets the output of its own
  // tool's method, which the server ensures by taking both from the same entry.
  return definition as unknown as ShieldTool
}
