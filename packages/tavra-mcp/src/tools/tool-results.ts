/**
 * What the tools may answer.
 *
 * Every object is closed, and none has room for a secret: a result with a member that isn't named here
 * never reaches the agent.
 */

import { OPAQUE_ID, VaultOperation as operations } from '@orvane-tavra/agent-broker'
import { z } from 'zod'

const text = z.string()
/**
 * The pattern comes from the broker package, so ids here follow its rule. The schema tests expect
 * 160 characters to pass and 161 to fail.
 */
export const opaqueId = text.regex(OPAQUE_ID)
/**
 * Takes whole numbers only: 1 passes, while 0 and 1.5 are refused.
 */
export const atLeastOne = z.int().min(1)

/**
 * The broker's list is imported under another name so that this schema can be exported as
 * VaultOperation.
 */
export const VaultOperation = z.enum(operations)
export const TargetType = z.enum(['item', 'vault'])

/**
 * The id needs at least one character that isn't white space: ' ' fails. The pattern has no
 * anchors, so blanks around other characters are allowed.
 */
export const Profile = z.strictObject({
  id: text.regex(/\S/),
  name: text.optional(),
  email: text.optional(),
  nickname: text.optional(),
})
export type Profile = z.infer<typeof Profile>

/**
 * Unlike the grant around it, `target` is a plain object schema: a stray member there is dropped
 * and the rest passes, while a stray member of the grant itself refuses the answer. A nullable
 * member such as expiresAt must be present, if only as null; the optional ones may be missing.
 */
export const SafeGrant = z.strictObject({
  id: opaqueId,
  target: z.object({ type: TargetType, id: opaqueId }),
  operations: z.array(VaultOperation),
  purpose: text,
  expiresAt: text.nullable(),
  maxUses: atLeastOne,
  usedCount: z.int().min(0),
  approvalMode: z.enum(['none', 'per_use']),
  /** What the owner's rules make of a use now. The hosted endpoint alone tells this and the two below. */
  effectiveMode: z.enum(['never', 'ask', 'allowed', 'unknown']).optional(),
  hasItemExceptions: z.boolean().optional(),
  itemExceptionsTruncated: z.boolean().optional(),
  status: z.enum(['active', 'revoked']),
  revision: atLeastOne,
  createdAt: text,
  updatedAt: text,
})
export type SafeGrant = z.infer<typeof SafeGrant>

// What receipts and audit events both tell about a use. Agents get the members in the order in which they stand here.
const madeUse = {
  agentId: opaqueId,
  runId: opaqueId,
  traceId: opaqueId,
  operation: VaultOperation,
  targetType: TargetType,
  targetId: opaqueId,
  purpose: text,
}
/**
 * These are nullable and not optional, so a record without an approval has to say so with null.
 * They stand apart from the members above because receipts and events each put their own status
 * between the two groups.
 */
const authority = {
  authorityRevision: text.nullable(),
  approvalId: opaqueId.nullable(),
  useOrdinal: atLeastOne.nullable(),
}

/**
 * The spreads put the shared members where they stand here, so moving one changes the order in
 * which agents see them. The status is one of three words, whereas an audit event's status is free
 * text.
 */
export const SafeReceipt = z.strictObject({
  id: opaqueId,
  grantId: opaqueId,
  grantRevision: atLeastOne,
  ...madeUse,
  status: z.enum(['succeeded', 'failed', 'denied']),
  ...authority,
  runtimeAdapterId: text.nullable(),
  plaintextDisclosed: z.boolean(),
  error: text.nullable(),
  createdAt: text,
})
export type SafeReceipt = z.infer<typeof SafeReceipt>

export const SafeAuditEvent = z.strictObject({
  id: opaqueId,
  grantId: opaqueId,
  ...madeUse,
  eventType: text,
  status: text,
  ...authority,
  receiptId: opaqueId.nullable(),
  createdAt: text,
})
export type SafeAuditEvent = z.infer<typeof SafeAuditEvent>

/**
 * The closed shape ends at inputSummary: its keys are texts, but its values may be anything and
 * pass unchecked.
 */
