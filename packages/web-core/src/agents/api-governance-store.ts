import {
  type AccessGrant,
  type ApprovalBinding,
  approvalMatchesBinding,
  type ExecutionReceipt,
  type GovernanceStore,
  STALE,
  type UseReservation,
  type UseReservationRequest,
  type VaultApproval,
  type VaultAuditEvent,
} from '@orvane-tavra/agent-broker'
import type { OrvaneTavraApi } from '../api/index.ts'
import { reservationAnswer } from './reservation-answer.ts'

export interface GovernanceStoreOptions {
  /** Names new approvals. */
  idFactory?: () => string
  clock?: () => Date
}

/**
 * Keeps the records of agents on the vault server, with the owner's own session. Each step of a use is a call of its own.
 * Servers can turn this older way off.
 */
export class ApiGovernanceStore implements GovernanceStore {
  readonly #api: OrvaneTavraApi
  readonly #newId: () => string
  readonly #clock: () => Date

  constructor(
    api: OrvaneTavraApi,
    { idFactory = () => crypto.randomUUID(), clock = () => new Date() }: GovernanceStoreOptions = {},
  ) {
    this.#api = api
    this.#newId = idFactory
    this.#clock = clock
  }

  async getGrant(grantId: string): Promise<AccessGrant | null> {
    const grant = await this.#api.getAgentGrant(grantId)
    return grant?.categoryApprovalRequired ? { ...grant, approvalMode: 'per_use' } : grant
  }

  /** The server finds the approval of this use by what it binds. */
  reserveUse(request: UseReservationRequest): Promise<UseReservation> {
    const { grantId, inputDigest, expectedRevision, agentId, runId, operation, target, purpose } = request
    return reservationAnswer(
      this.#api.reserveAgentGrantUse(grantId, {
        inputDigest: inputDigest || undefined,
        expectedRevision,
        agentId,
        runId,
        operation,
        targetType: target.type,
        targetId: target.id,
        targetVaultId: target.vaultId || null,
        purpose,
      }),
    )
  }

  async findApproval(binding: ApprovalBinding): Promise<VaultApproval | null> {
    const approvals = await this.#api.listApprovalsOfRun(binding.grantId, binding.runId)
    const asked = approvals.find((approval) => approvalMatchesBinding(approval, binding))
    // What the server has withdrawn by itself is no answer, and may be asked again.
    return asked && asked.decidedBy !== STALE ? asked : null
  }

  /** Asks the owner, but only once for the same use: whatever the first answer was, it is returned again. */
  async requestApproval(binding: ApprovalBinding): Promise<VaultApproval> {
    const asked = await this.findApproval(binding)
    if (asked) return asked
    const { record } = await this.#api.requestAgentApproval({
      kind: 'vaultApproval',
      id: this.#newId(),
      ...binding,
      status: 'pending',
      createdAt: this.#clock().toISOString(),
      decidedAt: null,
      consumedAt: null,
      decidedBy: null,
    })
    return record
  }

  async consumeApproval(approvalId: string): Promise<VaultApproval> {
    return (await this.#api.consumeAgentApproval(approvalId)).record
  }

  async appendAudit(event: VaultAuditEvent): Promise<VaultAuditEvent> {
    return (await this.#api.appendAgentAudit(event)).record
  }

  /** What a page said about a failure stays here: it can hold the username, or a part of the password. */
  async saveReceipt(receipt: ExecutionReceipt): Promise<ExecutionReceipt> {
    const error = receipt.error === null ? null : 'credential operation failed'
    return (await this.#api.saveAgentReceipt({ ...receipt, error })).record
  }
}
