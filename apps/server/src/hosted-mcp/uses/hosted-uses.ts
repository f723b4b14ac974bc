/**
 * How an agent behind the hosted endpoint uses a saved login that it never sees.
 *
 * Each attempt is an operation, and the agent holds its handle for ten minutes. First the owner has to approve the use.
 * Then the use is reserved, and the owner's browser fills in the login and reports. No timer runs and nothing is pushed:
 * each call with the handle finds out at which step the operation is, and takes it as far as owner and browser let it.
 */
import { randomUUID } from 'node:crypto'
import type { AccessGrant, VaultApproval } from '@orvane-tavra/agent-broker'
import { hostedRefusal } from '@orvane-tavra/tavra-mcp/hosted-refusals'
import type { UseCredentialInput, UseCredentialResult } from '@orvane-tavra/tavra-mcp/tools'
import { AgentUseError } from '../../agents/access/agent-use-error.ts'
import type { AgentCredentials } from '../../agents/access/credentials/agent-credentials.ts'
import { type DecisionSources, decideUse } from '../../agents/access/decision/use-decision.ts'
import { needsSignedIntent } from '../../agents/access/intent-keys/signed-only.ts'
import type { AgentStore } from '../../agents/uses/agent-store.ts'
import type { AgentUses } from '../../agents/uses/agent-uses.ts'
import { AccountCapRefusal } from '../../agents/uses/caps/account-cap-refusal.ts'
import { UseRefusal } from '../../agents/uses/reservation/reserve-decided.ts'
import { MAX_USE_PURPOSE_LENGTH } from '../../agents/uses/use-bodies.ts'
import { immediate } from '../../database/transaction.ts'
import type { AgentPrincipal } from '../../http/callers.ts'
import type { AccessRequests } from '../access-requests/access-requests.ts'
import { safeReceipt } from '../tools/agent-view.ts'
import { approvedSite, authorisedHost } from './authorised-host.ts'
import { createBrowserFills } from './browser-fills.ts'
import { OPERATION_MS } from './hosted-approvals.ts'
import { createOperations, type OperationRow } from './operations.ts'
import { createOwnerApproval } from './owner-approval.ts'
import { awaitingBrowser, awaitingOwner, filled } from './use-answers.ts'
import { createUseRates } from './use-rates.ts'
import { fillFailure, purposeTooLong, refusalFor } from './use-refusal.ts'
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

/** Where an operation stands when the agent calls. */
type Step = AwaitingOwner | Approved | Reserved
type AwaitingOwner = Checked & { state: 'awaiting owner'; approval: VaultApproval }
/** `host` is where the owner's browser may fill in the login. */
type Approved = Checked & { state: 'approved'; approval: VaultApproval; host: string }
type Reserved = Checked & { state: 'reserved'; useHandleHash: string }

/** An operation with which the agent may go on. */
interface Checked {
  operation: OperationRow
  grant: AccessGrant
}

const KEPT_MS = 24 * 60 * 60_000

/** Another process has reserved the use since this one looked. Thrown, since only that undoes the transaction. */
class AlreadyReserved extends Error {}

