import type { Database } from '../database/open.ts'
import { immediate } from '../database/transaction.ts'
import { upgradeAppCheckForKol } from './app-check-upgrade.ts'

const APP_MEMBERSHIPS = `
  CREATE TABLE IF NOT EXISTS account_app_memberships (
    account_id   TEXT NOT NULL,
    app          TEXT NOT NULL CHECK (app IN ('mirel', 'tavra', 'kol')),
    generation   INTEGER NOT NULL,
    state        TEXT NOT NULL CHECK (state IN ('active', 'suspended', 'deleted')),
    operation_id TEXT,
    updated_at   INTEGER NOT NULL,
    PRIMARY KEY (account_id, app)
  ) STRICT;
`

/** Of accounts and intents that are gone, only SHA-256 digests stay. Times are in milliseconds. */
const DELETION_RECORDS = `
  CREATE TABLE IF NOT EXISTS account_deletion_tombstones (
    account_id_hash TEXT PRIMARY KEY,
    deleted_at      INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE IF NOT EXISTS tavra_deletion_receipts (
    operation_id    TEXT PRIMARY KEY,
    account_id_hash TEXT NOT NULL,
    removed         INTEGER NOT NULL CHECK (removed IN (0, 1)),
    completed_at    INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE IF NOT EXISTS deletion_intent_uses (
    jti_hash     TEXT PRIMARY KEY,
    operation_id TEXT NOT NULL,
    used_at      INTEGER NOT NULL
  ) STRICT;
`

/** Creates the tables of app memberships and deletions that are missing, and brings an older one up to date. */
export function createDeletionTables(db: Database) {
  immediate(db, () => db.exec(APP_MEMBERSHIPS + DELETION_RECORDS))
  upgradeAppCheckForKol(db, 'account_app_memberships', APP_MEMBERSHIPS)
}
