import {
  type AccessGrant,
  AGENT_USE_ERROR_CODES,
  type AgentUseErrorCode,
  type ApprovalBinding,
  type ExecutionReceipt,
  type GovernanceStore,
  type UseReservation,
  type UseReservationRequest,
  type VaultApproval,
  type VaultAuditEvent,
} from '@orvane-tavra/agent-broker'
import type { OrvaneTavraApi } from '../api/index.ts'
import { ApiGovernanceStore, type GovernanceStoreOptions } from './api-governance-store.ts'
import { reservationAnswer } from './reservation-answer.ts'

const MAX_AUTHORITY_REVISION_LENGTH = 120

/**
 * Keeps the records of agents on the vault server, with an agent's own credential.
 *
 * One call makes a whole use: the server checks it, consumes its approval, counts it and writes it to the log. It returns
 * a handle, with which the result is reported once.
 */
export class AgentCredentialGovernanceStore implements GovernanceStore {
  readonly #api: OrvaneTavraApi
  readonly #approvals: ApiGovernanceStore
  /** The handles of uses whose result hasn't been reported yet. */
  readonly #handles = new Map<string, string>()

  /** `api` sends the agent's credential as its token. */
  constructor(api: OrvaneTavraApi, options?: GovernanceStoreOptions) {
    this.#api = api
    this.#approvals = new ApiGovernanceStore(api, options)
  }

  /** The server already tells the agent whether the owner is asked before each use. */
  getGrant(grantId: string): Promise<AccessGrant | null> {
    return this.#api.getAgentGrant(grantId)
  }

  async reserveUse(request: UseReservationRequest): Promise<UseReservation> {
    const { grantId, expectedRevision, runId, traceId, actorId, operation, target, purpose } = request
    const { approvalId, destination } = request
    const use = await reservationAnswer(
      this.#api.useAgentGrant({
        version: 1,
        grantId,
        expectedRevision,
        runId,
        traceId: traceId || undefined,
        actorId: actorId || undefined,
        // The server refuses every other operation.
        operation: operation as 'USE',
        targetType: target.type,
        targetId: target.id,
        targetVaultId: target.vaultId || null,
        purpose,
        approvalId: approvalId || undefined,
        destination: destination ? { type: destination.type, value: destination.value } : undefined,
      }),
    )
    const { grant, useOrdinal, approvalConsumed, handle } = use
    this.#handles.set(useKey(grantId, useOrdinal), handle)
    return { grant, useOrdinal, approvalConsumed }
  }

  findApproval(binding: ApprovalBinding): Promise<VaultApproval | null> {
    return this.#approvals.findApproval(binding)
  }

  requestApproval(binding: ApprovalBinding): Promise<VaultApproval> {
    return this.#approvals.requestApproval(binding)
  }

  async consumeApproval(): Promise<never> {
    throw new Error('approval is consumed by the use itself')
  }

  /** Only the server writes to the log here. */
  async appendAudit(event: VaultAuditEvent): Promise<VaultAuditEvent> {
    return event
  }

  /** Reports the result of a use. The server writes the receipt. */
  async saveReceipt(result: ExecutionReceipt): Promise<ExecutionReceipt> {
    const { grantId, useOrdinal, status, runtimeAdapterId, authorityRevision, errorCode } = result
    const key = useKey(grantId, useOrdinal)
    const handle = this.#handles.get(key)
    if (!handle) throw new Error('no use is waiting for this result')
    // Taken away before anything is sent, so that no result is reported twice.
    this.#handles.delete(key)

    const hasFailed = status !== 'succeeded'
    const { receipt } = await this.#api.reportAgentUseResult(handle, {
      version: 1,
      status: hasFailed ? 'failed' : 'succeeded',
      runtimeAdapterId: runtimeAdapterId || undefined,
      authorityRevision: authorityRevision
        ? String(authorityRevision).slice(0, MAX_AUTHORITY_REVISION_LENGTH)
        : undefined,
      errorCode: hasFailed ? knownErrorCode(errorCode) : undefined,
    })
    return receipt
  }
}

function useKey(grantId: string, useOrdinal: number | null): string {
  return `${grantId}#${useOrdinal}`
}

function knownErrorCode(code: unknown): AgentUseErrorCode {
  return AGENT_USE_ERROR_CODES.find((known) => known === code) ?? 'other'
}
