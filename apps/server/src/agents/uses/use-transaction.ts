/**
 * The one way in which an agent uses a saved secret.
 *
 * One transaction holds everything from the check of the credential to the use that is counted and recorded. So no use
 * is half made, and "Stop all agents" comes either before a use or after it. The agent gets a handle, with which it
 * reports how the use went. The secret itself never passes through here: a client that has the vault open releases it.
 */
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import type { AgentUse, AgentUseRequest } from '@orvane-tavra/web-core/records'
import { immediateKeeping } from '../../database/transaction.ts'
import type { AgentPrincipal } from '../../http/callers.ts'
import { AccessDeniedError, RevisionConflictError } from '../../lib/refusals.ts'
import { randomToken, sha256Hex } from '../../lib/tokens.ts'
import { isInNamedVault } from '../../records/targets.ts'
import type { AgentCredentials } from '../access/credentials/agent-credentials.ts'
import { decideUse, type PassportRules, type UseDecision } from '../access/decision/use-decision.ts'
import { assertMayStoreMore, countComingResult } from '../access/growth-refusal.ts'
import { accountSignedOnly } from '../access/intent-keys/signed-only.ts'
import { type ApprovalPosture, agentUseCategory } from '../access/posture/agent-shield-approval.ts'
import type { ReceiptSigner } from '../evidence/receipts/receipt-signer.ts'
import type { AgentStore } from './agent-store.ts'
import type { GrantDelegation } from './delegation/grant-delegation.ts'
import type { AgentUseProofExports } from './proof-export/agent-use-proof-exports.ts'
import {
  mayReleaseTo,
  recordDestinationRefusal,
  type UseEvent,
  type UseRecords,
} from './refusals/destination-refusal.ts'
import { createRefusalRates } from './refusals/refusal-rates.ts'
import {
  DestinationRefusal,
  joinNotes,
  leavesReceipt,
  type RefusalNotes,
  refusalDetail,
  refusalForAgent,
  sourceNote,
} from './refusals/use-refusals.ts'
import { type DecidedReservation, reserveDecided, UseRefusal } from './reservation/reserve-decided.ts'
import { SignedUseRefusal } from './reservation/signed-use-refusal.ts'
import { intentSummary } from './signed-uses/signed-approvals.ts'
import type { UsedIntents } from './signed-uses/used-intents.ts'
import type { VerifiedIntent } from './signed-uses/verify-use-intent.ts'
import { assertUseRequest } from './use-bodies.ts'
import type { UseTable } from './use-table.ts'

export interface UseParts extends UseRecords {
  store: AgentStore
  credentials: AgentCredentials
  passports: PassportRules | null
  now: () => number
  /** Null while receipts aren't signed. */
  signer: ReceiptSigner | null
  posture: ApprovalPosture
  delegation: GrantDelegation
  /** Null unless proofs of uses are tried out. */
  proofExports: AgentUseProofExports | null
  uses: UseTable
  usedIntents: UsedIntents
}

export type MadeUse = Omit<AgentUse, 'version'>

/**
 * What the hosted endpoint does within the transaction of a use. When one of these throws, the use isn't made. None may
 * open a transaction of its own.
 */
export interface UseHooks {
  /** Runs once the credential is checked. */
  beforeUse: () => void
  /** Runs once the use is recorded, with the digest of its handle. */
  reserved: (handleHash: string) => void
}

/** A use on its way through the checks. Only `makeUse` changes it: it notes what the log has to say of a refusal. */
interface Attempt extends RefusalNotes {
  principal: AgentPrincipal
  request: AgentUseRequest
  /** Null for a use that the agent hasn't signed. */
  intent: VerifiedIntent | null
  hooks: UseHooks | undefined
  event: UseEvent
  /** The count in which a refusal belongs. */
  countedAs: string
}