export const SafeApproval = z.strictObject({
  id: opaqueId,
  grantId: opaqueId,
  grantRevision: atLeastOne,
  runId: opaqueId,
  operation: VaultOperation,
  targetType: TargetType,
  targetId: opaqueId,
  purpose: text,
  inputSummary: z.record(text, z.unknown()),
  status: text,
  createdAt: text,
  decidedAt: text.nullable(),
})
export type SafeApproval = z.infer<typeof SafeApproval>

/**
 * The answer's sanitizer reuses the schema of `kind` and falls back to 'unknown' for a value it
 * doesn't list, so that word has to stay in the enum.
 */
export const UseOutput = z.strictObject({
  used: z.boolean(),
  kind: z.enum(['login', 'api_secret', 'unknown']),
  origin: text.optional(),
  service: text.optional(),
  status: text.optional(),
})
export type UseOutput = z.infer<typeof UseOutput>

export const ListAccessResult = z.strictObject({ grants: z.array(SafeGrant) })
export type ListAccessResult = z.infer<typeof ListAccessResult>

/**
 * The status picks the one shape that is checked. As both shapes are closed, a pending answer that
 * also carries a grantId is refused.
 */
export const RequestAccessResult = z.discriminatedUnion('status', [
  z.strictObject({ status: z.literal('pending'), requestId: opaqueId }),
  z.strictObject({ status: z.literal('already_granted'), grantId: opaqueId }),
])
export type RequestAccessResult = z.infer<typeof RequestAccessResult>

export const AccessRequestStatusResult = z.discriminatedUnion('status', [
  z.strictObject({ status: z.literal('pending') }),
  z.strictObject({ status: z.literal('approved'), grantId: opaqueId }),
  z.strictObject({ status: z.literal('denied') }),
  z.strictObject({ status: z.literal('expired') }),
])
export type AccessRequestStatusResult = z.infer<typeof AccessRequestStatusResult>

/**
 * A depth of 3 passes and 4 is refused. Where consent is required, the status is all that the
 * answer may hold.
 */
export const DelegateResult = z.discriminatedUnion('status', [
  z.strictObject({
    status: z.literal('delegated'),
    grant: SafeGrant,
    receiptId: opaqueId,
    parentGrantId: opaqueId,
    taskRunId: opaqueId,
    depth: z.int().min(1).max(3),
  }),
  z.strictObject({ status: z.literal('consent_required') }),
])
export type DelegateResult = z.infer<typeof DelegateResult>

export const UseCredentialResult = z.discriminatedUnion('status', [
  z.strictObject({
    status: z.literal('awaiting_approval'),
    operationHandle: opaqueId,
    handleExpiresAt: text,
    approval: SafeApproval,
  }),
  z.strictObject({ status: z.literal('succeeded'), output: UseOutput, receipt: SafeReceipt }),
])
export type UseCredentialResult = z.infer<typeof UseCredentialResult>
export type WaitingUse = Extract<UseCredentialResult, { status: 'awaiting_approval' }>

/**
 * Whether the agent waits for the owner's approval, and not for the owner's browser. Then no approval is open, and the
 * answer shows the operation in its place.
 */
export function waitsForOwner(answer: UseCredentialResult): answer is WaitingUse {
  // With approval 'approval-1' and handle 'operation-1' this is true. With 'operation-1' in both
  // places it is false, although the status is the same, and the agent is told to call again soon.
  return answer.status === 'awaiting_approval' && answer.approval.id !== answer.operationHandle
}

export const RecentActivityResult = z.strictObject({
  auditEvents: z.array(SafeAuditEvent),
  executionReceipts: z.array(SafeReceipt),
})
export type RecentActivityResult = z.infer<typeof RecentActivityResult>

/**
 * The literal leaves no way to answer with false: a service that can't revoke has to throw.
 */
export const RevokeAccessResult = z.strictObject({ revoked: z.literal(true), grant: SafeGrant })
export type RevokeAccessResult = z.infer<typeof RevokeAccessResult>

/**
 * Each member is required here, though a service may return the status alone; what it leaves out
 * reaches the agent as null.
 */
export const CloudTicketStatusResult = z.strictObject({
  status: z.enum(['active', 'expired', 'revoked', 'unknown']),
  expiresAt: text.nullable(),
  relayHost: text.nullable(),
  stopAllAdvanced: z.boolean().nullable(),
})
export type CloudTicketStatusResult = z.infer<typeof CloudTicketStatusResult>
