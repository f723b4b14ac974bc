/**
 * How an agent behind the hosted endpoint uses a saved login that it never sees.
 *
 * Each attempt is an operation, and the agent holds its handle for ten minutes. First the owner has to approve the use.
 * Then the use is reserved, and the owner's browser fills in the login and reports. No timer runs and nothing is pushed:
 * each call with the handle takes the operation as far as owner and browser have let it come.
 */
import { randomUUID } from 'node:crypto'
import type { AccessGrant, VaultApproval } from '@orvane-tavra/agent-broker'
import type { UseCredentialInput, UseCredentialResult } from '@orvane-tavra/tavra-mcp'
import { OrvaneTavraMcpError } from '@orvane-tavra/tavra-mcp/errors'
import { hostedRefusal } from '@orvane-tavra/tavra-mcp/hosted-refusals'
import type { AccessRequests } from '../../agents/access-requests/access-requests.ts'
import type { AgentStore } from '../../agents/agent-store.ts'
import { denyOverdueApprovals, OPERATION_MS } from '../../agents/approvals/hosted-approvals.ts'
import { newApproval } from '../../agents/approvals/new-approval.ts'
import { AccountCapRefusal } from '../../agents/caps/account-cap-refusal.ts'
import type { AgentCredentials } from '../../agents/credentials/agent-credentials.ts'
import { UseRefusal } from '../../agents/decision/reserve-decided.ts'
import { type DecisionSources, decideUse } from '../../agents/decision/use-decision.ts'
import { accountSignedOnly } from '../../agents/intent-keys/signed-only.ts'
import { grantLineage } from '../../agents/lineage/child-grants.ts'
import type { AgentUses } from '../../agents/uses/agent-uses.ts'
import { AgentUseError } from '../../agents/uses/refusals/agent-use-error.ts'
import { createPendingFills } from '../../agents/uses/results/pending-fills.ts'
import { MAX_USE_PURPOSE_LENGTH } from '../../agents/uses/use-bodies.ts'
import { immediate } from '../../database/transaction.ts'
import type { AgentPrincipal } from '../../http/callers.ts'
import { safeReceipt } from '../tools/agent-view.ts'
import { approvedSite, authorisedHost } from './authorised-host.ts'
import { createOperations, type OperationRow } from './operations.ts'
import { awaitingBrowser, awaitingOwner, filled } from './use-answers.ts'
import { createUseRates } from './use-rates.ts'
import { deniedByOwner, fillFailure, purposeTooLong, refusalFor, tooFast } from './use-refusal.ts'
import { createUseStart, type UseStart } from './use-start.ts'

export interface HostedUseParts {
  store: AgentStore
  credentials: AgentCredentials
  agentUses: AgentUses
  accessRequests: AccessRequests
  decisionSources: DecisionSources
  ownsGrant: (principal: AgentPrincipal, grantId: string) => boolean
  now: () => number
}

export type HostedUses = ReturnType<typeof createHostedUses>

/** An operation on its way, once it is checked that the agent may go on with it. */
interface Step {
  operation: OperationRow
  grant: AccessGrant
}

/** A step whose use isn't reserved yet. */
interface OpenStep extends Step {
  /** Where the owner's browser may fill in the login. */
  host: string
  approval: VaultApproval
  /** The request by which the owner lets a paused agent go on. */
  stepUp: VaultApproval | null
}

const KEPT_MS = 24 * 60 * 60_000
/** An agent that begins operations without end would bury the owner in requests. */
const MAX_WAITING = 20

/** Another process has reserved the use since this one has looked. */
class AlreadyReserved extends Error {}

