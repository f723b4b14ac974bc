/**
 * The approvals of an account: what its agents asked the owner, and what the owner answered.
 *
 * An approval binds one operation of one run, with one input, under one revision of a grant. It waits until the owner
 * decides, and an approved one serves a single use. Nothing reopens one that was denied or consumed.
 */
import {
  type AccessGrant,
  type ApprovalBinding,
  type ApprovalStatus,
  STALE,
  uncoveredPart,
  useUnder,
  type VaultApproval,
} from '@orvane-tavra/agent-broker'
import { countRecord } from '../../../database/daily-growth.ts'
import type { Database } from '../../../database/open-database.ts'
import { query } from '../../../database/query.ts'
import { AuthError } from '../../../http/auth-error.ts'
import type { AgentPrincipal } from '../../../http/callers.ts'
import { createMinuteCounts } from '../../../lib/minute-counts.ts'
import { AccessDeniedError, RevisionConflictError } from '../../../lib/refusals.ts'
import { isIdTaken } from '../../access/available-id.ts'
import { assertMayStoreMore } from '../../access/growth-refusal.ts'
import { approvalRequesters } from '../../evidence/audit/approval-requesters.ts'

/** The decider of a request that the owner didn't answer in time. */
export const EXPIRED = 'system:expired'

/** Far more than an owner would read. */
const MAX_WAITING = 100
/** Of all agents together. With more, reading the list and "Stop all agents" would hold everybody up. */
export const MAX_OF_ACCOUNT = 5000
/** An install that asks without end leaves no more requests than these in a minute. */
const MAX_GIVING_WAY = 60

/** Who has asked. `agentUid` is null when a client has asked under the owner's own session. */
export interface Requester extends Pick<AgentPrincipal, 'userId' | 'agentId'> {
  agentUid: string | null
}

/** Agents ask more than their owner could read. */
export class TooManyWaiting extends AuthError {
  override name = 'TooManyWaiting'
  constructor() {
    super('too many requests wait for the owner', 429, 'rate_limited')
  }
}

interface ApprovalRow {
  record_json: string
}

interface Grants {
  get: (ownerUserId: string, grantId: string) => AccessGrant | null
}

// Finds what was asked in the same words. Whether the answer is for a use is for `approvalIsFor` to say. An approval that
// lets a paused agent go on has the same binding, but must never stand in for the approval of a use.
// By itself, SQLite would read every approval of the account for the few of this use.
const FIND_BY_BINDING = `
  SELECT record_json FROM vault_agent_approvals INDEXED BY idx_vault_approvals_binding
  WHERE owner_user_id = ? AND grant_id = ? AND grant_revision = ? AND run_id = ? AND operation = ? AND target_type = ?
    AND target_id = ? AND json_extract(record_json, '$.inputDigest') = ? AND purpose = ?
    AND NOT EXISTS (SELECT 1 FROM tavra_agent_cap_approvals WHERE approval_id = vault_agent_approvals.id)
  ORDER BY created_at DESC, rowid DESC LIMIT 1`

const INSERT = `
  INSERT INTO vault_agent_approvals (id, owner_user_id, grant_id, grant_revision, run_id, operation, target_type,
    target_id, purpose, status, record_json, created_at, updated_at)
  VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`

/** ?1 is the time. */
const DENY_PENDING = `
  UPDATE vault_agent_approvals SET
    status = 'denied', updated_at = ?1,
    record_json = json_set(record_json, '$.status', 'denied', '$.decidedBy', ?2, '$.decidedAt', ?1)
  WHERE owner_user_id = ?3 AND status = 'pending'`

/** An index of the table holds this very expression. */
const AGENT_ID = "json_extract(record_json, '$.agentId')"
const FIND_PENDING_OF_AGENT = `
  SELECT id, EXISTS (SELECT 1 FROM tavra_agent_cap_approvals WHERE approval_id = vault_agent_approvals.id) AS ends_pause
  FROM vault_agent_approvals INDEXED BY idx_vault_approvals_owner_status
  WHERE owner_user_id = ? AND ${AGENT_ID} = ? AND status = 'pending' ORDER BY rowid`
