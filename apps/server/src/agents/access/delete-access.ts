import { deletePart } from '../../database/delete-part.ts'
import type { Database } from '../../database/open-database.ts'
import { query, sharedQuery } from '../../database/query.ts'

const TABLES_OF_LIMITS = [
  'v1_agent_passport_denies',
  'tavra_agent_intent_keys',
  'tavra_use_intent_settings',
  'tavra_account_grant_limits',
  'tavra_account_grant_meter',
  'tavra_grant_daily_meter',
  'tavra_agent_cap_uses',
  'tavra_agent_cap_pauses',
]

/** Deletes what limits the account's agents, and how much they have used. */
export function deleteLimits(db: Database, accountId: string) {
  for (const table of TABLES_OF_LIMITS) query(db, `DELETE FROM ${table} WHERE account_id = ?`).run(accountId)
}

/** Deleting a short row takes as long as deleting so many bytes of a long one. */
const BYTES_FOR_ROW = 2000
/** What one transaction deletes of former passports. Each can have 10,000 rules. */
const PART_OF_PASSPORTS = 2_000_000
const DELETE_FORMER_PASSPORT = `
  DELETE FROM v1_agent_passport_versions WHERE rowid = (
    SELECT rowid FROM v1_agent_passport_versions AS former
    WHERE account_id = ? AND EXISTS (
      SELECT 1 FROM v1_agent_passport_versions AS later
      WHERE later.account_id = former.account_id AND later.agent_uid = former.agent_uid
        AND later.version > former.version)
    LIMIT 1)
  RETURNING agent_uid, version, octet_length(rows_json) AS bytes`
const DELETE_ANY_PASSPORT = `
  DELETE FROM v1_agent_passport_versions WHERE rowid = (
    SELECT rowid FROM v1_agent_passport_versions WHERE account_id = ? LIMIT 1)
  RETURNING agent_uid, version, octet_length(rows_json) AS bytes`
const DELETE_FORMER_GRANTS =
  'DELETE FROM v1_agent_passport_grants WHERE account_id = ? AND agent_uid = ? AND passport_version = ?'

/** Deletes some of the passports that no longer count, and returns whether any may be left. */
export function deletePartOfPassports(db: Database, accountId: string): boolean {
  return deleteSomePassports(db, accountId, DELETE_FORMER_PASSPORT)
}

/**
 * Deletes some of the grants, or else some of the passports that count, and returns whether any may be left. Without grants,
 * there is nothing that the passports could still refuse.
 */
export function deletePartOfAccess(db: Database, accountId: string): boolean {
  return (
    deletePart(db, 'vault_access_grants', 'owner_user_id', accountId) ||
    deleteSomePassports(db, accountId, DELETE_ANY_PASSPORT)
  )
}

function deleteSomePassports(db: Database, accountId: string, sql: string): boolean {
  const deleteFormer = sharedQuery<{ agent_uid: string; version: number; bytes: number }>(db, sql)
  for (let bytes = 0; bytes < PART_OF_PASSPORTS; ) {
    const former = deleteFormer.get(accountId)
    if (!former) return false
    sharedQuery(db, DELETE_FORMER_GRANTS).run(accountId, former.agent_uid, former.version)
    bytes += former.bytes + BYTES_FOR_ROW
  }
  return true
}

/** Deletes what the owner lets each agent use without asking, after asking, or never. */
export function deletePassports(db: Database, accountId: string) {
  for (const table of ['v1_agent_passport_grants', 'v1_agent_passport_versions']) {
    query(db, `DELETE FROM ${table} WHERE account_id = ?`).run(accountId)
  }
}

/**
 * Deletes some of what says to which install each grant belongs, and returns whether any may be left. An account keeps a row
 * for every grant that it ever had.
 */
export function deletePartOfBindings(db: Database, accountId: string): boolean {
  return deletePart(db, 'v1_agent_grant_bindings', 'account_id', accountId)
}

/** Deletes the agents themselves. Until then they can still report how a use went that they had begun. */
export function deleteAgents(db: Database, accountId: string) {
  for (const table of ['v1_agent_credentials', 'v1_agents']) {
    query(db, `DELETE FROM ${table} WHERE account_id = ?`).run(accountId)
  }
}
