/**
 * The routes of approvals: agents ask, the owner decides.
 *
 * People's sessions may still ask and consume on behalf of an agent, as older clients do.
 */
import { type ApprovalStatus, STALE, type VaultApproval } from '@orvane-tavra/agent-broker'
import { immediate } from '../../../database/transaction.ts'
import { json } from '../../../http/answers.ts'
import { type ApiRoute, type CallerRequest, readCallerJson } from '../../../http/api-request.ts'
import { AuthError } from '../../../http/auth-error.ts'
import { type AgentPrincipal, LEGACY_USER, USER_AND_OWN_AGENT, USER_ONLY } from '../../../http/callers.ts'
import { recordsInPieces } from '../../../http/json-in-pieces.ts'
import { route } from '../../../http/routes.ts'
import { APPROVAL_STATUSES, assertAgentApprovalRecord } from '../../../validate/agent-records/approval-record.ts'
import { assertOneOf, isPlainObject, ValidationError } from '../../../validate/checks.ts'
import { AgentUseError } from '../../access/agent-use-error.ts'
import type { AgentCredentials } from '../../access/credentials/agent-credentials.ts'
import { decideUse, type PassportRules, type UseActor } from '../../access/decision/use-decision.ts'
import { needsSignedIntent } from '../../access/intent-keys/signed-only.ts'
import { ownRecords } from '../../access/own-records.ts'
import type { ApprovalPosture } from '../../access/posture/agent-shield-approval.ts'
import { isRequestToldOften } from '../../evidence/audit/approval-requesters.ts'
import { createAuditWriter } from '../../evidence/audit/audit-writer.ts'
import type { AgentStore } from '../agent-store.ts'
import { SignedUseRefusal } from '../reservation/signed-use-refusal.ts'
import { EXPIRED } from './approval-store.ts'
import { approvalRequested } from './new-approval.ts'
import { denyIfStale, denyStaleApprovals } from './stale-approvals.ts'

/**
 * Handed to each route along with the caller. An agent's request needs agentCredentials: without
 * them its grant can't be bound, and the request is refused.
 */
interface ApprovalServices {
  store: AgentStore
  /** Null with the development token: then only people call. */
  agentCredentials: AgentCredentials | null
  passports: PassportRules | null
  posture: ApprovalPosture
  now: () => number
}

type ApprovalRequest = CallerRequest & ApprovalServices

/**
 * Changes only the entry for people and keeps the one for agents. `as const` keeps 'legacy' a
 * literal type.
 */
const LEGACY_USER_AND_OWN_AGENT = { ...USER_AND_OWN_AGENT, user: 'legacy' } as const
const DECISIONS = ['approve', 'deny'] as const

// biome-ignore format: a table reads by its columns
export const approvalRoutes: readonly ApiRoute<ApprovalServices>[] = [
  route('GET',  '/api/agent/approvals',             USER_AND_OWN_AGENT,        listApprovals),
  route('POST', '/api/agent/approvals',             LEGACY_USER_AND_OWN_AGENT, requestApproval),
  route('PUT',  '/api/agent/approvals/:id',         USER_ONLY,                 decideApproval),
  route('POST', '/api/agent/approvals/:id/consume', LEGACY_USER,               consumeApproval),
]

/**
 * Closes what has run out, then streams the rest page by page through one of two generators,
 * depending on who asks. Both yield undefined after each page as a pause.
 */
