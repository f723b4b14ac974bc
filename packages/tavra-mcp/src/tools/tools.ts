/** The tools, in the order in which clients list them. Each calls one method of the tool service. */

import type { z } from 'zod'
import { OrvaneTavraMcpError } from '../errors.ts'
import {
  AccessRequestStatusInput,
  CloudTicketStatusInput,
  DelegateInput,
  ListAccessInput,
  NoInput,
  RecentActivityInput,
  RequestAccessInput,
  RevokeAccessInput,
  UseCredentialInput,
} from './tool-inputs.ts'
import {
  AccessRequestStatusResult,
  CloudTicketStatusResult,
  DelegateResult,
  ListAccessResult,
  Profile,
  RecentActivityResult,
  RequestAccessResult,
  RevokeAccessResult,
  UseCredentialResult,
  waitsForOwner,
} from './tool-results.ts'
import type { ToolService } from './tool-service.ts'

/**
 * Handed to `answer` as its third argument, apart from what the client wrote in the input. Of the
 * tools below only `useCredential` takes it, because there a call that is repeated or abandoned
 * costs a use.
 */
export interface ToolCall {
  /** The same for a repeated call, such as a retry of the client. */
  requestKey: string
  /** Aborted once the client has cancelled the call or gone away. */
  signal: AbortSignal
}

/**
 * Ties the two schemas of a tool to its functions: `answer` receives what `input` infers and has
 * to return what `result` infers, and `summary` reads that same result. The defaults of the type
 * parameters give the loose form in which `TOOLS` holds tools with different schemas.
 */
export interface Tool<Input extends z.ZodType = z.ZodType, Result extends z.ZodType = z.ZodType> {
  name: string
  title: string
  description: string
  /**
   * Hints for clients, which enforce nothing here. Under MCP a missing `idempotentHint` counts as
   * false, and it matters only for a tool that isn't read-only.
   */
  annotations: {
    readOnlyHint: boolean
    destructiveHint: boolean
    idempotentHint?: boolean
    openWorldHint: boolean
  }
  /** What clients learn beside it. */
  meta?: Record<string, unknown>
  input: Input
  result: Result
  /** The method without which a service doesn't offer the tool. */
  needs?: keyof ToolService
  /**
   * `z.infer` is the type after parsing, so the arguments of a client have to go through `input`
   * before they are passed here.
   */
  answer: (service: ToolService, input: z.infer<Input>, call: ToolCall) => z.infer<Result> | Promise<z.infer<Result>>
  /** One sentence for clients that read no structured content. */
  summary: (result: z.infer<Result>) => string
}

/**
 * Shared by the tools that only look something up. `cloudTicketStatus` spreads it to add a hint,
 * so a change here reaches that tool too.
 */
const READS = { readOnlyHint: true, destructiveHint: false, openWorldHint: false }

/**
 * `tool` stands at the end of the module and can be called here only because function declarations
 * are hoisted. As a `const` it would throw while the module loads.
 */
const profile = tool({
  name: 'tavra_profile',
  title: 'Orvane Tavra profile',
  description:
    'Return the authenticated Orvane Tavra profile represented by this connection. Use it to identify which Tavra account is connected. It never returns vault secrets.',
  annotations: READS,
  meta: { 'openai/profile': true },
  input: NoInput,
  result: Profile,
  answer: (service) => service.profile(),
  // Whatever the result holds lands in the text as JSON, where the other tools give a sentence. A
  // field added to the profile result shows up here without a further change.
  summary: (result) => JSON.stringify(result),
})

const listAccess = tool({
  name: 'tavra_list_access',
  title: 'List Orvane Tavra access',
  description:
    "List this connected agent's redacted Orvane Tavra access grants. Use this before credential use to find the bounded grant. Secret values are never returned.",
  annotations: READS,
  input: ListAccessInput,
  result: ListAccessResult,
  answer: (service, input) => service.listAccess(input),
  // One grant gives "1 Orvane Tavra access grant", while none gives "0 Orvane Tavra access
  // grants".
  summary: ({ grants }) => `Found ${grants.length} Orvane Tavra access grant${grants.length === 1 ? '' : 's'}.`,
})

