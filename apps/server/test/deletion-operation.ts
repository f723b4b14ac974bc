/*
 * Writes a deletion straight into the database, so that a test can begin with one in the state it
 * needs.
 */
import type { Database } from '../src/database/open-database.ts'
import { query } from '../src/database/query.ts'

/**
 * The five placeholders are filled by position in `recordDeletion`; the other columns are fixed.
 */
const SAVE = `
  INSERT INTO deletion_operations (operation_id, account_id, action, expected_json, state, status_token_hash,
    status_expires_at, commit_session_hash, commit_intent_hash, replay_until, created_at, updated_at, finalised_at)
  VALUES (?, ?, 'account-delete', '{}', ?, '', 0, '', '', 0, 0, ?, ?)`

interface Operation {
  operationId?: string
  state?: 'pending' | 'retrying' | 'complete'
  updatedAt?: number
  finalisedAt?: number | null
}

/** Puts on record that the account is being deleted in several applications. */
export function recordDeletion(
  db: Database,
  accountId: string,
  { operationId = accountId, state = 'retrying', updatedAt = 0, finalisedAt = null }: Operation = {},
) {
  // With no options, account `bea` gets operation id `bea`, state `retrying`, `updated_at` 0 and
  // no `finalised_at`.
  query(db, SAVE).run(operationId, accountId, state, updatedAt, finalisedAt)
}
