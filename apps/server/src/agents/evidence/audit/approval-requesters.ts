import type { Database } from '../../../database/open-database.ts'
import { sharedQuery } from '../../../database/query.ts'

interface RequesterRow {
  approval_id: string
  agent_uid: string | null
}

// For each approval, the index leads to the first event about it: an agent may have asked thousands of times again.
const FIND_REQUESTERS = `
  SELECT asked.value AS approval_id, (
    SELECT json_extract(record_json, '$.agentUid') FROM vault_agent_audit
    WHERE owner_user_id = ? AND event_type = 'approval.requested'
      AND json_extract(record_json, '$.approvalId') = asked.value
    ORDER BY seq LIMIT 1
  ) AS agent_uid
  FROM json_each(?) AS asked`

// Agents may ask again and again, and each time a line tells of it. The tenth is the last.
const FIND_TENTH_REQUEST = `
  SELECT 1 FROM vault_agent_audit
  WHERE owner_user_id = ? AND event_type = 'approval.requested' AND json_extract(record_json, '$.approvalId') = ?
  LIMIT 1 OFFSET 9`

/** Returns whether the log has told often enough that an agent has asked for this approval. */
export function isRequestToldOften(db: Database, ownerUserId: string, approvalId: string): boolean {
  return sharedQuery(db, FIND_TENTH_REQUEST).get(ownerUserId, approvalId) !== undefined
}

/**
 * Returns, by the ids of approvals, the installs that asked for them. Only the first event about an approval counts:
 * the request that created it wrote that one. Where it names no install, the approval is missing.
 */
export function approvalRequesters(db: Database, ownerUserId: string, approvalIds: readonly string[]) {
  const rows = sharedQuery<RequesterRow>(db, FIND_REQUESTERS).all(ownerUserId, JSON.stringify(approvalIds))
  const requesters = new Map<string, string>()
  for (const { approval_id, agent_uid } of rows) {
    if (agent_uid) requesters.set(approval_id, agent_uid)
  }
  return requesters
}
