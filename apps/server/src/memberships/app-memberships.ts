import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'
import { DeletionPendingError } from '../lib/refusals.ts'

export type AppId = 'mirel' | 'tavra' | 'kol'

/**
 * An account's membership of one application. While the account's data in the application is being deleted, the
 * membership is suspended. An account that enrols again after a deletion gets a new generation, so that a late
 * instruction to delete can't reach the new data.
 */
export interface AppMembership {
  generation: number
  state: 'active' | 'suspended' | 'deleted'
  /** The deletion that suspended or ended the membership. */
  operationId: string | null
}

interface MembershipRow {
  generation: number
  state: AppMembership['state']
  operation_id: string | null
}

/** What a deletion changes in one of the account's memberships. */
export interface MembershipChange {
  app: AppId
  /** Only a membership of this generation is changed, never a later one. */
  generation: number
  state: 'suspended' | 'deleted'
  operationId: string
  at: number
}

const CHANGE = `
  UPDATE account_app_memberships SET state = ?, operation_id = ?, updated_at = ?
  WHERE account_id = ? AND app = ? AND generation = ?`

export function changeMembership(db: Database, accountId: string, change: MembershipChange) {
  const { app, generation, state, operationId, at } = change
  query(db, CHANGE).run(state, operationId, at, accountId, app, generation)
}

export function deleteMemberships(db: Database, accountId: string) {
  query(db, 'DELETE FROM account_app_memberships WHERE account_id = ?').run(accountId)
}

export function createAppMemberships(db: Database) {
  const findRow = query<MembershipRow>(
    db,
    'SELECT generation, state, operation_id FROM account_app_memberships WHERE account_id = ? AND app = ?',
  )
  const saveActive = query(
    db,
    `INSERT OR REPLACE INTO account_app_memberships (account_id, app, generation, state, operation_id, updated_at)
     VALUES (?, ?, ?, 'active', NULL, ?)`,
  )

  function find(accountId: string, app: AppId): AppMembership | null {
    const row = findRow.get(accountId, app)
    return row ? { generation: row.generation, state: row.state, operationId: row.operation_id } : null
  }

  /** Returns the active membership. An account without one gets a new membership. */
  function enrol(accountId: string, app: AppId, now: number): AppMembership {
    const current = find(accountId, app)
    if (current?.state === 'active') return current
    if (current?.state === 'suspended') throw new DeletionPendingError()

    const generation = (current?.generation ?? 0) + 1
    saveActive.run(accountId, app, generation, now)
    return { generation, state: 'active', operationId: null }
  }

  return { find, enrol }
}
