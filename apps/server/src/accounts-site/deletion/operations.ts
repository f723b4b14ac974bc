/*
 * Reads deletions from the database and turns them into the view that people see; nothing here
 * writes. The statements are prepared once for a database. One lookup finds the operation, others
 * find its deliveries, and the view joins them into one state for each application.
 */
import type { Generations } from '../../accounts/deletion/deletion-order.ts'
import type { DeletionAction } from '../../accounts/deletion/deletion-targets.ts'
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import type { AppId } from '../../memberships/app-memberships.ts'
import type { DeletionReceipt } from './receipts.ts'

type DeletionState = 'pending' | 'retrying' | 'complete'

export interface OperationRow {
  operation_id: string
  /** The account's id, or its digest once the deletion is finished. */
  account_id: string
  action: DeletionAction
  /**
   * The generation of each application's membership, as JSON; expectedGenerations reads it.
   */
  expected_json: string
  state: DeletionState
  status_token_hash: string
  /**
   * Milliseconds, like the other times in these rows.
   */
  status_expires_at: number
  commit_session_hash: string
  commit_intent_hash: string
  /** Null once the commit can no longer be repeated. */
  sealed_status_token: string | null
  replay_until: number
  created_at: number
  updated_at: number
}

export interface DeliveryRow {
  operation_id: string
  app: AppId
  state: DeletionState
  attempts: number
  next_at: number
  error: 'adapter_unavailable' | 'binding_conflict' | null
  receipt_json: string | null
}

/** How far a deletion has come, as people see it. */
export interface OperationView {
  version: 1
  operationId: string
  action: DeletionAction
  state: DeletionState
  apps: Partial<Record<AppId, AppView>>
  updatedAt: string
}

interface AppView {
  state: DeletionState | 'not_targeted'
  receipt: DeletionReceipt | null
  error: DeliveryRow['error']
}

/**
 * Shared by all views, so it must not be changed in place. A view replaces the entry instead.
 */
const NOT_TARGETED: AppView = { state: 'not_targeted', receipt: null, error: null }

export type Operations = ReturnType<typeof createOperations>

export function createOperations(db: Database) {
  const findOperation = query<OperationRow>(db, 'SELECT * FROM deletion_operations WHERE operation_id = ?')
  const findDelivery = query<DeliveryRow>(db, 'SELECT * FROM deletion_deliveries WHERE operation_id = ? AND app = ?')
  const findDeliveries = query<DeliveryRow>(db, 'SELECT * FROM deletion_deliveries WHERE operation_id = ?')

  // Returns null for an unknown operation. Called inside a transaction, it already shows what was
  // written there, which is how a submitted receipt appears in its own answer.
  function view(operationId: string): OperationView | null {
    const operation = findOperation.get(operationId)
    if (!operation) return null
    const { action, state, updated_at } = operation
    // Mirel and Tavra are always listed, while Kol appears only if it has a delivery. With a
    // single row for Mirel, the view shows its state and "not_targeted" for Tavra.
    const apps: OperationView['apps'] = { mirel: NOT_TARGETED, tavra: NOT_TARGETED }
    // This state is the delivery's own and hides the operation's state inside the loop.
    for (const { app, state, receipt_json, error } of findDeliveries.all(operationId)) {
      apps[app] = { state, receipt: receipt_json === null ? null : JSON.parse(receipt_json), error }
    }
    return { version: 1, operationId, action, state, apps, updatedAt: new Date(updated_at).toISOString() }
  }

  return {
    find: (operationId: string) => findOperation.get(operationId),
    // Takes any name and finds nothing for an application that this deletion doesn't concern.
    // Receipts rely on that to turn such an application away.
    delivery: (operationId: string, app: string) => findDelivery.get(operationId, app),
    view,
  }
}

/**
 * An application may be missing from the result, so callers need a fallback; receipts treat a
 * missing generation as null.
 */
export function expectedGenerations({ expected_json }: Pick<OperationRow, 'expected_json'>): Generations {
  return JSON.parse(expected_json)
}
