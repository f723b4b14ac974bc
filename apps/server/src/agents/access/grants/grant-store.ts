/**
 * The grants: what each agent may use, how often and until when.
 *
 * What a grant allows is decided when it is created. Later writes only take something away, and a revoked grant stays
 * revoked. Uses are counted by the server alone. An agent can hand a part of its grant to another agent as a child grant:
 * whatever revokes a grant also revokes everything that was handed on from it, in the same transaction.
 */
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import type { Database } from '../../../database/open-database.ts'
import { query, sharedQuery } from '../../../database/query.ts'
import { joinOrBegin } from '../../../database/transaction.ts'
import { AccessDeniedError } from '../../../lib/refusals.ts'
import { assertNextRevision } from '../../../lib/revision-rule.ts'
import { finish, type Steps } from '../../../lib/steps.ts'
import { assertGrantTarget } from '../../../records/targets.ts'
import { LINEAGE_FIELDS } from '../../../validate/agent-records/grant-record.ts'
import { assertGrantSpend, assertSpendCents } from '../../../validate/agent-records/grant-spend.ts'
import { isIdTaken } from '../available-id.ts'
import { createGrantLimit, weighGrants, weightOf } from './grant-limit.ts'
import { assertGrantUpdateOnlyNarrows } from './narrowing.ts'

interface GrantRow {
  record_json: string
}

interface ListedRow extends GrantRow {
  rowid: number
  updated_at: string
}

/** Whose grants are read. By default those of all agents, and also those that were revoked. */
export interface GrantFilter {
  /** The agent's name. */
  agentId?: string
  withRevoked?: boolean
}

/** How many are read at once. They take a millisecond or two. */
const PART = 200
/** What a grant takes in memory, with all that is worked out about it. */
const GRANT_BYTES = 4000

/** In the order of the rows, which an index has by their status. */
const findPartSql = (ofAgent: string) => `
  SELECT rowid, updated_at, record_json FROM vault_access_grants
  WHERE owner_user_id = ? ${ofAgent} AND status = ? AND rowid > ? ORDER BY rowid LIMIT ${PART}`

const SAVE_GRANT = `
  INSERT INTO vault_access_grants (
    id, owner_user_id, agent_id, revision, status, used_count, max_uses, expires_at, target_type, target_id,
    record_json, updated_at
  ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
  ON CONFLICT (id) DO UPDATE SET
    agent_id = excluded.agent_id, revision = excluded.revision, status = excluded.status,
    used_count = excluded.used_count, max_uses = excluded.max_uses, expires_at = excluded.expires_at,
    target_type = excluded.target_type, target_id = excluded.target_id, record_json = excluded.record_json,
    updated_at = excluded.updated_at
  WHERE owner_user_id = excluded.owner_user_id`

const REVOKE_ACTIVE = `
  UPDATE vault_access_grants SET
    status = 'revoked', revision = revision + 1, updated_at = ?1,
    record_json = json_set(record_json, '$.status', 'revoked', '$.revision', revision + 1, '$.updatedAt', ?1)
  WHERE owner_user_id = ?2 AND status = 'active'`

/** ?3 is a list of ids as JSON. What was handed on from these grants goes with them. */
const REVOKE_LISTED = `
  ${REVOKE_ACTIVE} AND id IN (
    WITH RECURSIVE ended (id) AS (
      SELECT value FROM json_each(?3)
      UNION
      SELECT child.id FROM ended CROSS JOIN vault_access_grants AS child
      WHERE child.owner_user_id = ?2 AND json_extract(child.record_json, '$.parentGrantId') = ended.id
    )
    SELECT id FROM ended)`

/** The write holds only if the grant is still the one that was read, and has a use left. */
const COUNT_USE = `
  UPDATE vault_access_grants SET used_count = used_count + 1, revision = revision + 1, updated_at = ?, record_json = ?
  WHERE id = ? AND owner_user_id = ? AND revision = ? AND status = 'active' AND used_count < max_uses`

/** ?1 is the owner, ?2 the grant and ?3 the time. */
const COUNT_BELOW = `
  WITH RECURSIVE below (id, counts) AS (
    VALUES (?2, FALSE)
    UNION ALL
    SELECT child.id, used_count = 0 OR (status = 'active' AND used_count < max_uses)
    FROM below CROSS JOIN vault_access_grants AS child
    WHERE owner_user_id = ?1 AND json_extract(record_json, '$.parentGrantId') = below.id
      AND json_extract(record_json, '$.createdAt') > ?3
  )
  SELECT count(*) AS count FROM below WHERE counts`

export type GrantStore = ReturnType<typeof createGrantStore>