export function createHostedUses(parts: HostedUseParts) {
  const { store, credentials, agentUses, accessRequests, decisionSources, ownsGrant, now } = parts
  const { db } = store
  const operations = createOperations(db)
  const fills = createPendingFills(db)
  const rates = createUseRates(now)

  /** Begins an operation. */
  async function start(principal: AgentPrincipal, { grantId, itemId, destinationHost }: UseStart) {
    const { userId, credentialId } = principal
    const step = immediate(db, () => {
      const createdAt = now()
      denyOverdueApprovals(store, userId, createdAt)
      operations.deleteBefore(userId, createdAt - KEPT_MS)
      if (operations.countWaiting(principal, createdAt - OPERATION_MS) >= MAX_WAITING) throw tooManyWait()

      const operationId = randomUUID()
      operations.add({
        operation_id: operationId,
        account_id: userId,
        credential_id: credentialId,
        grant_id: grantId,
        target_id: itemId,
        run_id: store.getAgentGrant(userId, grantId)?.taskRunId ?? randomUUID(),
        created_at: createdAt,
        destination_host: destinationHost,
      })
      const step = nextStep(principal, operationId)
      // Comes last: what is refused before the owner is asked doesn't count.
      rates.countStart(principal)
      return step
    })
    return proceed(principal, step)
  }

  /** Goes on with an operation. */
  async function resume(principal: AgentPrincipal, operationId: string) {
    return proceed(
      principal,
      immediate(db, () => nextStep(principal, operationId)),
    )
  }

  /** Finds out how far the operation has come. Asks the owner where they have to be asked. */
  function nextStep(principal: AgentPrincipal, operationId: string): Step | OpenStep {
    const { userId, agentId, credentialId } = principal
    credentials.assertLive(credentialId)
    const operation = operations.find(principal, operationId)
    if (!operation) throw hostedRefusal('ACCESS_DENIED')
    if (now() >= operation.created_at + OPERATION_MS) throw hostedRefusal('OPERATION_EXPIRED')
    const grant = store.getAgentGrant(userId, operation.grant_id)
    const isOwn = grant?.agentId === agentId && ownsGrant(principal, grant.id)
    if (!isOwn || grant.status !== 'active') throw new UseRefusal('grant_unavailable')
    if (operation.use_handle_hash) return { operation, grant }

    // Both come before the owner is asked: what would be refused or never filled in needs no approval.
    assertPossible(principal, operation, grant)
    const host = fillableHost(operation, grant)
    const approval = approvalOf(principal, operation, grant)
    return { operation, grant, host, approval, stepUp: stepUpOf(operation, grant) }
  }

  function assertPossible({ userId, agentUid }: AgentPrincipal, { target_id }: OperationRow, grant: AccessGrant) {
    const use = { accountId: userId, grant, operation: 'USE', targetType: 'item', targetId: target_id } as const
    const decision = decideUse(decisionSources, { ...use, actor: { kind: 'agent', agentUid, hosted: true } })
    if (decision.decision === 'deny') throw new UseRefusal(decision.reason)
    // What another agent has handed on needs more than a live grant.
    agentUses.delegation.assertAuthority(userId, grant)
    if (grant.purpose.length > MAX_USE_PURPOSE_LENGTH) throw purposeTooLong()

    // A hosted agent has no key with which it could sign.
    const isSigned = grantLineage(store, userId, grant).some(({ signedUse }) => signedUse)
    if (isSigned || accountSignedOnly(db, userId)) throw new AgentUseError('signed_use_required', 403)
  }

  /** Returns where the owner's browser may fill in the login. */
  function fillableHost({ destination_host: wanted }: OperationRow, grant: AccessGrant): string {
    const host = authorisedHost(parts, grant)
    if (!host || (wanted && wanted !== host)) throw hostedRefusal('HOST_NOT_ALLOWED')
    return host
  }

  /** Returns the owner's answer to this operation, or the request that waits for it. */
  function approvalOf(principal: AgentPrincipal, operation: OperationRow, grant: AccessGrant): VaultApproval {
    const { userId } = principal
    const asked = operation.approval_id === null ? null : store.getAgentApproval(userId, operation.approval_id)
    if (asked?.status === 'denied') throw deniedByOwner()
    if (asked?.grantRevision === grant.revision) return asked

    // The owner approves a use under the grant as it stands, so after any change of it they are asked again.
    if (asked?.status === 'pending') store.decideAgentApproval(userId, asked.id, 'deny', 'system:stale')
    return askOwner(principal, operation, grant)
  }

  function askOwner({ userId, agentId, agentUid }: AgentPrincipal, operation: OperationRow, grant: AccessGrant) {
    // Comes first, so that no other install of this name can ever use what the owner approves here.
    if (!credentials.bindGrant(userId, grant.id, agentUid)) throw new UseRefusal('grant_unavailable')
    const requested = newApproval(
      {
        ownerUserId: userId,
        agentId,
        grantId: grant.id,
        grantRevision: grant.revision,
        runId: operation.run_id,
        operation: 'USE',
        targetType: 'item',
        targetId: operation.target_id,
        purpose: grant.purpose,
        inputSummary: {},
      },
      now(),
    )
    const { record } = store.requestAgentApproval(userId, requested, { fresh: true })
    operations.setApproval(operation.operation_id, record.id)
    return record
  }

  function stepUpOf({ account_id, cap_approval_id }: OperationRow, grant: AccessGrant): VaultApproval | null {
    const stepUp = cap_approval_id === null ? null : store.getAgentApproval(account_id, cap_approval_id)
    if (stepUp?.grantRevision !== grant.revision) return null
    if (stepUp.status !== 'denied') return stepUp
    // The server itself withdraws the request when the paused agent wants to go on with another use.
    throw stepUp.decidedBy?.startsWith('user:') ? deniedByOwner() : tooFast()
  }

  function proceed(principal: AgentPrincipal, step: Step | OpenStep): UseCredentialResult {
    if (!('approval' in step)) return outcome(principal, step)
    const waiting = [step.approval, step.stepUp].find((approval) => approval?.status === 'pending')
    return waiting ? awaitingOwner(step.operation, waiting) : reserve(principal, step)
  }

  /** Reserves the use, and with it the one fill that the owner's browser may make. */
  function reserve(principal: AgentPrincipal, { operation, grant, host, approval }: OpenStep): UseCredentialResult {
    const { operation_id: id, run_id: runId, target_id: targetId } = operation
    rates.assertMayReserve(id)
    const use = {
      version: 1,
      grantId: grant.id,
      expectedRevision: grant.revision,
      runId,
      traceId: runId,
      actorId: principal.agentId,
      operation: 'USE',
      targetType: 'item',
      targetId,
      purpose: grant.purpose,
      approvalId: approval.id,
      destination: { type: 'host', value: host },
    }
    try {
      agentUses.use(principal, use, {
        beforeUse() {
          const current = operations.find(principal, id)
          if (!current) throw hostedRefusal('ACCESS_DENIED')
          if (current.use_handle_hash) throw new AlreadyReserved()
        },
        reserved(handleHash) {
          fills.add(principal.userId, handleHash, host)
          operations.setUse(id, handleHash)
        },
      })
    } catch (error) {
      if (error instanceof AlreadyReserved) return awaitingBrowser(operation, grant)
      if (error instanceof AccountCapRefusal) {
        operations.setStepUp(id, error.approval?.id ?? null)
        if (error.approval) return awaitingOwner(operation, error.approval)
      }
      rates.countRefusal(id)
      throw error
    }
    return awaitingBrowser(operation, grant)
  }

  /** Returns what became of a reserved use. */
  function outcome(principal: AgentPrincipal, { operation, grant }: Step): UseCredentialResult {
    const handleHash = String(operation.use_handle_hash)
    const isReported = agentUses.statusByHash(principal, handleHash)?.resultAt
    if (!isReported) return awaitingBrowser(operation, grant)

    const stored = agentUses.receiptByHash(principal, handleHash)
    const receipt = stored?.status === 'succeeded' ? safeReceipt(stored) : null
    if (!receipt) throw fillFailure(stored?.error, approvedSite(parts, grant)?.site)
    return filled(receipt)
  }

  /** Returns a failure of any of the others as the agent learns of it. `input` is what the agent sent. */
  function errorFor(principal: AgentPrincipal, input: UseCredentialInput, error: unknown): unknown {
    const { userId, agentId } = principal
    const { operationHandle, requestId } = input
    const grantId =
      (operationHandle && operations.find(principal, operationHandle)?.grant_id) ??
      input.grantId ??
      accessRequests.ownedRow(principal, requestId)?.grant_id
    const grant = grantId ? store.getAgentGrant(userId, grantId) : null
    const isOwn = grant?.agentId === agentId && ownsGrant(principal, grant.id)
    return refusalFor(error, isOwn ? grant : null, now())
  }

  return { resolveStart: createUseStart(parts), start, resume, errorFor }
}

function tooManyWait() {
  return new OrvaneTavraMcpError(
    'RATE_LIMITED',
    'Too many uses wait for the account owner. Ask them to open Orvane Tavra and answer, then retry.',
  )
}
