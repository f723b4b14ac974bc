/**
 * Step 1 of the schema.
 *
 * A database that has no step yet is either new or from a release before the steps were numbered. Such an old database
 * has some of these tables, a few of them in an older form. It gets what it lacks and keeps every row.
 */
import { randomToken } from '../../lib/tokens.ts'
import type { Database } from '../open-database.ts'
import { query } from '../query.ts'
import { ACCOUNT_TABLES } from './account-tables.ts'
import { upgradeAppCheckForKol } from './app-check-upgrade.ts'
import { APP_MEMBERSHIP_TABLE, ENROLMENT_KEY_TABLE } from './app-membership-tables.ts'
import { COMPANY_TABLES } from './company-tables.ts'
import { CREATE_CREDENTIAL_CHALLENGES } from './credential-challenge-table.ts'
import { DELEGATION_TABLES } from './delegation-tables.ts'
import { DELETION_DELIVERY_TABLE, DELETION_OPERATION_TABLE, DELETION_RECORD_TABLES } from './deletion-tables.ts'
import { addMissingColumns } from './missing-columns.ts'
import { OAUTH_RATE_LIMIT_TABLE } from './oauth-rate-limit-table.ts'
import { OPENID_TABLES } from './openid-tables.ts'
import { RESOURCE_TOKEN_TABLES } from './resource-token-tables.ts'
import { SHARING_TABLES } from './sharing-tables.ts'
import { TOKEN_COUNT_TABLE } from './token-count-table.ts'
import { VAULT_TABLES } from './vault-tables.ts'

const FIRST_TABLES = [
  VAULT_TABLES,
  SHARING_TABLES,
  TOKEN_COUNT_TABLE,
  ACCOUNT_TABLES,
  APP_MEMBERSHIP_TABLE,
  ENROLMENT_KEY_TABLE,
  COMPANY_TABLES,
  DELEGATION_TABLES,
  OPENID_TABLES,
  RESOURCE_TOKEN_TABLES,
  OAUTH_RATE_LIMIT_TABLE,
  DELETION_RECORD_TABLES,
  DELETION_OPERATION_TABLE,
  DELETION_DELIVERY_TABLE,
  CREATE_CREDENTIAL_CHALLENGES,
].join('')

/** Columns that older tables may lack. `vault_initialized` is 1 by default, since every older account has a vault. */
const ADDED_COLUMNS = [
  ['accounts', 'credential_revision', 'INTEGER NOT NULL DEFAULT 1'],
  ['accounts', 'vault_initialized', 'INTEGER NOT NULL DEFAULT 1'],
  ['account_login_states', 'credential_revision', 'INTEGER'],
  ['account_login_states', 'session_token_hash', 'TEXT'],
  ['account_login_states', 'binding_json', 'TEXT'],
  ['account_sessions', 'established_at', 'INTEGER'],
  ['account_sessions', 'device_label', 'TEXT'],
  ['account_sessions', 'session_id', 'TEXT'],
  ['account_rate_limits', 'window_ms', 'INTEGER'],
  ['v1_delegations', 'scope', "TEXT NOT NULL DEFAULT '[]'"],
  ['v1_codes', 'scope', "TEXT NOT NULL DEFAULT '[]'"],
  ['deletion_operations', 'alerted_at', 'INTEGER'],
  ['deletion_operations', 'finalised_at', 'INTEGER'],
] as const

export function createFirstTables(db: Database) {
  // Comes first, since FIRST_TABLES also creates indexes on these columns.
  addMissingColumns(db, ADDED_COLUMNS)
  upgradeAppCheckForKol(db, 'account_app_memberships', APP_MEMBERSHIP_TABLE)
  upgradeAppCheckForKol(db, 'deletion_deliveries', DELETION_DELIVERY_TABLE)
  db.exec(FIRST_TABLES)
  db.exec('DROP INDEX IF EXISTS oidc_rate_limits_by_start')
  completeOldSessions(db)
  completeOldRateLimits(db)
}

function completeOldSessions(db: Database) {
  const findLabel = query(db, "SELECT 1 FROM pragma_table_info('account_sessions') WHERE name = 'label'")
  if (findLabel.get()) {
    db.exec(`
      UPDATE account_sessions SET device_label = label WHERE device_label IS NULL;
      ALTER TABLE account_sessions DROP COLUMN label`)
  }
  const nameSession = query(db, 'UPDATE account_sessions SET session_id = ? WHERE token_hash = ?')
  const unnamed = query<{ token_hash: string }>(db, 'SELECT token_hash FROM account_sessions WHERE session_id IS NULL')
  for (const { token_hash } of unnamed.all()) nameSession.run(randomToken(), token_hash)
}

/** Older counts don't say how long their window is: 15 minutes for sign-ins from one IP address, else an hour. */
function completeOldRateLimits(db: Database) {
  db.exec(`
    UPDATE account_rate_limits SET window_ms = CASE WHEN bucket LIKE 'login:ip:%' THEN 900000 ELSE 3600000 END
    WHERE window_ms IS NULL`)
}
