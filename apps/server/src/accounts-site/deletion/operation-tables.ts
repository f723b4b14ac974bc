import type { Database } from '../../database/open.ts'
import { immediate } from '../../database/transaction.ts'
import { upgradeAppCheckForKol } from '../../store/app-check-upgrade.ts'

/**
 * The deletions that people have asked for. `account_id` holds the account's id until the deletion is finished, and its
 * digest from then on. Times are in milliseconds.
 */
const OPERATIONS = `
  CREATE TABLE IF NOT EXISTS deletion_operations (
    operation_id        TEXT PRIMARY KEY,
    account_id          TEXT NOT NULL,
    action              TEXT NOT NULL,
    expected_json       TEXT NOT NULL,
    state               TEXT NOT NULL CHECK (state IN ('pending', 'retrying', 'complete')),
    status_token_hash   TEXT NOT NULL,
    status_expires_at   INTEGER NOT NULL,
    commit_session_hash TEXT NOT NULL,
    commit_intent_hash  TEXT NOT NULL,
    sealed_status_token TEXT,
    replay_until        INTEGER NOT NULL,
    created_at          INTEGER NOT NULL,
    updated_at          INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_deletion_operations_account ON deletion_operations (account_id);
`

/** What each application still has to be told, and what it has answered. */
const DELIVERIES = `
  CREATE TABLE IF NOT EXISTS deletion_deliveries (
    operation_id TEXT NOT NULL,
    app          TEXT NOT NULL CHECK (app IN ('mirel', 'tavra', 'kol')),
    state        TEXT NOT NULL CHECK (state IN ('pending', 'retrying', 'complete')),
    attempts     INTEGER NOT NULL,
    next_at      INTEGER NOT NULL,
    error        TEXT,
    receipt_json TEXT,
    PRIMARY KEY (operation_id, app)
  ) STRICT;
`

const DUE_INDEX = 'CREATE INDEX IF NOT EXISTS idx_deletion_deliveries_due ON deletion_deliveries (state, next_at)'

/**
 * Another server on this database may have let somebody in right before their sessions ended. Were a vault to begin now,
 * nobody would know that it has to go, and the account could neither be deleted nor used any more.
 */
const refuseNewVault = (table: string) => `
  CREATE TRIGGER IF NOT EXISTS account_being_deleted_${table} AFTER INSERT ON ${table}
  WHEN EXISTS (SELECT 1 FROM deletion_operations WHERE account_id = NEW.user_id AND action = 'account-delete')
  BEGIN SELECT RAISE(ABORT, 'this account is being deleted'); END;`

export function createOperationTables(db: Database) {
  const refusals = refuseNewVault('key_bundles') + refuseNewVault('vaults')
  immediate(db, () => db.exec(OPERATIONS + DELIVERIES + refusals + DUE_INDEX))
  upgradeAppCheckForKol(db, 'deletion_deliveries', DELIVERIES)
}