const requestAccess = tool({
  name: 'tavra_request_access',
  title: 'Request Orvane Tavra access',
  description:
    'Ask the account owner to approve USE-only access to one saved login for an HTTPS or localhost site. This creates only a pending request; the agent cannot create a grant. Then check tavra_access_request_status.',
  annotations: { readOnlyHint: false, destructiveHint: false, idempotentHint: true, openWorldHint: false },
  input: RequestAccessInput,
  result: RequestAccessResult,
  answer: (service, input) => service.requestAccess(input),
  // Any status other than `pending` is read as a grant that exists already, so the text names
  // `grantId` instead of `requestId`. A further status would need a branch of its own.
  summary: (result) =>
    result.status === 'pending'
      ? `Orvane Tavra access request ${result.requestId} is waiting for the account owner's approval. Ask the account owner to open Orvane Tavra and approve it.`
      : `Orvane Tavra access is already available through grant ${result.grantId}.`,
})

const accessRequestStatus = tool({
  name: 'tavra_access_request_status',
  title: 'Check an Orvane Tavra access request',
  description:
    'Check an access request made with tavra_request_access: pending, approved (with the grantId to use), denied or expired. It never returns a secret.',
  annotations: READS,
  input: AccessRequestStatusInput,
  result: AccessRequestStatusResult,
  needs: 'accessRequestStatus',
  // The `!` rests on `needs` just above: the tool is offered only by a service with this method.
  // Both have to name the same method, or the call could fail on undefined.
  answer: (service, input) => service.accessRequestStatus!(input),
  // Each text tells the client its next step. Only an approved request names a `grantId`, which
  // leads on to tavra_use_credential. The last line covers the outcomes with nothing left to do:
  // `denied` gives "This access request is denied."
  summary(result) {
    if (result.status === 'approved') {
      return `The account owner approved this request. Use grantId ${result.grantId} with tavra_use_credential.`
    }
    if (result.status === 'pending') {
      return 'The account owner has not answered yet. Ask the account owner to open Orvane Tavra and approve it.'
    }
    return `This access request is ${result.status}.`
  },
})

const delegate = tool({
  name: 'tavra.delegate',
  title: 'Delegate Orvane Tavra access',
  description:
    'Delegate one of your access grants to an already enrolled sub-agent for one task run. Call tavra_list_access just before: expectedRevision is the revision of the grant there, and every use changes it. The child grant can only narrow what is left of the parent: its remaining uses, expiry, targets, sites and operations. Its expiry defaults to at most one hour, and delegation goes three levels deep at most. Narrowing needs no new consent. On consent_required, ask the account owner to approve new access in Orvane Tavra through the existing access and consent flow, then use that new root grant. Never ask for secrets in chat.',
  annotations: { readOnlyHint: false, destructiveHint: false, idempotentHint: false, openWorldHint: false },
  input: DelegateInput,
  result: DelegateResult,
  needs: 'delegate',
  answer: (service, input) => service.delegate!(input),
  // A need for consent is an ordinary result, not an error. It has no receipt to name, so it has
  // to be told apart before `receiptId` is read.
  summary: (result) =>
    result.status === 'consent_required'
      ? 'Owner consent is required. Ask the owner to approve new access in Orvane Tavra; no child grant was created.'
      : `Delegated task-scoped access. Receipt: ${result.receiptId}.`,
})

const useCredential = tool({
  name: 'tavra_use_credential',
  title: 'Use an Orvane Tavra credential',
  description:
    'Use a saved credential through the governed USE-only broker, which never reveals it to you. Start with grantId (and itemId for a vault grant), or with the requestId of an approved access request. Add site when the grant is limited to hosts. When approval is required, call again with only operationHandle after the account owner approves in Orvane Tavra. A use consumes one of the bounded uses of the grant even if the downstream action later fails. When a login could not be filled in, start again with grantId: the operationHandle only repeats that error. After USE_RESULT_UNKNOWN, inspect tavra_recent_activity before retrying.',
  annotations: { readOnlyHint: false, destructiveHint: true, idempotentHint: false, openWorldHint: true },
  input: UseCredentialInput,
  result: UseCredentialResult,
  // The signal is looked at once, before the service is called, and isn't passed on. A client that
  // leaves later doesn't stop a use that has begun through this method.
  answer(service, input, { requestKey, signal }) {
    // Nobody would read the answer, and the use would be spent.
    if (signal.aborted) throw new OrvaneTavraMcpError('CANCELLED', 'Credential use was cancelled before execution')
    // The key comes after the spread, so it wins over a field of that name in the input. `{
    // grantId: 'grant-1' }` reaches the service as that grant together with the `requestKey` of
    // this call.
    return service.useCredential({ ...input, requestKey })
  },
  summary(result) {
    if (result.status === 'succeeded') {
      return `Orvane Tavra used the credential without revealing it. Receipt: ${result.receipt.id}.`
    }
    // What remains after `succeeded` is unfinished, and both texts send the client back with the
    // same `operationHandle`. They differ in who has to act first: the owner, who must approve, or
    // the browser, which must fill in the login.
    const { operationHandle, approval } = result
    return waitsForOwner(result)
      ? `Orvane Tavra approval ${approval.id} is required. After the user approves it in Orvane Tavra, call tavra_use_credential again with operationHandle ${operationHandle}.`
      : `The account owner has approved this use. It now waits for Orvane Tavra's browser to fill in the login. Call tavra_use_credential again in a few seconds with operationHandle ${operationHandle}.`
  },
})