/** The store as this room needs it: the grants, and the database with the room's other tables. */
export interface AgentGrants {
  readonly db: Database
  listAgentGrants: GrantStore['list']
  readAgentGrants: GrantStore['read']
  getAgentGrant: GrantStore['get']
  putAgentGrant: GrantStore['put']
  makeRoomForAgentGrants: GrantStore['makeRoom']
  putStagedAgentGrants: GrantStore['putStaged']
  putChildAgentGrant: GrantStore['putChild']
  revokeAgentGrant: GrantStore['revoke']
  countGrantsBelow: GrantStore['countBelow']
}

export function createGrantStore(db: Database, now: () => number) {
  const find = query<GrantRow>(db, 'SELECT record_json FROM vault_access_grants WHERE id = ? AND owner_user_id = ?')
  const save = query(db, SAVE_GRANT)
  const findChildren = query<{ id: string }>(
    db,
    "SELECT id FROM vault_access_grants WHERE owner_user_id = ? AND json_extract(record_json, '$.parentGrantId') = ?",
  )
  const countAllBelow = query<{ count: number }>(db, COUNT_BELOW)
  const revokeOne = query(db, `${REVOKE_ACTIVE} AND id = ?3`)
  const saveUse = query(db, COUNT_USE)
  const limit = createGrantLimit(db)

  /** Returns the owner's grants, or those under one agent's name, the last changed first. */
  function* read(ownerUserId: string, { agentId, withRevoked = true }: GrantFilter = {}): Steps<AccessGrant[]> {
    yield GRANT_BYTES * weighGrants(db, ownerUserId, agentId)
    const [ofAgent, whose] = agentId === undefined ? ['', [ownerUserId]] : ['AND agent_id = ?', [ownerUserId, agentId]]
    const findNext = sharedQuery<ListedRow>(db, findPartSql(ofAgent))
    // By their rows, since one comes twice that is revoked meanwhile.
    const found = new Map<number, { changedAt: string; grant: AccessGrant }>()
    for (const status of withRevoked ? ['active', 'revoked'] : ['active']) {
      let rows: ListedRow[] = []
      do {
        rows = findNext.all(...whose, status, rows.at(-1)?.rowid ?? 0)
        for (const row of rows) found.set(row.rowid, { changedAt: row.updated_at, grant: recordOf(row) })
        yield
      } while (rows.length === PART)
    }
    return [...found.values()].sort(lastChangedFirst).map(({ grant }) => grant)
  }

  /** The same at once. */
  function list(ownerUserId: string): AccessGrant[] {
    return finish(read(ownerUserId))
  }

  function get(ownerUserId: string, grantId: string): AccessGrant | null {
    const row = find.get(grantId, ownerUserId)
    return row ? recordOf(row) : null
  }

  /** Stores a new grant, or narrows or revokes the stored one. `ifRevision` is the revision that the write replaces. */
  function put(ownerUserId: string, record: AccessGrant, ifRevision: number | null = null) {
    return joinOrBegin(db, () => write(ownerUserId, record, ifRevision))
  }

  /** To be called before many grants are stored, so that this needs no long transaction. */
  function makeRoom(ownerUserId: string, count: number) {
    return limit.makeRoom(ownerUserId, count, isoNow())
  }

  /**
   * Stores many new grants for one agent, which stand ready in a table of their own with what differs between them. The caller
   * has checked them. Needs an open transaction.
   */
  function putStaged(ownerUserId: string, agentId: string, { table, count }: { table: string; count: number }) {
    const at = isoNow()
    limit.assertRoom(ownerUserId, count, at)
    query(
      db,
      `INSERT INTO vault_access_grants
       SELECT id, ?, ?, 1, 'active', 0, max_uses, expires_at, target_type, target_id, record_json, ? FROM ${table}
       WHERE record_json IS NOT NULL ORDER BY position`,
    ).run(ownerUserId, agentId, at)
  }

  /** Stores what one agent hands to another. Only for the transaction that has checked it against the parent grant. */
  function putChild(ownerUserId: string, record: AccessGrant) {
    if (!db.isTransaction || !record.parentGrantId) throw new AccessDeniedError('delegation transaction required')
    if (get(ownerUserId, record.id)) throw new AccessDeniedError('grant already exists')
    return write(ownerUserId, record, null, { isDelegation: true })
  }

  function write(
    ownerUserId: string,
    record: AccessGrant,
    ifRevision: number | null,
    { isDelegation = false } = {},
  ): { record: AccessGrant } {
    assertSpendCents(record.spendPerUseCents ?? 0)
    if (record.ownerUserId !== ownerUserId) throw new AccessDeniedError()
    const isStored = isIdTaken(db, 'vault_access_grants', record.id, ownerUserId)
    assertGrantTarget(db, ownerUserId, record.target)
    const stored = isStored ? get(ownerUserId, record.id) : null
    assertGrantSpend(record, stored)
    if (!stored && !isDelegation && LINEAGE_FIELDS.some((field) => record[field] !== undefined)) {
      throw new AccessDeniedError('child grants require delegation')
    }
    assertNextRevision(stored?.revision ?? 0, ifRevision, record.revision)
    const recordJson = JSON.stringify(record)
    if (stored) {
      if (record.usedCount !== stored.usedCount) throw new AccessDeniedError('grant use count is server managed')
      assertGrantUpdateOnlyNarrows(stored, record)
    } else if (record.usedCount !== 0) {
      throw new AccessDeniedError('new grant must start unused')
    } else {
      limit.assertRoom(ownerUserId, weightOf(recordJson), isoNow())
    }

    save.run(
      record.id,
      ownerUserId,
      record.agentId,
      record.revision,
      record.status,
      record.usedCount,
      record.maxUses,
      record.expiresAt ?? null,
      record.target.type,
      record.target.id,
      recordJson,
      isoNow(),
    )
    if (record.status === 'revoked') revokeDescendants(ownerUserId, record.id, record.updatedAt)
    return { record }
  }

  /**
   * Revokes a grant whatever its revision is. Each use raises the revision, so an agent that keeps using the grant could
   * otherwise hold the owner off.
   */
  function revoke(ownerUserId: string, grantId: string, at = isoNow()): { record: AccessGrant } {
    return joinOrBegin(db, () => {
      revokeOne.run(at, ownerUserId, grantId)
      const record = get(ownerUserId, grantId)
      if (!record) throw new AccessDeniedError('grant unavailable')
      revokeDescendants(ownerUserId, grantId, at)
      return { record }
    })
  }

  /** Revokes everything that was handed on from a grant, however far. Needs an open transaction. */
  function revokeDescendants(ownerUserId: string, grantId: string, at: string) {
    // The loop also visits the ids that are added while it runs.
    const reached = new Set([grantId])
    for (const parentId of reached) {
      for (const { id } of findChildren.all(ownerUserId, parentId)) {
        if (!reached.has(id)) revokeOne.run(at, ownerUserId, id)
        reached.add(id)
      }
    }
  }

  /**
   * Counts what was handed on from a grant since then, however far, except what was used and is revoked or used up. What
   * was handed on before then is not followed any further.
   */
  function countBelow(ownerUserId: string, grantId: string, since: string): number {
    return countAllBelow.get(ownerUserId, grantId, since)!.count
  }

  /** Counts one use of a grant as it was read. Returns null when the grant has changed since or has no use left. */
  function countUse(grant: AccessGrant, at: string): AccessGrant | null {
    const used = { ...grant, usedCount: grant.usedCount + 1, revision: grant.revision + 1, updatedAt: at }
    const { changes } = saveUse.run(at, JSON.stringify(used), grant.id, grant.ownerUserId, grant.revision)
    return changes === 1 ? used : null
  }

  const isoNow = () => new Date(now()).toISOString()

  return { read, list, get, put, makeRoom, putStaged, putChild, revoke, revokeDescendants, countBelow, countUse }
}

