import type { Database } from '../../database/open-database.ts'
import { query, sharedQuery } from '../../database/query.ts'

/** A use would keep its machine. Tokens and grants go with theirs. */
const DELETE_USES =
  'DELETE FROM v1_machine_uses WHERE machine_uid IN (SELECT machine_uid FROM v1_machines WHERE account_id = ?)'

const PART = 400
const DELETE_SOME_USES = `
  DELETE FROM v1_machine_uses WHERE handle IN (
    SELECT handle FROM v1_machines CROSS JOIN v1_machine_uses USING (machine_uid) WHERE account_id = ? LIMIT ${PART})`

/** Deletes some of the uses by the account's machines, and returns whether any may be left. */
export function deletePartOfMachineUses(db: Database, accountId: string): boolean {
  return sharedQuery(db, DELETE_SOME_USES).run(accountId).changes === PART
}

/** Deletes the account's machines, and returns whether there were any. */
export function deleteMachines(db: Database, accountId: string): boolean {
  query(db, DELETE_USES).run(accountId)
  return query(db, 'DELETE FROM v1_machines WHERE account_id = ?').run(accountId).changes > 0
}
