import type { Database } from '../../database/open-database.ts'
import { sharedQuery } from '../../database/query.ts'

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