function listApprovals({ principal, query, store, agentCredentials, now }: ApprovalRequest) {
  const { userId } = principal
  // Both are read before anything is written or streamed, so a bad query still gets a clean 400.
  const status = readStatus(query)
  const limit = readLimit(query)
  const [grantId, runId] = [query.get('grantId'), query.get('runId')]
  // The run filter needs both values. With only one of them, for instance runId=run-2 without a
  // grantId, it is ignored and not refused.
  const filter = { status, run: grantId && runId ? { grantId, runId } : null }
  try {
    // Runs before the pages are read, so that `status=pending` doesn't list requests that have
    // already ended.
    store.denyOverdueApprovals(userId, now())
    denyStaleApprovals(store, userId, now())
  } catch {
    // With a full disk people can still read what waits for them.
  }

  function* ownOf(agent: AgentPrincipal) {
    const { agentId, agentUid } = agent
    const grantBoundTo = (grantId: string) => agentCredentials?.grantBoundTo(userId, grantId) ?? null
    for (const page of store.approvalPages(userId, { ...filter, agentId })) {
      const origins = store.approvalOrigins(userId, idsOf(page))
      // `has` matters here: most lookups may find no origin, and comparing undefined with agentUid
      // alone would hide all of those from the agent.
      const isAskedByOther = ({ id }: VaultApproval) => origins.has(id) && origins.get(id) !== agentUid
      yield* ownRecords(agent, page, grantBoundTo).filter((approval) => !isAskedByOther(approval))
      yield undefined
    }
  }

  /** Who asked is never read from the grant's binding: the owner or an earlier install may have asked. */
  function* withRequesters() {
    // The install noted at the hosted endpoint goes before the one found as requester. Where
    // neither is known, agentUid stays undefined.
    for (const page of store.approvalPages(userId, filter)) {
      const origins = store.approvalOrigins(userId, idsOf(page))
      const requesters = store.approvalRequesterInstalls(userId, idsOf(page))
      yield* page.map((approval) => ({
        ...approval,
        agentUid: origins.get(approval.id) ?? requesters.get(approval.id),
      }))
      yield undefined
    }
  }

  // Thousands of others may come before the next one that is listed, so each page is followed by a pause.
  const records = principal.kind === 'agent' ? ownOf(principal) : withRequesters()
  return recordsInPieces({}, firstOf(records, limit))
}

/** Leaves the pauses between the records. */
function* firstOf<OneRecord>(records: Iterable<OneRecord | undefined>, limit: number) {
  // Only real records count. The return comes straight after the last one, so no further page is
  // fetched for it. A limit of 2.5 gives two records: 1.5 is left, then 0.5. Infinity never runs
  // out.
  let left = limit
  for (const record of records) {
    yield record
    if (record !== undefined && --left < 1) return
  }
}

function idsOf(approvals: readonly VaultApproval[]): string[] {
  return approvals.map(({ id }) => id)
}

/** An account may have tens of thousands of answered approvals. */
function readLimit(query: URLSearchParams): number {
  const limit = Number(query.get('limit') ?? Number.POSITIVE_INFINITY)
  // Written as a negation so that NaN is refused too. An empty limit becomes 0 and is refused,
  // unlike an empty status; a missing one means no limit.
  if (!(limit >= 1)) throw new ValidationError('approval limit must be at least 1')
  return limit
}

function readStatus(query: URLSearchParams): ApprovalStatus | null {
  // `||` and not `??`, so that an empty status counts as none.
  const status = query.get('status') || null
  assertOneOf(status, [null, ...APPROVAL_STATUSES], 'invalid approval status')
  return status
}

/**
 * Everything that depends on the record alone is checked first, then the rest runs in one
 * transaction. The body is awaited before it, since the work inside is synchronous.
 */
async function requestApproval(asked: ApprovalRequest) {
  const { principal, store } = asked
  const body = await readCallerJson(asked)
  const record = isPlainObject(body) ? body.record : undefined
  assertAgentApprovalRecord(record, principal.userId)
  if (record.status !== 'pending') throw new ValidationError('new approval must be pending')
  // Must follow the assertion on the record, because `in` throws on a value that isn't an object.
  if ('intentHash' in record.inputSummary) {
    throw new ValidationError('intent-bound approvals come only from /api/agent/v2/approvals')
  }
  // Holds for agents only; a person's session may name any agent here.
  if (principal.kind === 'agent' && record.agentId !== principal.agentId) {
    throw forbidden('an agent can only ask for itself')
  }
  // Only the server says who decided, and when.
  const requested = { ...record, decidedAt: null, consumedAt: null, decidedBy: null }
  // Binding, request, withdrawals and event stand or fall together. If a later step throws, the
  // grant isn't left bound to an install that has asked for nothing.
  return json(200, { record: immediate(store.db, () => storeRequest(asked, requested)) })
}

