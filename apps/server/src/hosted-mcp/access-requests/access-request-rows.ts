import type { AgentAccessRequest } from '@orvane-tavra/web-core/records'
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'

/** A request as it is stored. Times are in milliseconds. */
export interface AccessRequestRow {
  id: string
  account_id: string
  agent_id: string
  agent_uid: string
  /** The credential of the connection that asked. */
  credential_id: string
  /** The site's origin. */
  site: string
  host: string
  purpose: string
  operation: 'USE'
  status: AgentAccessRequest['status']
  grant_id: string | null
  created_at: number
  expires_at: number
  decided_at: number | null
  decided_by: string | null
}

const INSERT = `
  INSERT INTO tavra_agent_access_requests (
    id, account_id, agent_id, agent_uid, credential_id, site, host, purpose, operation, status, created_at, expires_at
  ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, 'USE', 'pending', ?, ?)`

/**
 * Naming every status lets SQLite use the index of the table, and not read all that the account was ever asked. Requests
 * that lie ahead were made while the clock was wrong.
 */
const COUNT_RECENT = `
  SELECT count(*) AS count FROM tavra_agent_access_requests
  WHERE account_id = ? AND status IN ('pending', 'approved', 'denied', 'expired') AND created_at > ? AND created_at < ?
    AND credential_id = ?`

const LIST_PENDING = `
  SELECT * FROM tavra_agent_access_requests WHERE account_id = ? AND status = 'pending' AND expires_at > ?
  ORDER BY created_at DESC, rowid DESC`

const DECIDE = `
  UPDATE tavra_agent_access_requests SET status = ?, grant_id = ?, decided_at = ?, decided_by = ?
  WHERE id = ? AND status = 'pending'`

const FIND_BY_GRANT = `
  SELECT * FROM tavra_agent_access_requests WHERE account_id = ? AND grant_id = ? AND status = 'approved'
  ORDER BY decided_at DESC, rowid DESC LIMIT 1`

export function createAccessRequestRows(db: Database) {
  return {
    add: query(db, INSERT),
    find: query<AccessRequestRow>(db, 'SELECT * FROM tavra_agent_access_requests WHERE id = ? AND account_id = ?'),
    /** Returns the owner's newest approval, should several have led to one grant. */
    findByGrant: query<AccessRequestRow>(db, FIND_BY_GRANT),
    findPending: query<{ id: string; site: string }>(
      db,
      `SELECT id, site FROM tavra_agent_access_requests WHERE account_id = ? AND credential_id = ? AND status = 'pending'`,
    ),
    countPending: query<{ count: number }>(
      db,
      "SELECT count(*) AS count FROM tavra_agent_access_requests WHERE account_id = ? AND status = 'pending'",
    ),
    countRecent: query<{ count: number }>(db, COUNT_RECENT),
    listPending: query<AccessRequestRow>(db, LIST_PENDING),
    decide: query(db, DECIDE),
    expire: query(
      db,
      `UPDATE tavra_agent_access_requests SET status = 'expired', decided_at = ?1, decided_by = 'system:expired'
       WHERE account_id = ?2 AND status = 'pending' AND expires_at <= ?1`,
    ),
    denyAll: query(
      db,
      `UPDATE tavra_agent_access_requests SET status = 'denied', decided_at = ?, decided_by = ?
       WHERE account_id = ? AND status = 'pending'`,
    ),
  }
}

/** Returns what the owner sees. Install, connection and decider stay on the server. */
export function requestView(row: AccessRequestRow): AgentAccessRequest {
  return {
    id: row.id,
    agentId: row.agent_id,
    site: row.site,
    host: row.host,
    purpose: row.purpose,
    operation: row.operation,
    status: row.status,
    grantId: row.grant_id,
    createdAt: isoTime(row.created_at),
    expiresAt: isoTime(row.expires_at),
    decidedAt: row.decided_at === null ? null : isoTime(row.decided_at),
  }
}

function isoTime(ms: number): string {
  return new Date(ms).toISOString()
}
