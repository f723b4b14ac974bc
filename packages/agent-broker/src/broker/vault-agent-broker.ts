/**
 * Decides and carries out what agents ask of the unlocked vault.
 *
 * Until the use is reserved, a refusal costs the agent nothing. A reserved use stays counted, and ends in one of three ways:
 * with a receipt of success, with one of failure, or with `UseResultUnknownError` when an answer was lost. The last must
 * never look like a failure, since the agent would then have the same thing done twice.
 */
import { approvalBinding } from '../approval-binding.ts'
import { assertTrustedExecutionContext, type TrustedExecutionContext } from '../execution-context.ts'
import { assertGrantCanAttempt, type ExecutionTarget, operationRequiresApproval } from '../grant-attempts.ts'
import type {
  AccessGrant,
  ApprovalBinding,
  Destination,
  ExecutionReceipt,
  VaultApproval,
  VaultOperation,
} from '../records.ts'
import { redactForPersistence } from '../redaction.ts'
import { safeText } from '../safe-text.ts'
import { BrokerDeniedError, BrokerExecutionError, UseResultUnknownError } from './broker-errors.ts'
import {
  type AgentApproval,
  type AuditedStep,
  auditEvent,
  executionReceipt,
  type RecordedAttempt,
  type ResultReceipt,
  safeApproval,
} from './broker-records.ts'
import { type OperationOutcome, operations } from './operations.ts'
import type { AuthorityAdapter, AuthorityRequest, CredentialRuntime, GovernanceStore, SecretResolver } from './parts.ts'
import { foreseenDestination } from './secret-destinations.ts'

export interface VaultAgentBrokerOptions {
  governance: GovernanceStore
  authority: AuthorityAdapter
  secretResolver: SecretResolver
  runtime: CredentialRuntime
  clock?: () => Date
  /** Names log entries and receipts. */
  idFactory?: () => string
}

export interface BrokerRequest {
  grantId: string
  operation: VaultOperation
  target: ExecutionTarget
  purpose: string
  context: TrustedExecutionContext
  /** `patch` for EDIT, `recipientUserId` and `expectedRecipientKeyId` for SHARE. */
  input?: Record<string, unknown>
}

export interface AwaitingApproval {
  status: 'awaiting_approval'
  approval: AgentApproval
}

export interface CarriedOut {
  status: 'succeeded'
  /** For REVEAL the secret itself. Every other output holds none. */
  output: unknown
  receipt: ExecutionReceipt
}

interface Approved {
  status: 'approved'
  approvalId: string
}

/** An attempt that its grant allows. */
interface AllowedAttempt extends RecordedAttempt {
  input: Record<string, unknown>
  destination: Destination | null
  binding: ApprovalBinding
}

/** An attempt whose use was counted. */
interface ReservedUse extends AllowedAttempt {
  status: 'reserved'
  /** Set when the store leaves it to the broker to consume the approval. */
  approvalToConsume?: string
}

/** The grant has changed since it was read. */
interface Outdated {
  status: 'outdated'
}

/** Each use changes its grant. So of several jobs that use it at once, all but one have to look at it again. */
const MAX_LOOKS = 20

/** It keeps nothing between calls, and calls may overlap. */
export class VaultAgentBroker {
  readonly #governance
  readonly #authority
  readonly #secretResolver
  readonly #runtime
  readonly #clock
  readonly #newId

  constructor(options: VaultAgentBrokerOptions) {
    const { governance, authority, secretResolver, runtime } = options
    if (!governance || !authority || !secretResolver || !runtime) throw new Error('broker dependencies are required')
    this.#governance = governance
    this.#authority = authority
    this.#secretResolver = secretResolver
    this.#runtime = runtime
    this.#clock = options.clock ?? (() => new Date())
    this.#newId = options.idFactory ?? (() => crypto.randomUUID())
  }

  async execute(request: BrokerRequest): Promise<AwaitingApproval | CarriedOut> {
    assertTrustedExecutionContext(request.context)
    for (let looksLeft = MAX_LOOKS - 1; ; looksLeft--) {
      const outcome = await this.#executeUnderCurrentGrant(request, looksLeft > 0)
      if (outcome.status !== 'outdated') return outcome
    }
  }

