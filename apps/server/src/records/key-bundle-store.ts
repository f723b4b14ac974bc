/*
 * Keeps one key bundle per account, as JSON text beside its revision and the sequence number of
 * its latest change. A write has its revision checked against the stored row, appends the record
 * to the change feed, and then saves the text, time and sequence number that the feed returned, so
 * the append has to come first.
 */
import type { KeyBundle, WriteResult } from '@orvane-tavra/web-core/records'
import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'
import { assertNextRevision } from '../lib/revision-rule.ts'
import type { ChangeFeed } from './change-feed.ts'

const SAVE_KEY_BUNDLE = `
  INSERT INTO key_bundles (user_id, revision, record_json, sync_seq, updated_at) VALUES (?, ?, ?, ?, ?)
  ON CONFLICT (user_id) DO UPDATE SET
    revision = excluded.revision, record_json = excluded.record_json,
    sync_seq = excluded.sync_seq, updated_at = excluded.updated_at`

export function createKeyBundleStore(db: Database, feed: ChangeFeed) {
  const findRecord = query<{ record_json: string }>(db, 'SELECT record_json FROM key_bundles WHERE user_id = ?')
  const findStored = query<{ revision: number; sync_seq: number }>(
    db,
    'SELECT revision, sync_seq FROM key_bundles WHERE user_id = ?',
  )
  const save = query(db, SAVE_KEY_BUNDLE)

  function get(userId: string): KeyBundle | null {
    const stored = findRecord.get(userId)
    return stored ? JSON.parse(stored.record_json) : null
  }

  /** Stores the next revision of an account's key bundle, and the change. Needs an open transaction. */
  function put(userId: string, record: KeyBundle, ifRevision: number | null): WriteResult<KeyBundle> {
    const stored = findStored.get(userId)
    assertNextRevision(stored?.revision ?? 0, ifRevision, record.revision)

    // There is one bundle per account, so the account's id is also the record's id. For a first
    // bundle, no earlier sequence number is handed over.
    const { syncSeq, recordJson, writtenAt } = feed.append(userId, 'userKeyBundle', userId, record, stored?.sync_seq)
    save.run(userId, record.revision, recordJson, syncSeq, writtenAt)
    return { record, syncSeq }
  }

  return { get, put }
}
