/*
 * Stores one sharing identity per account as JSON text, with the revision that the next write is
 * checked against. Nothing is appended to a change feed here, so a write returns the record
 * without a sequence number.
 */
import type { SharingIdentity } from '@orvane-tavra/web-core/records'
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { assertNextRevision } from '../../lib/revision-rule.ts'

/** The key directory: every account's public sharing keys, which other people need to share something with it. */
export function createSharingIdentities(db: Database) {
  const findRecord = query<{ record_json: string }>(db, 'SELECT record_json FROM sharing_identities WHERE user_id = ?')
  const findRevision = query<{ revision: number }>(db, 'SELECT revision FROM sharing_identities WHERE user_id = ?')
  const save = query(
    db,
    'INSERT OR REPLACE INTO sharing_identities (user_id, revision, record_json, updated_at) VALUES (?, ?, ?, ?)',
  )

  function get(userId: string): SharingIdentity | null {
    const stored = findRecord.get(userId)
    return stored ? JSON.parse(stored.record_json) : null
  }

  function put(userId: string, record: SharingIdentity, ifRevision: number | null) {
    // An account without an identity counts as revision 0. The check has to come before saving,
    // since the statement replaces whatever row is there.
    assertNextRevision(findRevision.get(userId)?.revision ?? 0, ifRevision, record.revision)
    save.run(userId, record.revision, JSON.stringify(record), new Date().toISOString())
    return { record }
  }

  return { get, put }
}
