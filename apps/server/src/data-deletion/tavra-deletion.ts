/**
 * Deletes what an account has stored in this product, and keeps the account itself.
 *
 * The instruction to delete may arrive more than once, so each deletion leaves a receipt. When it is repeated, only the
 * receipt is read: what the account has stored since then stays.
 */
import { resetVaultSetup } from '../accounts/state/vault-setup.ts'
import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'
import { immediate } from '../database/transaction.ts'
import { OperationConflictError } from '../lib/refusals.ts'
import { sha256Hex } from '../lib/tokens.ts'
import { changeMembership } from '../memberships/app-memberships.ts'
import { deleteLog } from './long-logs.ts'
import { vaultDataSteps } from './vault-data-steps.ts'

export interface TavraDeletion {
  operationId: string
  /** Milliseconds. */
  deletedAt: number
  /** The generation of the membership that the deletion ends; null when the account has no membership. */
  generation?: number | null
}

interface ReceiptRow {
  account_id_hash: string
  removed: 0 | 1
  completed_at: number
}

/**
 * `assertAllowed` throws to refuse the deletion. Nobody can write between its check and the deletion. Throws a `LongLogError`
 * while the log of the account's agents has to be deleted first.
 */
export function deleteTavraData(
  db: Database,
  accountId: string,
  deletion: TavraDeletion,
  assertAllowed: () => void = () => {},
) {
  const { operationId, deletedAt, generation = null } = deletion
  if (!isNonEmpty(accountId) || !isNonEmpty(operationId) || !Number.isSafeInteger(deletedAt)) {
    throw new TypeError('deleteTavraData needs an account ID, an operation ID and a time')
  }

  return immediate(db, () => {
    const earlier = findTavraDeletion(db, accountId, operationId)
    if (earlier) return earlier
    assertAllowed()
    deleteLog(db, accountId)

    const removed = vaultDataSteps.map((deleteData) => deleteData(db, accountId)).includes(true)
    resetVaultSetup(db, accountId)
    if (generation !== null) {
      changeMembership(db, accountId, { app: 'tavra', generation, state: 'deleted', operationId, at: deletedAt })
    }
    const saveReceipt = `
      INSERT INTO tavra_deletion_receipts (operation_id, account_id_hash, removed, completed_at) VALUES (?, ?, ?, ?)`
    query(db, saveReceipt).run(operationId, sha256Hex(accountId), Number(removed), deletedAt)
    return { removed, completedAt: deletedAt }
  })
}

/** Returns what the deletion did, or undefined when it hasn't taken place yet. */
function findTavraDeletion(db: Database, accountId: string, operationId: string) {
  const findReceipt = query<ReceiptRow>(db, 'SELECT * FROM tavra_deletion_receipts WHERE operation_id = ?')
  const receipt = findReceipt.get(operationId)
  if (!receipt) return undefined
  if (receipt.account_id_hash !== sha256Hex(accountId)) throw new OperationConflictError()
  return { removed: receipt.removed === 1, completedAt: receipt.completed_at }
}

/** Deletes the records of deletions that took place before this time, and returns how many there were. */
export function pruneStoredDeletions(db: Database, before: number) {
  const tombstones = query(db, 'DELETE FROM account_deletion_tombstones WHERE deleted_at < ?').run(before)
  const receipts = query(db, 'DELETE FROM tavra_deletion_receipts WHERE completed_at < ?').run(before)
  return { tombstones: tombstones.changes, tavraReceipts: receipts.changes }
}

function isNonEmpty(value: unknown): boolean {
  return typeof value === 'string' && value !== ''
}
