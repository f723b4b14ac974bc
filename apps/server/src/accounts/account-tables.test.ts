/*
 * Runs the table setup on a database with an older layout and compares the rows before and after.
 * The old rows have to survive with values for the columns added since, and a second run has to
 * change nothing.
 */
import { expect, it } from 'vitest'
import { query } from '../database/query.ts'
import { CiphertextStore } from '../store/ciphertext-store.ts'
import { createAccountTables } from './account-tables.ts'

/** The tables that have grown since, as an early release made them. */
const EARLY_TABLES = `
  CREATE TABLE accounts (id TEXT PRIMARY KEY, email TEXT NOT NULL UNIQUE, password_record TEXT NOT NULL,
    recovery_record TEXT, created_at INTEGER NOT NULL, credentials_updated_at INTEGER NOT NULL) STRICT;
  CREATE TABLE account_login_states (id_hash TEXT PRIMARY KEY, account_id TEXT, kind TEXT NOT NULL,
    server_state TEXT NOT NULL, expires_at INTEGER NOT NULL) STRICT;
  CREATE TABLE account_sessions (token_hash TEXT PRIMARY KEY, account_id TEXT NOT NULL, method TEXT NOT NULL,
    created_at INTEGER NOT NULL, expires_at INTEGER NOT NULL, last_used_at INTEGER NOT NULL, revoked_at INTEGER,
    label TEXT) STRICT;
  CREATE TABLE account_rate_limits (bucket TEXT PRIMARY KEY, window_start INTEGER NOT NULL, count INTEGER NOT NULL) STRICT;

  INSERT INTO accounts VALUES ('acct-1', 'ada@example.org', 'record', NULL, 1, 1);
  INSERT INTO account_sessions VALUES ('one', 'acct-1', 'password', 1, 2, 1, NULL, 'Chrome on Linux'),
    ('two', 'acct-1', 'password', 1, 2, 1, NULL, NULL);
  INSERT INTO account_rate_limits VALUES ('login:ip:192.0.2.1', 1, 1), ('signup:ip:192.0.2.1', 1, 1);
`

it('brings the tables of earlier releases up to date, once', () => {
  const { db } = new CiphertextStore()
  // These statements fail if a table already exists, so the test relies on a new store not having
  // made the account tables itself.
  db.exec(EARLY_TABLES)
  createAccountTables(db)
  // A function, because the rows are read after each of the two runs.
  const sessions = () => query<{ device_label: string; session_id: string }>(db, 'SELECT * FROM account_sessions').all()
  const upgraded = sessions()
  expect(query<object>(db, 'SELECT * FROM accounts').get()).toMatchObject({
    credential_revision: 1,
    vault_initialized: 1,
  })
  expect(upgraded.map(({ device_label }) => device_label)).toEqual(['Chrome on Linux', null])
  expect(upgraded[0]!.session_id).toMatch(/^[\w-]{43}$/)
  expect(upgraded[1]!.session_id).not.toBe(upgraded[0]!.session_id)
  // Sorted by bucket, login comes before signup: the old login row gets a window of 15 minutes,
  // the signup row one of 60.
  expect(query<object>(db, 'SELECT window_ms FROM account_rate_limits ORDER BY bucket').all()).toEqual([
    { window_ms: 15 * 60_000 },
    { window_ms: 60 * 60_000 },
  ])

  // Session IDs differ from row to row, so a second run that filled them in again would show up in
  // this comparison.
  createAccountTables(db)
  expect(sessions()).toEqual(upgraded)
})
