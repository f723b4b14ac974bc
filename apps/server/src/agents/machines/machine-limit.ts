/**
 * How many machines an account can have. Beyond that, those that were revoked first make room for new ones, with their uses.
 * What they did stays in the log.
 */
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { immediate } from '../../database/transaction.ts'
import { StorageLimitError } from '../../lib/refusals.ts'
import type { Steps } from '../../lib/steps.ts'

export const MAX_MACHINES = 3000
/** A machine can have tens of thousands of uses. So many rows take some ten milliseconds to delete. */
const ROWS_AT_ONCE = 500

export function createMachineLimit(db: Database) {
  const countAll = query<{ count: number }>(db, 'SELECT count(*) AS count FROM v1_machines WHERE account_id = ?')
  const findRevoked = query<{ machine_uid: string }>(
    db,
    'SELECT machine_uid FROM v1_machines WHERE account_id = ? AND revoked_at IS NOT NULL ORDER BY revoked_at LIMIT 1',
  )
  const deleteRows = ['v1_machine_uses', 'v1_machine_grants'].map((table) =>
    query(db, `DELETE FROM ${table} WHERE rowid IN (SELECT rowid FROM ${table} WHERE machine_uid = ? LIMIT ?)`),
  )
  const deleteMachine = query(db, 'DELETE FROM v1_machines WHERE machine_uid = ?')

  /** Deletes machines that were revoked until there is room for another one. */
  function* makeRoom(accountId: string): Steps<void> {
    while (countAll.get(accountId)!.count >= MAX_MACHINES) {
      const oldest = findRevoked.get(accountId)
      if (!oldest) return
      immediate(db, () => deletePart(oldest.machine_uid))
      yield
    }
  }

  function deletePart(machineUid: string) {
    let left = ROWS_AT_ONCE
    for (const deleteSome of deleteRows) left -= deleteSome.run(machineUid, left).changes
    if (left > 0) deleteMachine.run(machineUid)
  }

  /** Needs the transaction that has enrolled a new machine. */
  function assertWithin(accountId: string) {
    if (countAll.get(accountId)!.count <= MAX_MACHINES) return
    throw new StorageLimitError(
      `You have ${MAX_MACHINES.toLocaleString('en')} machines, the most that is possible. Revoke some first.`,
    )
  }

  return { makeRoom, assertWithin }
}
