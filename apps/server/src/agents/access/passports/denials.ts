/** The refusals of the newest passports. They repeat rows of those passports, so that a use is refused at once. */
import type { TargetType, VaultOperation } from '@orvane-tavra/agent-broker'
import type { RowChange } from '@orvane-tavra/passport-spec'
import type { Database } from '../../../database/open-database.ts'
import { query } from '../../../database/query.ts'

export interface Denial {
  target_type: TargetType
  target_id: string
  passport_version: number
}

interface DeniedTarget {
  operation: VaultOperation
  targetType: TargetType
  targetId: string
  /** Where an item is, and a vault itself. */
  vaultId: string | null
}

export type Denials = ReturnType<typeof createDenials>

export function createDenials(db: Database) {
  // An item's own row comes before that of its vault.
  const findFirst = query<Denial>(
    db,
    `SELECT target_type, target_id, passport_version FROM v1_agent_passport_denies
     WHERE account_id = ? AND agent_uid = ? AND operation = ?
       AND (target_type, target_id) IN (VALUES (?, ?), ('vault', ?))
     ORDER BY target_type LIMIT 1`,
  )
  const renumber = query(
    db,
    'UPDATE v1_agent_passport_denies SET passport_version = ? WHERE account_id = ? AND agent_uid = ?',
  )
  const insert = query(
    db,
    `INSERT INTO v1_agent_passport_denies
       (account_id, agent_uid, passport_version, target_type, target_id, operation)
     VALUES (?, ?, ?, ?, ?, ?)`,
  )
  const remove = query(
    db,
    `DELETE FROM v1_agent_passport_denies
     WHERE account_id = ? AND agent_uid = ? AND target_type = ? AND target_id = ? AND operation = ?`,
  )

  return {
    find: (accountId: string, agentUid: string, { operation, targetType, targetId, vaultId }: DeniedTarget) =>
      findFirst.get(accountId, agentUid, operation, targetType, targetId, vaultId) ?? null,

    /** Makes the refusals those of the next version. Those that stay only get its number. */
    update(accountId: string, agentUid: string, nextVersion: number, changes: readonly RowChange[]) {
      renumber.run(nextVersion, accountId, agentUid)
      for (const { row, from, to } of changes) {
        const { targetType, targetId, operation } = row
        if (from === 'never') remove.run(accountId, agentUid, targetType, targetId, operation)
        if (to === 'never') insert.run(accountId, agentUid, nextVersion, targetType, targetId, operation)
      }
    },
  }
}
