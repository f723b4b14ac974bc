/*
 * Lets an agent ask the owner to approve a use that it has signed. The request is first tried
 * against the rules that a use must pass, so that the owner is asked only about one that could go
 * ahead. The checks, the new approval and its audit event share one transaction, and any error is
 * turned into a refusal for the agent once that has ended.
 */
import type { AccessGrant, VaultApproval } from '@orvane-tavra/agent-broker'
import { immediate } from '../../../database/transaction.ts'
import type { AgentPrincipal } from '../../../http/callers.ts'
import { AccessDeniedError } from '../../../lib/refusals.ts'
import { isInNamedVault } from '../../../records/targets.ts'
import { decideUse } from '../../access/decision/use-decision.ts'
import { grantLineage } from '../../access/lineage/child-grants.ts'
import { approvalRequested, newApproval } from '../approvals/new-approval.ts'
import { denyStaleApprovals } from '../approvals/stale-approvals.ts'
import { mayReleaseTo } from '../refusals/destination-refusal.ts'
import { refusalForAgent } from '../refusals/use-refusals.ts'
import { requestedUse } from '../reservation/requested-use.ts'
import type { IntentSummary } from '../reservation/reservation-types.ts'
import { SignedUseRefusal } from '../reservation/signed-use-refusal.ts'
import type { UseParts } from '../use-transaction.ts'
import { useRequestOf, type VerifiedIntent } from './verify-use-intent.ts'

/** Returns what the owner reads of an intent. It also binds an approval to this very intent. */
export function intentSummary({ intentHash, payload }: VerifiedIntent): IntentSummary {
  const { maxSpendCents, destination } = payload
  return { intentHash, maxSpendCents, destination }
}

/** Returns the function with which an agent asks the owner to approve the use that it has signed. */
export function createSignedApprovals(parts: UseParts) {
  const { store, credentials, passports, now, posture, delegation, audit } = parts

  /** Each request makes a new approval. A refused one leaves nothing behind. */
  function request(principal: AgentPrincipal, intent: VerifiedIntent): VaultApproval {
    try {
      return immediate(store.db, () => ask(principal, intent))
    } catch (error) {
      throw refusalForAgent(error)
    }
  }

  function ask(principal: AgentPrincipal, intent: VerifiedIntent): VaultApproval {
    const { userId: accountId, agentUid, credentialId } = principal
    const { grantId } = intent.payload
    // Checked inside the transaction, because the credential may have been revoked since the
    // caller was identified.
    credentials.assertLive(credentialId)
    const grant = store.getAgentGrant(accountId, grantId)
    // A missing grant and an impossible use get the same message, so the agent can't tell which it
    // was.
    if (!grant || !isPossible(principal, grant, intent)) throw new AccessDeniedError('grant unavailable')
    // One signed grant in the lineage is enough, as when the use is reserved: a child without the
    // mark still counts below a parent that has it. Without any, the reservation would refuse the
    // use even after approval.
    const isSignedLineage = grantLineage(store, accountId, grant).some(({ signedUse }) => signedUse)
    if (!isSignedLineage) throw new SignedUseRefusal('grant_not_signed_use')
    if (!credentials.bindGrant(accountId, grantId, agentUid)) throw new AccessDeniedError('grant unavailable')

    const requested = approvalOf(principal, intent, now())
    denyStaleApprovals(store, accountId, now())
    const { record } = store.requestAgentApproval(accountId, requested, { fresh: true })
    store.makeRoomForApproval(principal)
    // The hash in the detail ties this event to the signed intent.
    audit({ ...approvalRequested(principal, record), detail: `intent ${intent.intentHash}` })
    return record
  }

  /** Whether the use could be made if the owner approved it. The owner isn't asked about any other. */
  function isPossible(principal: AgentPrincipal, grant: AccessGrant, { payload }: VerifiedIntent): boolean {
    const { userId: accountId, agentId, agentUid, hosted = false } = principal
    const use = useRequestOf(payload)
    const sources = { store, credentials, passports, now, ...posture }
    const actor = { kind: 'agent', agentUid, hosted } as const
    // Only 'deny' rules a use out, since needing approval is the reason for asking. The intent
    // expires in seconds while the clock counts milliseconds: an exp of 2000 ends at 2000000, and
    // that very moment is already too late.
    return (
      grant.agentId === agentId &&
      grant.revision === use.expectedRevision &&
      decideUse(sources, { ...use, accountId, grant, actor }).decision !== 'deny' &&
      now() < payload.exp * 1000 &&
      isInNamedVault(store.db, accountId, use) &&
      hasAuthority(accountId, grant) &&
      mayReleaseTo(grant, use.destination)
    )
  }

  function hasAuthority(accountId: string, grant: AccessGrant): boolean {
    // The assertion throws where the list of conditions needs a yes or no. Whatever it throws
    // counts as no authority.
    try {
      delegation.assertAuthority(accountId, grant)
      return true
    } catch {
      return false
    }
  }

  return request
}

function approvalOf({ userId, agentId }: AgentPrincipal, intent: VerifiedIntent, now: number): VaultApproval {
  // The agent is taken from the caller and set last, so nothing in the payload can name another.
  const request = { ...useRequestOf(intent.payload), agentId }
  return newApproval(requestedUse(userId, request.grantId, request, { ...intentSummary(intent) }), now)
}
