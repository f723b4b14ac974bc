import type { Database } from '../../open-database.ts'
import { query } from '../../query.ts'
import { type AddedColumn, addMissingColumns } from '../missing-columns.ts'
import { ACCESS_REQUEST_TABLE } from './access-request-table.ts'
import { AGENT_CREDENTIAL_TABLES } from './credential-tables.ts'
import { addDeletedColumns } from './deleted-columns.ts'
import { GRANT_TABLES } from './grant-tables.ts'
import { HOSTED_MCP_TABLES } from './hosted-mcp-tables.ts'
import { INTENT_KEY_TABLES } from './intent-key-tables.ts'
import { AGENT_LIMIT_TABLES } from './limit-tables.ts'
import { MACHINE_TABLES } from './machine-tables.ts'
import { beginMissingInstalls } from './missing-installs.ts'
import { PASSPORT_TABLES } from './passport-tables.ts'
import { PROOF_EXPORT_TABLE } from './proof-export-table.ts'
import { USE_TABLES } from './use-tables.ts'
import { USED_INTENT_TABLE } from './used-intent-table.ts'

const AGENT_TABLES = [
  AGENT_CREDENTIAL_TABLES,
  GRANT_TABLES,
  AGENT_LIMIT_TABLES,
  USE_TABLES,
  PROOF_EXPORT_TABLE,
  PASSPORT_TABLES,
  INTENT_KEY_TABLES,
  USED_INTENT_TABLE,
  MACHINE_TABLES,
  HOSTED_MCP_TABLES,
  ACCESS_REQUEST_TABLE,
].join('')

const ADDED_COLUMNS: readonly AddedColumn[] = [
  ['accounts', 'agent_stop_epoch', 'INTEGER NOT NULL DEFAULT 0'],
  // SQLite adds no column to a table with rows that is NOT NULL and has no default.
  ['v1_agent_credentials', 'agent_uid', 'TEXT'],
  ['v1_agent_uses', 'spend_cents', 'INTEGER NOT NULL DEFAULT 0'],
  ['v1_agent_uses', 'intent_hash', 'TEXT'],
  ['v1_agent_uses', 'cap_approval_id', 'TEXT'],
  ['remote_mcp_clients', 'last_used_at', 'INTEGER'],
  ['remote_mcp_clients', 'network', 'TEXT'],
  ['remote_mcp_codes', 'resource', 'TEXT'],
  ['remote_mcp_tokens', 'audience', 'TEXT'],
  ['remote_mcp_tokens', 'cnf_jkt', 'TEXT'],
  ['remote_mcp_operations', 'use_handle_hash', 'TEXT'],
  ['remote_mcp_operations', 'cap_approval_id', 'TEXT'],
  ['remote_mcp_operations', 'destination_host', 'TEXT'],
  ['remote_mcp_relays', 'authorised_host', 'TEXT'],
  ['remote_mcp_relays', 'account_id', 'TEXT'],
]

/** An account may have made many thousands of uses. So what waits for the owner's browser says itself whose it is. */
const NAME_OWNERS_OF_FILLS = `
  UPDATE remote_mcp_relays
  SET account_id = (SELECT account_id FROM v1_agent_uses WHERE handle_hash = use_handle_hash)
  WHERE account_id IS NULL`

/**
 * Only connections say who allowed a client before that was written down. Without this, connected clients would count
 * as never allowed, and the server would delete them.
 */
const NAME_ALLOWED_CLIENTS = `
  UPDATE remote_mcp_clients SET last_used_at = created_at
  WHERE last_used_at IS NULL AND client_id IN (SELECT client_id FROM remote_mcp_tokens);
  INSERT INTO remote_mcp_allowed_clients (client_id, account_id, allowed_at)
  SELECT DISTINCT client_id, account_id, last_used_at FROM remote_mcp_tokens JOIN remote_mcp_clients USING (client_id)`

/** These had fewer columns in earlier releases. */
const DROP_EARLIER_INDEXES = `
  DROP INDEX IF EXISTS idx_vault_approvals_owner_status;
  DROP INDEX IF EXISTS idx_vault_approvals_binding;
  DROP INDEX IF EXISTS idx_vault_agent_audit_owner_seq`

/**
 * Step 5 of the schema: everything that is recorded about agents.
 *
 * A database from before the steps were numbered may have some of these tables, a few of them in an older form. It gets
 * what it lacks and keeps every row.
 */
export function createAgentTables(db: Database) {
  addMissingColumns(db, ADDED_COLUMNS)
  addDeletedColumns(db)
  letPassportVersionsShareGrants(db)
  forgetPlainHandles(db)
  db.exec(DROP_EARLIER_INDEXES)
  db.exec(AGENT_TABLES)
  beginMissingInstalls(db)
  db.exec(NAME_OWNERS_OF_FILLS)
  db.exec(NAME_ALLOWED_CLIENTS)
}

/** Rebuilds a table in which each grant could stand only once. SQLite can't drop the constraint of a column. */
function letPassportVersionsShareGrants(db: Database) {
  const findUnique = query(db, "SELECT 1 FROM pragma_index_list('v1_agent_passport_grants') WHERE origin = 'u'")
  if (!findUnique.get()) return
  const columns = 'account_id, agent_uid, passport_version, row_key, grant_id'
  db.exec(`
    ALTER TABLE v1_agent_passport_grants RENAME TO earlier_passport_grants;
    ${PASSPORT_TABLES}
    INSERT INTO v1_agent_passport_grants (${columns}) SELECT ${columns} FROM earlier_passport_grants;
    DROP TABLE earlier_passport_grants`)
}

/** Uses of the hosted endpoint once stood there with their handles in plain text. Now only digests are kept. */
function forgetPlainHandles(db: Database) {
  const findHandles = query(db, "SELECT 1 FROM pragma_table_info('remote_mcp_operations') WHERE name = 'use_handle'")
  if (findHandles.get()) db.exec('ALTER TABLE remote_mcp_operations DROP COLUMN use_handle')
}