export function createHostedUses(parts: HostedUseParts) {
  const { store, credentials, agentUses, accessRequests, decisionSources, ownsGrant, now } = parts
  const { db } = store
  const operations = createOperations(db)
  const fills = createBrowserFills(parts)
  const rates = createUseRates(now)
  const ownerApproval = createOwnerApproval(parts, operations)

  /** Begins an operation. */
  async function start(principal: AgentPrincipal, { grantId, itemId, destinationHost }: UseStart) {
    const { userId, credentialId } = principal
    const step = immediate(db, () => {
      const createdAt = now()
      store.denyOverdueApprovals(userId, createdAt)
      operations.deleteBefore(userId, createdAt - KEPT_MS)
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
    const step = immediate(db, () => nextStep(principal, operationId))
    return proceed(principal, step)
  }

  /** Checks that the agent may go on, and finds out where the operation stands. Asks the owner where that is due. */
  function nextStep(principal: AgentPrincipal, operationId: string): Step {
    credentials.assertLive(principal.credentialId)
    const operation = operations.find(principal, operationId)
    if (!operation) throw hostedRefusal('ACCESS_DENIED')
    if (now() >= operation.created_at + OPERATION_MS) throw hostedRefusal('OPERATION_EXPIRED')
    const grant = findOwnGrant(principal, operation.grant_id)
    if (grant?.status !== 'active') throw new UseRefusal('grant_unavailable')
    const useHandleHash = operation.use_handle_hash
    if (useHandleHash) return { state: 'reserved', operation, grant, useHandleHash }

    // Both come before the owner is asked: what would be refused or never filled in needs no approval.
    assertPossible(principal, operation, grant)
    const host = fillableHost(operation, grant)
    const approval = ownerApproval(principal, operation, grant)
    if (approval.status === 'pending') return { state: 'awaiting owner', operation, grant, approval }
    return { state: 'approved', operation, grant, approval, host }
  }

  /** Returns null for a grant that isn't the connection's own. */
  function findOwnGrant(principal: AgentPrincipal, grantId: string): AccessGrant | null {
    const grant = store.getAgentGrant(principal.userId, grantId)
    return grant?.agentId === principal.agentId && ownsGrant(principal, grantId) ? grant : null
  }

  function assertPossible({ userId, agentUid }: AgentPrincipal, { target_id }: OperationRow, grant: AccessGrant) {
    const use = { accountId: userId, grant, operation: 'USE', targetType: 'item', targetId: target_id } as const
    const decision = decideUse(decisionSources, { ...use, actor: { kind: 'agent', agentUid, hosted: true } })
    if (decision.decision === 'deny') throw new UseRefusal(decision.reason)
    // What another agent has handed on needs more than a live grant.
    agentUses.delegation.assertAuthority(userId, grant)
    if (grant.purpose.length > MAX_USE_PURPOSE_LENGTH) throw purposeTooLong()

    // A hosted agent has no key with which it could sign.
    if (needsSignedIntent(store, grant)) throw new AgentUseError('signed_use_required', 403)
  }

  /** Returns where the owner's browser may fill in the login. */
  function fillableHost({ destination_host: wanted }: OperationRow, grant: AccessGrant): string {
    const host = authorisedHost(parts, grant)
    if (!host || (wanted && wanted !== host)) throw hostedRefusal('HOST_NOT_ALLOWED')
    return host
  }

  function proceed(principal: AgentPrincipal, step: Step): UseCredentialResult {
    if (step.state === 'awaiting owner') return awaitingOwner(step.operation, step.approval)
    if (step.state === 'approved') return reserve(principal, step)
    return outcome(principal, step)
  }

  /** Reserves the use, unless the agent is too fast: then the owner has to let it go on first. */
  function reserve(principal: AgentPrincipal, step: Approved): UseCredentialResult {
    const { operation, grant } = step
    const { operation_id: id } = operation
    rates.assertMayReserve(id)
    try {
      makeUse(principal, step)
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

  /** Makes the use, and with it the one fill that the owner's browser may make: both or neither. */
  function makeUse(principal: AgentPrincipal, { operation, grant, approval, host }: Approved) {
    const { operation_id: id, run_id: runId, target_id: targetId } = operation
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
  }

  /** Returns what became of a reserved use. */
  function outcome(principal: AgentPrincipal, { operation, grant, useHandleHash }: Reserved): UseCredentialResult {
    const isReported = agentUses.statusByHash(principal, useHandleHash)?.resultAt
    if (!isReported) return awaitingBrowser(operation, grant)

    const stored = agentUses.receiptByHash(principal, useHandleHash)
    const receipt = stored?.status === 'succeeded' ? safeReceipt(stored) : null
    if (!receipt) throw fillFailure(stored?.error, approvedSite(parts, grant)?.site)
    return filled(receipt)
  }

  /** Returns a failure of any of the others as the agent learns of it. `input` is what the agent sent. */
  function errorFor(principal: AgentPrincipal, input: UseCredentialInput, error: unknown): unknown {
    const { operationHandle, requestId } = input
    const grantId =
      (operationHandle && operations.find(principal, operationHandle)?.grant_id) ??
      input.grantId ??
      (requestId && accessRequests.ownedRow(principal, requestId)?.grant_id)
    return refusalFor(error, grantId ? findOwnGrant(principal, grantId) : null, now())
  }

  return { resolveStart: createUseStart(parts), start, resume, errorFor, fills }
}