/** Returns the function that makes a use, or refuses it. */
export function createUseTransaction(parts: UseParts) {
  const { store, credentials, passports, now, signer, posture, delegation, proofExports, uses, usedIntents, audit } =
    parts
  const { db } = store
  const refusalRates = createRefusalRates(store, now)

  function use(
    principal: AgentPrincipal,
    body: unknown,
    intent: VerifiedIntent | null = null,
    hooks?: UseHooks,
  ): MadeUse {
    assertUseRequest(body)
    const citation = body.approvalId ? 'unverified approval id cited' : null
    const event = eventOf(principal, body)
    const countedAs = principal.credentialId
    const attempt: Attempt = { principal, request: body, intent, hooks, event, countedAs, citation, source: null }
    try {
      return immediateKeeping(db, leavesReceipt, () => makeUse(attempt))
    } catch (error) {
      if (leavesReceipt(error)) refusalRates.count(attempt, error)
      else recordRefusal(attempt, error)
      throw refusalForAgent(error)
    }
  }

  function makeUse(attempt: Attempt): MadeUse {
    const { principal, request } = attempt
    const { userId, agentId, agentUid } = principal
    const { approvalId } = request
    const named = store.getAgentGrant(userId, request.grantId)
    const grant = named?.agentId === agentId ? named : null
    assertMayTry(attempt, grant)
    assertMayCall(attempt)
    const reservedAt = now()

    if (!grant) throw new AccessDeniedError('grant unavailable')
    if (posture.categoriesMode) attempt.event.category = agentUseCategory(grant)
    // Comes before everything that depends on the target: an agent may be refused for this as often as it likes.
    if (grant.revision !== request.expectedRevision) throw new RevisionConflictError(grant.revision)

    const decision = decide(attempt, grant, reservedAt)
    attempt.source = decision.source
    if (decision.decision === 'deny') throw new UseRefusal(decision.reason)
    if (!isInNamedVault(db, userId, request)) throw new UseRefusal('target_unavailable')
    assertAuthority(userId, grant)
    if (!mayReleaseTo(grant, request.destination)) {
      recordDestinationRefusal(parts, attempt, grant, reservedAt)
      throw new DestinationRefusal()
    }
    // The first install that uses a grant keeps it.
    if (!credentials.bindGrant(userId, grant.id, agentUid)) throw new UseRefusal('grant_unavailable')
    // What the owner approved for an install behind the hosted endpoint serves no other install of that name.
    if (approvalId && store.isAskedByOther(principal, approvalId)) throw new UseRefusal('approval_mismatch')

    if (approvalId && decision.decision === 'allow') {
      attempt.citation = 'unverified approval id cited, not required, ignored'
    }
    const reserved = reserve(attempt, grant, decision, reservedAt)
    return record(attempt, grant, reserved, reservedAt)
  }

  /** Refuses another use after many uses or refusals. Comes first, since every other refusal may leave a line in the log. */
  function assertMayTry(attempt: Attempt, grant: AccessGrant | null) {
    assertMayStoreMore(db, attempt.principal.userId, attempt.principal.agentId)
    attempt.countedAs = refusalRates.countFor({ ...attempt, grant })
    refusalRates.assertMayTry(attempt)
  }

  /** Checks the credential again: it may have been revoked while the request was still arriving. */
  function assertMayCall({ principal, intent, hooks }: Attempt) {
    credentials.assertLive(principal.credentialId)
    hooks?.beforeUse()
    if (intent) usedIntents.assertUsable(principal, intent)
    else if (accountSignedOnly(db, principal.userId)) throw new SignedUseRefusal('signed_use_required')
  }

  function decide({ principal, request }: Attempt, grant: AccessGrant, reservedAt: number): UseDecision {
    const { userId: accountId, agentUid, hosted = false } = principal
    const sources = { store, credentials, passports, now: () => reservedAt, ...posture }
    return decideUse(sources, { ...request, accountId, grant, actor: { kind: 'agent', agentUid, hosted } })
  }

  /** What another agent has handed on needs more than a live grant. Why it fails is of no use to the agent. */
  function assertAuthority(accountId: string, grant: AccessGrant) {
    try {
      delegation.assertAuthority(accountId, grant)
    } catch {
      throw new UseRefusal('grant_unavailable')
    }
  }

  /** Counts the use and charges it to the owner's limits. When the owner has to approve it, their approval is consumed. */
  function reserve(
    { principal, request, intent, event }: Attempt,
    grant: AccessGrant,
    decision: UseDecision,
    reservedAt: number,
  ): DecidedReservation {
    const { approvalId, destination } = request
    return reserveDecided({ store }, decision, {
      accountId: principal.userId,
      grant,
      request: { ...request, agentId: principal.agentId },
      approval: approvalId ? { id: approvalId, intentHash: intent?.intentHash, destination } : null,
      reservationContext: {
        now: reservedAt,
        allowDelegated: true,
        signer,
        channel: event.channel,
        traceId: event.traceId,
        actorId: event.actorId,
        unverifiedApprovalCited: decision.decision === 'allow' && Boolean(approvalId),
        signedIntent: intent && { maxSpendCents: intent.payload.maxSpendCents, summary: intentSummary(intent) },
      },
    })
  }

  function record(
    attempt: Attempt,
    grantBefore: AccessGrant,
    reserved: DecidedReservation,
    reservedAt: number,
  ): MadeUse {
    const { principal, intent, hooks, event, source } = attempt
    const { grant, useOrdinal, approvalId, approvalConsumed, capApprovalId, capApprovalConsumed } = reserved
    const { purpose } = grant
    if (intent) usedIntents.add(principal.userId, intent)
    const handle = randomToken()
    const handleHash = sha256Hex(handle)
    uses.add({
      handle_hash: handleHash,
      account_id: principal.userId,
      agent_id: principal.agentId,
      credential_id: principal.credentialId,
      grant_id: grant.id,
      grant_revision: grant.revision,
      use_ordinal: useOrdinal,
      run_id: event.runId,
      trace_id: event.traceId,
      actor_id: event.actorId,
      operation: 'USE',
      target_type: event.targetType,
      target_id: event.targetId,
      purpose,
      approval_id: approvalId,
      channel: principal.channel,
      created_at: reservedAt,
      spend_cents: reserved.accountCap.spendCents,
      intent_hash: intent?.intentHash ?? null,
      cap_approval_id: capApprovalId,
    })
    countComingResult(db, principal.userId, principal.agentId)
    if (proofExports) captureProof(proofExports, handleHash, attempt, grantBefore, reserved, reservedAt)
    hooks?.reserved(handleHash)
    const capNote = capApprovalId && `account cap approval ${capApprovalId}`
    const intentNote = intent && `intent ${intent.intentHash}`
    // When the use needed the approval, it has been checked.
    const citation = approvalId ? null : attempt.citation
    const detail = joinNotes(intentNote, capNote, citation, source && sourceNote(source))
    audit({ ...event, purpose, eventType: 'execution.started', status: 'running', approvalId, useOrdinal, detail })
    const { category } = event
    return { handle, grant, useOrdinal, approvalConsumed, capApprovalConsumed, capApprovalId, category }
  }

  /** Keeps what allowed the use. All of it comes from the server's own records. */
  function captureProof(
    proofs: AgentUseProofExports,
    handleHash: string,
    { principal, request }: Attempt,
    grant: AccessGrant,
    { grant: { revision: grantRevision }, useOrdinal, approvalId, capApprovalId }: DecidedReservation,
    reservedAt: number,
  ) {
    const { userId, agentId, agentUid, hosted = false } = principal
    const { targetType, targetId: itemId, purpose, runId } = request
    const passportMode = passports?.effectiveMode(userId, agentUid, 'USE', targetType, itemId) ?? null
    proofs.capture(userId, handleHash, {
      grant,
      request: { ownerUserId: userId, agentId, itemId, purpose, runId, operation: 'USE' },
      principal: { userId, agentId, hosted },
      policy: { ...posture, passportMode },
      reservation: { reservedAt, useOrdinal, grantRevision },
      approval: approvalId === null ? null : store.getAgentApproval(userId, approvalId),
      capApproval: capApprovalId === null ? null : store.getAgentApproval(userId, capApprovalId),
    })
  }

  /** Writes the refusal into the log, now that everything else of the use is undone. */
  function recordRefusal(attempt: Attempt, error: unknown) {
    const { principal, event } = attempt
    const text = refusalDetail(error, attempt)
    const detail = text && refusalRates.lineOf(attempt, error, text)
    if (!detail) return
    try {
      // The account may have been deleted while the request was still arriving. Then nothing may be written for it.
      const isDeleted = !credentials.install(principal.userId, principal.agentUid)
      if (!isDeleted) audit({ ...event, eventType: 'grant.consume_failed', status: 'denied', detail })
    } catch {
      // The use stays refused, and the agent learns why.
    }
  }

  return use
}

function eventOf(principal: AgentPrincipal, request: AgentUseRequest): UseEvent {
  const { userId: accountId, agentId, agentUid, channel } = principal
  const { grantId, runId, operation, targetType, targetId, purpose } = request
  return {
    accountId,
    agentId,
    agentUid,
    channel,
    grantId,
    runId,
    traceId: request.traceId ?? runId,
    actorId: request.actorId ?? agentId,
    operation,
    targetType,
    targetId,
    purpose,
  }
}