  async #executeUnderCurrentGrant(
    request: BrokerRequest,
    mayLookAgain: boolean,
  ): Promise<AwaitingApproval | CarriedOut | Outdated> {
    const grant = await this.#governance.getGrant(request.grantId)
    if (!grant) throw new BrokerDeniedError('GRANT_NOT_FOUND', 'vault access grant is unavailable')

    const allowed = await this.#assertAllowed(request, grant)
    let approvalId: string | undefined
    if (operationRequiresApproval(grant, request.operation)) {
      const attempt = await this.#recheckAuthority(allowed, 'pre_approval')
      const answer = await this.#findOrRequestApproval(attempt, mayLookAgain)
      if (answer.status !== 'approved') return answer
      approvalId = answer.approvalId
    }
    const attempt = await this.#recheckAuthority(allowed, 'pre_execution')
    const use = await this.#reserveUse({ ...attempt, approvalId }, mayLookAgain)
    return use.status === 'reserved' ? this.#carryOut(use) : use
  }

  async #assertAllowed(request: BrokerRequest, grant: AccessGrant): Promise<AllowedAttempt> {
    const { context, operation, target, purpose, input = {} } = request
    let destination: Destination | null = null
    try {
      if (operation === 'USE') {
        const use = { context, grant, target, purpose }
        destination = await foreseenDestination(use, this.#runtime, this.#secretResolver)
        if (!destination && operationRequiresApproval(grant, operation)) {
          throw new Error('an approved use needs a known destination')
        }
        // Such a use could only fail, after it was counted.
        if (!destination && this.#secretResolver.describe) throw new Error('this item has no address to be used at')
      }
      const now = this.#clock().getTime()
      assertGrantCanAttempt(grant, { context, operation, target, purpose, destination, now })
    } catch (error) {
      const denial = { eventType: 'grant.denied', status: 'denied' } as const
      // The denial stands, also when it can't be written down.
      await this.#log({ grant, context, operation, target }, denial).catch(() => {})
      throw new BrokerDeniedError('GRANT_DENIED', messageOf(error))
    }
    const binding = await approvalBinding({ grant, context, operation, target, purpose, input, destination })
    return { grant, context, operation, target, input, destination, binding }
  }

  /** Returns the attempt with the state of the authority under which it is allowed. */
  async #recheckAuthority(attempt: AllowedAttempt, stage: AuthorityRequest['stage']): Promise<AllowedAttempt> {
    const { context, grant, operation, target } = attempt
    const { purpose } = grant
    const decision = await this.#authority.recheck({ context, grant, operation, target, purpose, stage })
    const authorityRevision = decision.revision == null ? undefined : String(decision.revision)
    if (decision.allowed !== true) {
      await this.#log({ ...attempt, authorityRevision }, { eventType: 'authority.denied', status: 'denied' })
      throw new BrokerDeniedError('AUTHORITY_DENIED', 'current authority denied this credential operation')
    }
    return { ...attempt, authorityRevision: authorityRevision ?? 'unknown' }
  }

  /** Returns the owner's approval of exactly this attempt, or that it is being waited for. */
  async #findOrRequestApproval(
    attempt: AllowedAttempt,
    mayLookAgain: boolean,
  ): Promise<AwaitingApproval | Approved | Outdated> {
    try {
      return await this.#approvalOf(attempt)
    } catch (error) {
      if (!mayLookAgain || codeOf(error) === 'APPROVAL_DENIED') throw error
      // An approval is for the grant as it stands, and another job may have used this one meanwhile.
      const { id, revision } = attempt.grant
      const current = await this.#governance.getGrant(id)
      if (current?.revision === revision) throw error
      return { status: 'outdated' }
    }
  }

  async #approvalOf(attempt: AllowedAttempt): Promise<AwaitingApproval | Approved> {
    const { binding } = attempt
    const asked = await this.#governance.findApproval(binding)
    if (!asked) {
      const approval = await this.#governance.requestApproval(binding)
      const step = { eventType: 'approval.requested', status: 'awaiting_approval' } as const
      await this.#log({ ...attempt, approvalId: approval.id }, step)
      return { status: 'awaiting_approval', approval: safeApproval(approval) }
    }
    if (asked.status === 'pending') return { status: 'awaiting_approval', approval: safeApproval(asked) }
    if (asked.status === 'denied') throw new BrokerDeniedError('APPROVAL_DENIED', 'human approval was denied')
    if (asked.status !== 'approved') {
      throw new BrokerDeniedError('APPROVAL_INVALID', 'approval is no longer usable')
    }
    return { status: 'approved', approvalId: asked.id }
  }

  /** Counts the use. From here on the secret may be opened. */
  async #reserveUse(
    attempt: AllowedAttempt,
    mayLookAgain: boolean,
  ): Promise<AwaitingApproval | ReservedUse | Outdated> {
    let answer: AwaitingApproval | Approved | ReservedUse | Outdated
    try {
      answer = await this.#reserveOrAsk(attempt, mayLookAgain)
    } catch (error) {
      if (error instanceof BrokerDeniedError) throw error
      if (mayLookAgain && codeOf(error) === 'revision_conflict') return { status: 'outdated' }
      if (error instanceof UseResultUnknownError) {
        // If the use was counted, the owner finds it in the log.
        await this.#log(attempt, { eventType: 'execution.started', status: 'running' }).catch(() => {})
        throw error
      }
      await this.#log(attempt, { eventType: 'grant.consume_failed', status: 'denied' })
      throw new BrokerDeniedError('GRANT_CHANGED', messageOf(error))
    }
    if (answer.status !== 'approved') return answer
    return this.#reserveUse({ ...attempt, approvalId: answer.approvalId }, mayLookAgain)
  }

  /**
   * Returns the reserved use, or what the owner has to answer first. A paused agent goes on only with the use about which
   * they were asked, so it has to come back with the same run.
   */
  async #reserveOrAsk(
    attempt: AllowedAttempt,
    mayLookAgain: boolean,
  ): Promise<AwaitingApproval | Approved | ReservedUse | Outdated> {
    const { grant, context, operation, target, destination, binding, approvalId } = attempt
    try {
      const reservation = await this.#governance.reserveUse({
        grantId: grant.id,
        expectedRevision: grant.revision,
        agentId: context.agentId,
        runId: context.runId,
        operation,
        target,
        purpose: grant.purpose,
        approvalId: approvalId ?? null,
        inputDigest: binding.inputDigest,
        traceId: context.traceId,
        actorId: context.actorId,
        destination,
      })
      const { grant: reservedGrant, useOrdinal, approvalConsumed } = reservation
      const approvalToConsume = approvalConsumed === undefined ? approvalId : undefined
      return { ...attempt, status: 'reserved', grant: reservedGrant, useOrdinal, approvalToConsume }
    } catch (error) {
      const endOfPause = approvalToGoOn(error)
      if (endOfPause) return { status: 'awaiting_approval', approval: safeApproval(endOfPause) }
      if (approvalId !== undefined || codeOf(error) !== 'approval_required') throw error
    }
    // The server can want an approval where the grant doesn't: the owner may have set a single item to ask.
    return this.#findOrRequestApproval(attempt, mayLookAgain)
  }

  async #carryOut(use: ReservedUse): Promise<CarriedOut> {
    const secrets: string[] = []
    let outcome: OperationOutcome
    try {
      if (use.approvalToConsume) await this.#governance.consumeApproval(use.approvalToConsume)
      await this.#log(use, { eventType: 'execution.started', status: 'running' })
      const parts = { runtime: this.#runtime, secretResolver: this.#secretResolver, secrets }
      outcome = await operations[use.operation](use, parts)
    } catch (error) {
      if (error instanceof UseResultUnknownError) throw error
      const message = safeText(messageOf(error), secrets)
      const receipt = executionReceipt(use, { status: 'failed', error: message }, this.#stamp())
      // Also when that can't be saved, the agent has to learn that a use was spent.
      throw new BrokerExecutionError(message, await this.#saveReceipt(use, receipt).catch(() => receipt))
    }

    try {
      const runtimeAdapterId = redactForPersistence(outcome.adapterId, secrets)
      const result = { status: 'succeeded', runtimeAdapterId, plaintextDisclosed: use.operation === 'REVEAL' } as const
      const receipt = await this.#saveReceipt(use, executionReceipt(use, result, this.#stamp()))
      return { status: 'succeeded', output: outcome.output, receipt }
    } catch (error) {
      // The agent's operation was carried out, whatever became of its receipt.
      throw new UseResultUnknownError({ cause: error })
    }
  }

  /** Returns the receipt as the store has it: the server may write its own. */
  async #saveReceipt(use: ReservedUse, receipt: ResultReceipt): Promise<ExecutionReceipt> {
    const stored = await this.#governance.saveReceipt(receipt)
    const recorded = isReceipt(stored) ? stored : receipt
    const { status } = receipt
    await this.#log(use, { eventType: `execution.${status}`, status, receiptId: recorded.id })
    return recorded
  }

  async #log(attempt: RecordedAttempt, step: AuditedStep): Promise<void> {
    await this.#governance.appendAudit(auditEvent(attempt, step, this.#stamp()))
  }

  #stamp() {
    return { id: this.#newId(), createdAt: this.#clock().toISOString() }
  }
}

function isReceipt(stored: unknown): stored is ExecutionReceipt {
  return (stored as Partial<ExecutionReceipt> | null | undefined)?.kind === 'vaultExecutionReceipt'
}

function codeOf(error: unknown): unknown {
  return (error as { code?: unknown } | null | undefined)?.code
}

/** Returns what a paused agent waits for, or null after any other failure. */
function approvalToGoOn(error: unknown): VaultApproval | null {
  if (codeOf(error) !== 'agent_velocity_paused') return null
  return (error as { approval?: VaultApproval }).approval ?? null
}

function messageOf(error: unknown): string {
  const message = (error as { message?: unknown } | null | undefined)?.message
  return typeof message === 'string' && message !== '' ? message : 'credential operation failed'
}