const recentActivity = tool({
  name: 'tavra_recent_activity',
  title: 'Review Orvane Tavra agent activity',
  description:
    'Return recent redacted audit events and execution receipts for this connected agent. No credential plaintext is included.',
  annotations: READS,
  input: RecentActivityInput,
  result: RecentActivityResult,
  answer: (service, input) => service.recentActivity(input),
  // Gives only the lengths of the two lists. A client that reads text alone learns how many
  // entries there are, but not what they say.
  summary: ({ auditEvents, executionReceipts }) =>
    `Returned ${auditEvents.length} audit events and ${executionReceipts.length} execution receipts.`,
})

const revokeAccess = tool({
  name: 'tavra_revoke_access',
  title: 'Revoke Orvane Tavra access',
  description:
    'Revoke one access grant belonging to this connected agent. Revocation is intentionally one-way; restoring access requires a new grant.',
  annotations: { readOnlyHint: false, destructiveHint: true, idempotentHint: true, openWorldHint: false },
  input: RevokeAccessInput,
  result: RevokeAccessResult,
  answer: (service, input) => service.revokeAccess(input),
  // Takes the id from the grant that the service returned, not from the input.
  summary: ({ grant }) => `Revoked Orvane Tavra grant ${grant.id}.`,
})

const cloudTicketStatus = tool({
  name: 'tavra_cloud_ticket_status',
  title: 'Cloud ticket status',
  description:
    'Report whether a cloud ticket route on your own account is active, expired or revoked, when it expires, its relay host, and whether Stop all agents has been used since the route was created. It reports only facts that the server holds, and never returns the ticket, bearer, token, key or spend. A route that is not yours answers unknown.',
  annotations: { ...READS, idempotentHint: true },
  input: CloudTicketStatusInput,
  result: CloudTicketStatusResult,
  needs: 'cloudTicketStatus',
  async answer(service, input) {
    // Copied one by one: whatever else the service knows of a route stays there.
    const { status, expiresAt, relayHost, stopAllAdvanced } = await service.cloudTicketStatus!(input)
    // `??` turns undefined into null, since JSON drops undefined fields and the client would miss
    // the key. `{ status: 'unknown' }` becomes that status with three nulls. A `stopAllAdvanced`
    // of false stays false, which `||` would turn into null.
    return {
      status,
      expiresAt: expiresAt ?? null,
      relayHost: relayHost ?? null,
      stopAllAdvanced: stopAllAdvanced ?? null,
    }
  },
  // The status alone goes into the text; expiry, relay host and the stop flag are left to the
  // structured content.
  summary: ({ status }) => `Cloud ticket route is ${status}.`,
})

/**
 * The constants above aren't exported, so a tool reaches other modules only through this list. One
 * that is defined but not added here is never offered.
 */
export const TOOLS: readonly Tool[] = [
  profile,
  listAccess,
  requestAccess,
  accessRequestStatus,
  delegate,
  useCredential,
  recentActivity,
  revokeAccess,
  cloudTicketStatus,
]

/** Types what a tool takes and answers after its schemas. */
function tool<Input extends z.ZodType, Result extends z.ZodType>(definition: Tool<Input, Result>): Tool {
  // `answer` and `summary` take their arguments in the narrow types of one tool, so a `Tool<Input,
  // Result>` doesn't fit the general `Tool` and needs the cast. The definition has been checked
  // against its schemas by then; whoever calls it through `Tool` no longer has that check.
  return definition as unknown as Tool
}
