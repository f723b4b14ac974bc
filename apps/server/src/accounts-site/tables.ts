import type { Database } from '../database/open.ts'
import { hasColumn } from '../database/schema.ts'
import { COMPANY_TABLES } from './companies/company-tables.ts'
import { OPENID_TABLES } from './openid/tables.ts'
import { RESOURCE_TABLES } from './resource-tokens/resource-tables.ts'

/**
 * The tables of delegation and enrolment. Of codes and handles only SHA-256 digests are stored; times are in
 * milliseconds. `generation` is that of the membership which the client needs, 0 where it needs none.
 */
const SITE_TABLES = `
  CREATE TABLE IF NOT EXISTS v1_parent_ids (
    token_hash TEXT PRIMARY KEY,
    account_id TEXT NOT NULL,
    parent_id  TEXT NOT NULL UNIQUE
  ) STRICT;

  CREATE TABLE IF NOT EXISTS v1_delegations (
    handle_hash       TEXT PRIMARY KEY,
    client_id         TEXT NOT NULL,
    account_id        TEXT NOT NULL,
    parent_token_hash TEXT NOT NULL,
    generation        INTEGER NOT NULL,
    issued_at         INTEGER NOT NULL,
    expires_at        INTEGER NOT NULL,
    revoked_at        INTEGER,
    scope             TEXT NOT NULL DEFAULT '[]'
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_v1_delegations_account ON v1_delegations (account_id);
  CREATE INDEX IF NOT EXISTS idx_v1_delegations_parent ON v1_delegations (parent_token_hash);

  CREATE TABLE IF NOT EXISTS v1_codes (
    code_hash         TEXT PRIMARY KEY,
    client_id         TEXT NOT NULL,
    account_id        TEXT NOT NULL,
    redirect_uri      TEXT NOT NULL,
    parent_token_hash TEXT NOT NULL,
    generation        INTEGER NOT NULL,
    nonce             TEXT NOT NULL,
    challenge         TEXT NOT NULL,
    expires_at        INTEGER NOT NULL,
    consumed_at       INTEGER,
    scope             TEXT NOT NULL DEFAULT '[]'
  ) STRICT;

  CREATE TABLE IF NOT EXISTS v1_enrol_keys (
    account_id      TEXT NOT NULL,
    idempotency_key TEXT NOT NULL,
    body_hash       TEXT NOT NULL,
    generation      INTEGER NOT NULL,
    created_at      INTEGER NOT NULL,
    PRIMARY KEY (account_id, idempotency_key)
  ) STRICT;
`

/** They stand wherever there are accounts, since whatever ends a session or an account ends rows here too. */
export function createAccountsSiteTables(db: Database) {
  db.exec(SITE_TABLES + COMPANY_TABLES + OPENID_TABLES + RESOURCE_TABLES)
  for (const table of ['v1_delegations', 'v1_codes']) {
    // Databases of earlier releases lack it.
    if (!hasColumn(db, table, 'scope')) db.exec(`ALTER TABLE ${table} ADD COLUMN scope TEXT NOT NULL DEFAULT '[]'`)
  }
}
