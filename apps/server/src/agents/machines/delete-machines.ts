import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'

/** A use would keep its machine. Tokens and grants go with theirs. */
const DELETE_USES =
  'DELETE FROM v1_machine_uses WHERE machine_uid IN (SELECT machine_uid FROM v1_machines WHERE account_id = ?)'

/** Deletes the account's machines, and returns whether there were any. */
export function deleteMachines(db: Database, accountId: string): boolean {
  query(db, DELETE_USES).run(accountId)
  return query(db, 'DELETE FROM v1_machines WHERE account_id = ?').run(accountId).changes > 0
}
