/**
 * What the owner approves: one operation of one run under one revision of a grant.
 *
 * The owner reads a summary of the operation's input, and the approval is tied to that summary by its digest. Secrets
 * are named in it and nothing more: their values reach neither the owner's screen nor the server, not even as a digest.
 */
import type { TrustedExecutionContext } from './execution-context.ts'
import { isPlainObject } from './field-checks.ts'
import type { ExecutionTarget } from './grant-attempts.ts'
import { normalizePurpose } from './grants.ts'
import { approvalInputDigest } from './input-digest.ts'
import type { AccessGrant, ApprovalBinding, Destination, VaultOperation } from './records.ts'
import { approvalIsFor, useUnder } from './use-rules.ts'

/** The fields of an item whose new values the owner may read before approving an edit. */
export const PUBLIC_EDIT_FIELDS: readonly string[] = ['title', 'url', 'username', 'service', 'endpoint']

type OperationInput = Record<string, unknown>

interface BoundOperation {
  grant: AccessGrant
  context: TrustedExecutionContext
  operation: VaultOperation
  target: ExecutionTarget
  purpose: string
  input?: OperationInput
  destination?: Destination | null
}

export async function approvalBinding(bound: BoundOperation): Promise<ApprovalBinding> {
  const { grant, context, operation, target, purpose, input, destination } = bound
  const inputSummary = approvalInputSummary(operation, input, destination)
  const { agentId, runId } = context
  return {
    ...useUnder(grant, { runId, operation, targetType: target.type, targetId: target.id, inputSummary }),
    agentId,
    purpose: normalizePurpose(purpose),
    inputDigest: await approvalInputDigest(inputSummary),
  }
}

/** Like `approvalIsFor`, for records that nobody has checked. */
export function approvalMatchesBinding(approval: unknown, binding: unknown): boolean {
  if (!isPlainObject(approval) || !isPlainObject(binding) || binding.inputDigest === undefined) return false
  return approvalIsFor(approval, { ...binding, inputSummary: binding.inputSummary ?? {} } as ApprovalBinding)
}

/** Returns what the owner reads about an operation's input. */
export function approvalInputSummary(
  operation: VaultOperation,
  input: OperationInput = {},
  destination: Destination | null = null,
): Record<string, unknown> {
  if (operation === 'SHARE') {
    return {
      recipientUserId: textOf(input.recipientUserId),
      expectedRecipientKeyId: textOf(input.expectedRecipientKeyId),
    }
  }
  if (operation === 'EDIT') {
    const patch = patchOf(input)
    const publicFields = PUBLIC_EDIT_FIELDS.filter((field) => Object.hasOwn(patch, field))
    return {
      fields: Object.keys(patch).sort(),
      publicValues: Object.fromEntries(publicFields.map((field) => [field, textOf(patch[field])])),
    }
  }
  // An approval names the one place that the secret may go to.
  if (operation === 'USE' && destination) return { destination: { type: destination.type, value: destination.value } }
  return {}
}

/** Returns the new values of an edit that count as secret, so that they can be blanked wherever the result is kept. */
export function editSecretValues(input: OperationInput = {}): string[] {
  return Object.entries(patchOf(input))
    .filter(([field]) => !PUBLIC_EDIT_FIELDS.includes(field))
    .map(([, value]) => value)
    .filter((value) => typeof value === 'string' && value !== '') as string[]
}

function patchOf({ patch }: OperationInput): Record<string, unknown> {
  return isPlainObject(patch) ? patch : {}
}

function textOf(value: unknown): string {
  return String(value ?? '')
}