/** Stores the request with the event that tells of it. Returns the earlier approval where the same was asked before. */
function storeRequest(asked: ApprovalRequest, requested: VaultApproval): VaultApproval {
  const { principal, store, agentCredentials, now } = asked
  const { userId } = principal
  assertUsePossible(asked, requested)
  // A person's session binds no grant and writes no event here. The null agentUid keeps its
  // requests apart from those the agent asks itself when room is made.
  if (principal.kind !== 'agent') {
    const { record, created } = store.requestAgentApproval(userId, requested)
    if (created) store.makeRoomForApproval({ userId, agentId: record.agentId, agentUid: null })
    return record
  }

  const { agentUid } = principal
  // Also refuses when there are no credentials at all, since the optional call then gives
  // undefined.
  if (!agentCredentials?.bindGrant(userId, requested.grantId, agentUid)) {
    throw forbidden('this grant belongs to another agent')
  }
  // Comes before the store looks for an earlier request, so that the lookup already sees what has
  // been withdrawn.
  denyStaleApprovals(store, userId, now())
  const { record, created } = store.requestAgentApproval(userId, requested)
  // Room is made only for a new request; a repeated one takes no further place. Once a repeat has
  // been logged often enough, the agent still gets its answer but no more events.
  if (created) store.makeRoomForApproval(principal)
  else if (isRequestToldOften(store.db, userId, record.id)) return record
  const writeAuditEvent = createAuditWriter(store, now)
  // Only the request that created the approval names its install in the log.
  writeAuditEvent({ ...approvalRequested(principal, record), agentUid: created ? agentUid : null })
  return record
}

/** Refuses to bother the owner with a use that would be refused even with their approval. */
function assertUsePossible(
  { principal, store, agentCredentials, passports, posture, now }: ApprovalRequest,
  { grantId, grantRevision, agentId, runId, operation, targetType, targetId }: VaultApproval,
) {
  const accountId = principal.userId
  const grant = store.getAgentGrant(accountId, grantId)
  const sources = { store, credentials: agentCredentials, passports, now, ...posture }
  // An agent is judged as the install behind its credential. For a person only the agent's name
  // from the record is known.
  const actor: UseActor =
    principal.kind === 'agent'
      ? { kind: 'agent', agentUid: principal.agentUid, hosted: principal.hosted === true }
      : { kind: 'legacy_user', agentId }
  // A missing grant gives undefined here, which equals no agentId, so it counts as not current.
  const isCurrent = grant?.agentId === agentId && grant.revision === grantRevision
  const use = { accountId, grant, actor, operation, targetType, targetId, runId }
  // Only 'deny' stops the request; any other decision leaves something the owner can answer. A
  // missing, changed or unsuitable grant gets the same message, so the caller can't tell which it
  // was.
  if (!isCurrent || decideUse(sources, use).decision === 'deny') throw forbidden('grant unavailable')
  // What is asked here binds no intent, so it could never approve such a use.
  if (needsSignedIntent(store, grant)) throw new SignedUseRefusal('signed_use_required')
}

/**
 * Brings the approval up to date first and only then looks at it, so that the owner can't approve
 * a request whose time or grant has run out since they loaded the list.
 */
async function decideApproval(asked: ApprovalRequest, approvalId: string) {
  const { principal, store, now } = asked
  const body = await readCallerJson(asked)
  const decision = isPlainObject(body) ? body.decision : undefined
  assertOneOf(decision, DECISIONS, 'invalid approval decision')
  const { userId } = principal
  store.accountGrantCaps.letOwnerAnswer(userId, approvalId, now())
  // Ends overdue requests of the whole account, while the next call looks at this one alone.
  store.denyOverdueApprovals(userId, now())
  denyIfStale(store, userId, approvalId, now())
  // Read after both passes, because they may just have set it. An unknown id gives undefined and
  // goes on to the store, as does an approval somebody has answered.
  const decidedBy = store.getAgentApproval(userId, approvalId)?.decidedBy
  if (decidedBy === EXPIRED || decidedBy === STALE) {
    throw new AgentUseError('request_expired', 409, 'this request is expired')
  }
  return json(200, store.decideAgentApproval(userId, approvalId, decision, `user:${userId}`))
}

function consumeApproval({ principal, store }: ApprovalRequest, approvalId: string) {
  const approval = store.getAgentApproval(principal.userId, approvalId)
  // An unknown approval skips this check and is left to the store, which also refuses one that
  // isn't approved or was consumed before.
  if (approval && 'intentHash' in approval.inputSummary) {
    throw new ValidationError('this approval is bound to a signed intent')
  }
  return json(200, store.consumeAgentApproval(principal.userId, approvalId))
}

/**
 * Adds a code of its own and a message, which sets these refusals apart from the bare 403 that
 * carries neither.
 */
function forbidden(message: string): AuthError {
  return new AuthError(message, 403, 'forbidden_principal')
}
