import type { Database } from '../open-database.ts'
import { query } from '../query.ts'

/**
 * What an INSERT does when the membership exists already. If a deletion has ended it, a new generation starts. While a
 * deletion is still pending, the membership stays suspended, and what the account stores meanwhile is deleted too.
 */
export const UNLESS_ENROLLED = `
  ON CONFLICT (account_id, app) DO UPDATE SET
    generation = generation + 1, state = 'active', operation_id = NULL, updated_at = excluded.updated_at
  WHERE state = 'deleted'`

const enrolOwners = (trigger: string, table: 'key_bundles' | 'vaults') => `
  DROP TRIGGER IF EXISTS ${trigger};
  CREATE TRIGGER ${trigger} AFTER INSERT ON ${table} WHEN EXISTS (SELECT 1 FROM vault_enrolment) BEGIN
    INSERT INTO account_app_memberships (account_id, app, generation, state, updated_at)
    VALUES (NEW.user_id, 'tavra', 1, 'active', CAST(unixepoch('subsec') * 1000 AS INTEGER)) ${UNLESS_ENROLLED};
  END;`

/**
 * Triggers that make an account a member of this product when it stores its first keys or a new vault.
 *
 * They do so only while `vault_enrolment` has its one row. The row is there once a host has turned on deletion across
 * applications, which deletes only the data of members. Before this step, that host's database had the triggers and no
 * other database did.
 */
export function createVaultEnrolment(db: Database) {
  const isOn = query(db, "SELECT 1 FROM sqlite_schema WHERE type = 'trigger' AND name = 'tavra_enrolment_vault'").get()
  db.exec(`
    CREATE TABLE vault_enrolment (is_on INTEGER PRIMARY KEY CHECK (is_on = 1)) STRICT;
    ${isOn ? 'INSERT INTO vault_enrolment VALUES (1);' : ''}
    ${enrolOwners('tavra_enrolment_key_bundle', 'key_bundles')}
    ${enrolOwners('tavra_enrolment_vault', 'vaults')}
  `)
}
