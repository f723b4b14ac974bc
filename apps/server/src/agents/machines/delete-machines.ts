import type { Database } from '../../database/open-database.ts'
import { query, sharedQuery } from '../../database/query.ts'

/** A use would keep its machine. Tokens and grants go with theirs. */
const DELETE_USES =
  'DELETE FROM v1_machine_uses WHERE machine_uid IN (SELECT machine_uid FROM v1_machines WHERE account_id = ?)'

const PART = 400
const deleteSomeSql = (table: string) => `
  DELETE FROM ${table} WHERE rowid IN (
    SELECT ${table}.rowid FROM v1_machines CROSS JOIN ${table} USING (machine_uid) WHERE account_id = ? LIMIT ${PART})`
const DELETE_SOME = ['v1_machine_uses', 'v1_machine_grants'].map(deleteSomeSql)

/** Deletes some of what the account's machines have used and may use, and returns whether any may be left. */
export function deletePartOfMachines(db: Database, accountId: string): boolean {
  return DELETE_SOME.some((sql) => sharedQuery(db, sql).run(accountId).changes === PART)
}

/** Deletes the account's machines, and returns whether there were any. */
export function deleteMachines(db: Database, accountId: string): boolean {
  query(db, DELETE_USES).run(accountId)
  return query(db, 'DELETE FROM v1_machines WHERE account_id = ?').run(accountId).changes > 0
}