/** Sorts behind every ISO time. */
const END_OF_TIME = '~'
const PAGE_SIZE = 200

export interface ApprovalFilter {
  status?: ApprovalStatus | null
  /** The agent's name. */
  agentId?: string | null
  /** Only what was asked under this grant in this run. */
  run?: { grantId: string; runId: string } | null
}

interface PlacedRow {
  /** Null for an approval that the filter leaves out. */
  record_json: string | null
  created_at: string
  rowid: number
}

export type ApprovalStore = ReturnType<typeof createApprovalStore>

/** The approvals as the server's store has them. */
export interface AgentApprovals {
  findAgentApproval: ApprovalStore['find']
  getAgentApproval: ApprovalStore['get']
  requestAgentApproval: ApprovalStore['request']
  approvalPages: ApprovalStore['pages']
  makeRoomForApproval: ApprovalStore['makeRoom']
  decideAgentApproval: ApprovalStore['decide']
  withdrawAgentApprovals: ApprovalStore['withdraw']
  consumeAgentApproval: ApprovalStore['consume']
  approvalRequesterInstalls: ApprovalStore['requesterInstalls']
}

export function createApprovalStore(db: Database, grants: Grants, now: () => number) {
  const findByBinding = query<ApprovalRow>(db, FIND_BY_BINDING)
  const findById = query<ApprovalRow>(
    db,
    'SELECT record_json FROM vault_agent_approvals WHERE id = ? AND owner_user_id = ?',
  )
  const findPending = query<{ id: string; ends_pause: number }>(db, FIND_PENDING_OF_AGENT)
  const findLastPossible = query(
    db,
    `SELECT 1 FROM vault_agent_approvals WHERE owner_user_id = ? AND status = 'pending' LIMIT 1 OFFSET ${MAX_OF_ACCOUNT - 1}`,
  )
  const denyListed = query(db, `${DENY_PENDING} AND id IN (SELECT value FROM json_each(?4))`)
  const givenWay = createMinuteCounts(now)
  // Old requests to end a pause are deleted, but their tags stay. A page may still show such a request: under its id, the
  // owner's answer must reach no other.
  const findTag = query(db, 'SELECT 1 FROM tavra_agent_cap_approvals WHERE approval_id = ?')
  const insert = query(db, INSERT)
  const update = query(
    db,
    'UPDATE vault_agent_approvals SET status = ?, record_json = ?, updated_at = ? WHERE id = ? AND status = ?',
  )

  /** Returns the newest approval with this binding, whatever its status. */
  function find(ownerUserId: string, binding: ApprovalBinding): VaultApproval | null {
    const { grantId, grantRevision, runId, operation, targetType, targetId, purpose, inputDigest } = binding
    const place = [ownerUserId, grantId, grantRevision, runId, operation, targetType, targetId]
    return approvalOf(findByBinding.get(...place, inputDigest, purpose))
  }

  function get(ownerUserId: string, approvalId: string): VaultApproval | null {
    return approvalOf(findById.get(approvalId, ownerUserId))
  }

  /**
   * Stores a request, or returns the approval that an equal one has already led to: asking again neither reopens a
   * denied request nor renews a consumed one. Only what the server has withdrawn by itself may be asked again. With `fresh`
   * the request is always stored. Runs in the caller's transaction.
   */
  function request(ownerUserId: string, record: VaultApproval, { fresh = false } = {}) {
    if (record.ownerUserId !== ownerUserId) throw new AccessDeniedError()
    assertGrantCovers(grants.get(ownerUserId, record.grantId), record)
    const earlier = fresh ? null : find(ownerUserId, record)
    if (earlier && earlier.decidedBy !== STALE) return { record: earlier, created: false }

    assertMayStoreMore(db, ownerUserId, record.agentId)
    if (findLastPossible.get(ownerUserId)) throw new TooManyWaiting()
    const isTaken = isIdTaken(db, 'vault_agent_approvals', record.id, ownerUserId)
    if (isTaken || findTag.get(record.id)) throw new RevisionConflictError(0)
    const { id, grantId, grantRevision, runId, operation, targetType, targetId, purpose, status } = record
    const place = [ownerUserId, grantId, grantRevision, runId, operation, targetType, targetId]
    // Clients may write times in several ways, and only one of them sorts.
    const createdAt = new Date(record.createdAt).toISOString()
    const recordJson = JSON.stringify(record)
    insert.run(id, ...place, purpose, status, recordJson, createdAt, new Date(now()).toISOString())
    countRecord(db, ownerUserId, record.agentId, recordJson)
    return { record, created: true }
  }

  /**
   * Returns the approvals in pages, the newest first. Each page is read when it is asked for, and can be empty: what the
   * filter asks for may stand behind a hundred thousand other approvals.
   */
  function* pages(ownerUserId: string, filter: ApprovalFilter = {}): Generator<VaultApproval[], void> {
    const { status, agentId, run } = filter
    // The first one leads to the fewest approvals. Each index has them in their order.
    const [index, ...filters] = [
      ...(run ? [{ name: 'run', sql: 'grant_id = ? AND run_id = ?', values: [run.grantId, run.runId] }] : []),
      ...(status ? [{ name: 'owner_status', sql: 'status = ?', values: [status] }] : []),
      ...(agentId ? [{ name: 'owner_agent', sql: `${AGENT_ID} = ?`, values: [agentId] }] : []),
      { name: 'owner_time', sql: 'TRUE', values: [] },
    ]
    const findNext = (place: string) =>
      query<PlacedRow>(
        db,
        `SELECT iif(${['TRUE', ...filters.map(({ sql }) => sql)].join(' AND ')}, record_json, NULL) AS record_json,
           created_at, rowid
         FROM vault_agent_approvals INDEXED BY idx_vault_approvals_${index!.name}
         WHERE owner_user_id = ? AND ${index!.sql} AND ${place} ORDER BY created_at DESC, rowid DESC LIMIT ?`,
      )
    // Asked apart: clients say when they asked, and all of an account's approvals can be of the same moment.
    const findSameMoment = findNext('created_at = ? AND rowid < ?')
    const findEarlier = findNext('created_at < ?')
    const values = [...filters.flatMap(({ values }) => values), ownerUserId, ...index!.values]
    let last: Pick<PlacedRow, 'created_at' | 'rowid'> | undefined = { created_at: END_OF_TIME, rowid: 0 }
    while (last) {
      const { created_at, rowid } = last
      const rows = findSameMoment.all(...values, created_at, rowid, PAGE_SIZE)
      if (rows.length < PAGE_SIZE) rows.push(...findEarlier.all(...values, created_at, PAGE_SIZE - rows.length))
      if (rows.length > 0)
        yield rows.flatMap(({ record_json }) => (record_json === null ? [] : JSON.parse(record_json)))
      last = rows.length === PAGE_SIZE ? rows.at(-1) : undefined
    }
  }

  function list(ownerUserId: string, status: ApprovalStatus | null = null): VaultApproval[] {
    return [...pages(ownerUserId, { status })].flat()
  }

  /**
   * To be called between storing an agent's request and logging it. An agent that asks without end would bury what the owner
   * is really asked, so the oldest request of this very agent gives way. When too many have given way, the new one is refused.
   */
  function makeRoom({ userId, agentId, agentUid }: Requester) {
    const waiting = findPending.all(userId, agentId)
    if (waiting.length <= MAX_WAITING) return
    // Others can have asked under the same name, such as a program with the owner's own session.
    const ids = waiting.map(({ id }) => id)
    const requesters = approvalRequesters(db, userId, ids)
    const earlier = waiting.filter(({ id }) => (requesters.get(id) ?? null) === agentUid)
    if (earlier.length < MAX_WAITING) return
    const oldest = earlier.find(({ ends_pause }) => !ends_pause)
    const requester = `${userId} ${agentUid ?? agentId}`
    if (!oldest || givenWay.of(requester) >= MAX_GIVING_WAY) throw new TooManyWaiting()
    givenWay.add(requester)
    decide(userId, oldest.id, 'deny', STALE)
  }

  function decide(ownerUserId: string, approvalId: string, decision: 'approve' | 'deny', decidedBy: string) {
    const approval = existing(ownerUserId, approvalId)
    const status = decision === 'approve' ? 'approved' : 'denied'
    const decidedAt = new Date(now()).toISOString()
    const record: VaultApproval = { ...approval, status, decidedBy, decidedAt }
    if (!replace('pending', record, decidedAt)) throw new AccessDeniedError('approval already decided')
    return { record }
  }

  /** Denies, all at once, those of these requests that still wait for the owner. */
  function withdraw(ownerUserId: string, approvalIds: readonly string[], decidedBy: string) {
    if (approvalIds.length === 0) return
    denyListed.run(new Date(now()).toISOString(), decidedBy, ownerUserId, JSON.stringify(approvalIds))
  }

  function consume(ownerUserId: string, approvalId: string) {
    const approval = existing(ownerUserId, approvalId)
    if (approval.status !== 'approved') throw new AccessDeniedError('approval not approved')
    const consumedAt = new Date(now()).toISOString()
    const record: VaultApproval = { ...approval, status: 'consumed', consumedAt }
    if (!replace('approved', record, consumedAt)) throw new AccessDeniedError('approval changed before execution')
    return { record }
  }

  function existing(ownerUserId: string, approvalId: string): VaultApproval {
    const approval = get(ownerUserId, approvalId)
    if (!approval) throw new AccessDeniedError('approval unavailable')
    return approval
  }

  /** Writes the next state only over this earlier status, and returns whether that was still there. */
  function replace(earlier: ApprovalStatus, record: VaultApproval, at: string): boolean {
    return update.run(record.status, JSON.stringify(record), at, record.id, earlier).changes === 1
  }

  return {
    find,
    get,
    request,
    list,
    pages,
    makeRoom,
    decide,
    withdraw,
    consume,
    requesterInstalls: (ownerUserId: string, approvalIds: readonly string[]) =>
      approvalRequesters(db, ownerUserId, approvalIds),
  }
}