/** Revokes many grants at once, with all that was handed on from them. `at` is an ISO time. */
export function revokeGrants(db: Database, ownerUserId: string, ids: readonly string[], at: string) {
  if (ids.length > 0) sharedQuery(db, REVOKE_LISTED).run(at, ownerUserId, JSON.stringify(ids))
}

/** Revokes what was given to any agent of this name. `at` is an ISO time. */
export function revokeGrantsOfName(db: Database, ownerUserId: string, agentId: string, at: string) {
  const findActive = "SELECT id FROM vault_access_grants WHERE owner_user_id = ? AND agent_id = ? AND status = 'active'"
  const active = sharedQuery<{ id: string }>(db, findActive).all(ownerUserId, agentId)
  revokeGrants(
    db,
    ownerUserId,
    active.map(({ id }) => id),
    at,
  )
}

/** Revokes the owner's active grants and returns how many there were. `at` is an ISO time. */
export function revokeAllGrants(db: Database, ownerUserId: string, at: string): number {
  return query(db, REVOKE_ACTIVE).run(at, ownerUserId).changes
}

type Changed = { changedAt: string; grant: Pick<AccessGrant, 'id'> }

function lastChangedFirst(one: Changed, other: Changed): number {
  if (one.changedAt !== other.changedAt) return one.changedAt < other.changedAt ? 1 : -1
  return one.grant.id < other.grant.id ? -1 : 1
}

function recordOf({ record_json }: GrantRow): AccessGrant {
  return JSON.parse(record_json)
}
