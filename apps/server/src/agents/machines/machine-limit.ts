/**
 * How many machines an account can have. Beyond that, those that were revoked first make room for new ones, with their uses.
 * What they did stays in the log.
 */
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { StorageLimitError } from '../../lib/refusals.ts'

export const MAX_MACHINES = 3000
/** A machine can have tens of thousands of uses. Each new machine lets so many rows go, which takes some ten milliseconds. */
const ROWS_AT_ONCE = 500

export function createMachineLimit(db: Database) {
  const countAll = query<{ count: number }>(db, 'SELECT count(*) AS count FROM v1_machines WHERE account_id = ?')
  const findRevoked = query<{ machine_uid: string }>(
    db,
    `SELECT machine_uid FROM v1_machines WHERE account_id = ? AND revoked_at IS NOT NULL
     ORDER BY revoked_at LIMIT ${ROWS_AT_ONCE / 10}`,
  )
  const deleteRows = ['v1_machine_uses', 'v1_machine_grants'].map((table) =>
    query(db, `DELETE FROM ${table} WHERE rowid IN (SELECT rowid FROM ${table} WHERE machine_uid = ? LIMIT ?)`),
  )
  const deleteMachine = query(db, 'DELETE FROM v1_machines WHERE machine_uid = ?')

  /** Needs the transaction that has enrolled a new machine. */
  return function makeRoom(accountId: string) {
    if (countAll.get(accountId)!.count <= MAX_MACHINES) return
    const revoked = findRevoked.all(accountId)
    if (revoked.length === 0) {
      throw new StorageLimitError(
        `You have ${MAX_MACHINES.toLocaleString('en')} machines, the most that is possible. Revoke some first.`,
      )
    }
    let left = ROWS_AT_ONCE
    for (const { machine_uid } of revoked) {
      for (const deleteSome of deleteRows) left -= deleteSome.run(machine_uid, left).changes
      // The next new machine goes on here.
      if (left <= 0) return
      deleteMachine.run(machine_uid)
    }
  }
}
