/**
 * What the owner has to approve before a use is reserved: the use itself and, if the agent was paused for being too fast,
 * that it goes on (the step-up).
 */
import { type AccessGrant, approvalIsFor, STALE, type VaultApproval } from '@orvane-tavra/agent-broker'
import { newApproval } from '../../agents/uses/approvals/new-approval.ts'
import { UseRefusal } from '../../agents/uses/reservation/reserve-decided.ts'
import type { AgentPrincipal } from '../../http/callers.ts'
import { OPERATION_MS } from './hosted-approvals.ts'
import type { HostedUseParts } from './hosted-uses.ts'
import { type OperationRow, type Operations, useOfOperation } from './operations.ts'
import { deniedByOwner, tooManyWait } from './use-refusal.ts'

/** An agent that begins operations without end would bury the owner in requests. */
const MAX_WAITING = 20

export function createOwnerApproval({ store, credentials, now }: HostedUseParts, operations: Operations) {
  /**
   * Returns the request that the owner still has to answer, or else their approval of the use. Asks them if nobody has
   * yet, and fails when they have said no.
   */
  function ownerApproval(principal: AgentPrincipal, operation: OperationRow, grant: AccessGrant): VaultApproval {
    const approval = useApproval(principal, operation, grant)
    const stepUp = stepUpApproval(operation, grant)
    return [approval, stepUp].find((asked) => asked?.status === 'pending') ?? approval
  }

  function useApproval(principal: AgentPrincipal, operation: OperationRow, grant: AccessGrant): VaultApproval {
    const { userId } = principal
    const named = operation.approval_id === null ? null : store.getAgentApproval(userId, operation.approval_id)
    // What the server has withdrawn by itself is no answer of the owner.
    const asked = named?.decidedBy === STALE ? null : named
    if (asked?.status === 'denied') throw deniedByOwner()
    if (asked && approvalIsFor(asked, useOfOperation(operation, grant))) return asked

    // The owner approves a use under the grant as it stands, so after any change of it they are asked again.
    if (asked?.status === 'pending') store.decideAgentApproval(userId, asked.id, 'deny', STALE)
    return askOwner(principal, operation, grant)
  }

  function askOwner(principal: AgentPrincipal, operation: OperationRow, grant: AccessGrant) {
    const { userId, agentUid } = principal
    // Comes first, so that no other install of this name can ever use what the owner approves here.
    if (!credentials.bindGrant(userId, grant.id, agentUid)) throw new UseRefusal('grant_unavailable')
    if (operations.countWaiting(principal, now() - OPERATION_MS) >= MAX_WAITING) throw tooManyWait()
    const requested = newApproval(useOfOperation(operation, grant), now())
    const { record } = store.requestAgentApproval(userId, requested, { fresh: true })
    operations.setApproval(operation.operation_id, record.id)
    return record
  }

  function stepUpApproval(operation: OperationRow, grant: AccessGrant): VaultApproval | null {
    const { account_id, cap_approval_id } = operation
    const asked = cap_approval_id === null ? null : store.getAgentApproval(account_id, cap_approval_id)
    if (!asked || !approvalIsFor(asked, useOfOperation(operation, grant))) return null
    if (asked.status !== 'denied') return asked
    if (asked.decidedBy?.startsWith('user:')) throw deniedByOwner()
    // The request has given way to one for another use. Reserving this use asks again, unless the pause has ended.
    return null
  }

  return ownerApproval
}