/** Denies everything that waits for the owner, and returns how much that was. `at` is an ISO time. */
export function denyWaitingApprovals(db: Database, ownerUserId: string, decidedBy: string, at: string): number {
  return query(db, DENY_PENDING).run(at, decidedBy, ownerUserId).changes
}

/** The ids of what waits for the owner. */
export function waitingApprovalsSql(ownerUserId: string): string {
  return `SELECT id FROM vault_agent_approvals WHERE owner_user_id = ${ownerUserId} AND status = 'pending'`
}

function approvalOf(row: ApprovalRow | undefined): VaultApproval | null {
  return row ? JSON.parse(row.record_json) : null
}

/** Which item the use is for, and in which run, was judged by the decision about the use. */
function assertGrantCovers(grant: AccessGrant | null, approval: VaultApproval) {
  const { grantRevision, agentId, operation, purpose } = approval
  const asked = grant && { ...useUnder(grant, { operation }), grantRevision, agentId, purpose }
  const uncovered = asked && uncoveredPart(grant, asked)
  if (grant?.status !== 'active' || uncovered === 'grantRevision' || uncovered === 'agentId') {
    throw new AccessDeniedError('approval does not match an active grant revision')
  }
  if (uncovered) throw new AccessDeniedError('approval does not match the grant')
}
