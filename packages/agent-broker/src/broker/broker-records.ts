/**
 * What the broker writes down about an attempt, and what it tells the agent about an approval.
 *
 * Every record is one that the vault server accepts, since a use whose receipt is refused would stay without a result.
 * Secrets are therefore blanked only in the texts of the runtime. The ids, the purpose and the other words of a record were
 * there before the secret was opened: one that happened to hold the same letters would be spoilt by that, and would tell
 * the agent that it has guessed a password.
 */
import type { TrustedExecutionContext } from '../execution-context.ts'
import { isOpaqueId } from '../field-checks.ts'
import type { ExecutionTarget } from '../grant-attempts.ts'
import { isVaultOperation } from '../grants.ts'
import type {
  AccessGrant,
  AuditEventType,
  AuditStatus,
  ExecutionReceipt,
  VaultApproval,
  VaultAuditEvent,
  VaultOperation,
} from '../records.ts'
import { redactForPersistence } from '../redaction.ts'
import { safeText } from '../safe-text.ts'

/** What is known of an attempt. The last three are missing until it has come so far. */
export interface RecordedAttempt {
  grant: AccessGrant
  context: TrustedExecutionContext
  operation: VaultOperation
  target: ExecutionTarget
  authorityRevision?: string
  approvalId?: string
  useOrdinal?: number
}

/** Each record has an id and a time of its own. */
interface Stamp {
  id: string
  createdAt: string
}

export interface AuditedStep {
  eventType: AuditEventType
  status: AuditStatus
  receiptId?: string
}

type UseResult =
  { status: 'succeeded'; runtimeAdapterId: string; plaintextDisclosed: boolean } | { status: 'failed'; error: string }

/** The receipt of a use that was counted. */
export type ResultReceipt = ExecutionReceipt & Pick<UseResult, 'status'>

/** What the agent is told about an approval. */
export type AgentApproval = Pick<
  VaultApproval,
  | 'id'
  | 'grantId'
  | 'grantRevision'
  | 'runId'
  | 'operation'
  | 'targetType'
  | 'targetId'
  | 'purpose'
  | 'inputSummary'
  | 'status'
  | 'createdAt'
  | 'decidedAt'
>

export function auditEvent(attempt: RecordedAttempt, step: AuditedStep, stamp: Stamp): VaultAuditEvent {
  const { eventType, status, receiptId = null } = step
  return { kind: 'vaultAuditEvent', ...sharedFields(attempt), eventType, status, receiptId, ...stamp }
}

export function executionReceipt(attempt: RecordedAttempt, result: UseResult, stamp: Stamp): ResultReceipt {
  const hasSucceeded = result.status === 'succeeded'
  return {
    kind: 'vaultExecutionReceipt',
    ...sharedFields(attempt),
    grantRevision: attempt.grant.revision,
    status: result.status,
    runtimeAdapterId: hasSucceeded ? recordableId(result.runtimeAdapterId, 'unknown') : null,
    plaintextDisclosed: hasSucceeded && result.plaintextDisclosed,
    error: hasSucceeded ? null : result.error,
    ...stamp,
  }
}

export function safeApproval(approval: VaultApproval): AgentApproval {
  return {
    id: approval.id,
    grantId: approval.grantId,
    grantRevision: approval.grantRevision,
    runId: approval.runId,
    operation: approval.operation,
    targetType: approval.targetType,
    targetId: approval.targetId,
    purpose: approval.purpose,
    inputSummary: approval.inputSummary ?? {},
    status: approval.status,
    createdAt: approval.createdAt,
    decidedAt: approval.decidedAt ?? null,
  }
}

/** A refused attempt can name anything as its operation and target, even a credential. */
function sharedFields({ grant, context, operation, target, ...progress }: RecordedAttempt) {
  return {
    version: 1,
    grantId: grant.id,
    ownerUserId: grant.ownerUserId,
    agentId: context.agentId,
    actorId: context.actorId,
    runId: context.runId,
    traceId: context.traceId,
    operation: isVaultOperation(operation) ? operation : 'USE',
    targetType: target?.type === 'vault' ? 'vault' : 'item',
    targetId: recordableId(target?.id, 'invalid-target'),
    purpose: redactForPersistence(grant.purpose),
    authorityRevision: progress.authorityRevision === undefined ? null : safeText(progress.authorityRevision),
    approvalId: progress.approvalId ?? null,
    useOrdinal: progress.useOrdinal ?? null,
  } as const
}

function recordableId(id: unknown, otherwise: string): string {
  const redacted = redactForPersistence(id)
  return isOpaqueId(redacted) ? redacted : otherwise
}
