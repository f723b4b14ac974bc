/**
 * Deletes what an account has stored in this product, and keeps the account itself.
 *
 * The instruction to delete may arrive more than once, so each deletion leaves a receipt. When it is repeated, only the
 * receipt is read: what the account has stored since then stays.
 */
import { deleteAgentData } from '../agents/delete-agent-data.ts'
import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'
import { immediate } from '../database/transaction.ts'
import { OperationConflictError } from '../lib/refusals.ts'
import { sha256Hex } from '../lib/tokens.ts'
import { changeMembership } from './app-memberships.ts'
import { deleteVaultData } from './delete-stored-account.ts'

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

/** Each step deletes one kind of the account's data, and returns whether there was any. */
const DATA_STEPS: readonly ((db: Database, accountId: string) => boolean)[] = [deleteVaultData, deleteAgentData]

/** The account counts as not set up again. Its Recovery Key is forgotten too, since it opened only the deleted keys. */
const RESET_VAULT_SETUP = 'UPDATE accounts SET vault_initialized = 0, recovery_record = NULL WHERE id = ?'

/** `assertAllowed` throws to refuse the deletion. Nobody can write between its check and the deletion. */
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

    const removed = DATA_STEPS.map((deleteData) => deleteData(db, accountId)).includes(true)
    query(db, RESET_VAULT_SETUP).run(accountId)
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

/** Whether the account has keys or a vault here. */
export function holdsVault(db: Database, accountId: string): boolean {
  const sql = 'SELECT 1 FROM key_bundles WHERE user_id = ?1 UNION ALL SELECT 1 FROM vaults WHERE user_id = ?1'
  return query(db, sql).get(accountId) !== undefined
}

/** Whether the whole account has been deleted. Its id is never given to another account. */
export function isAccountDeleted(db: Database, accountId: string): boolean {
  const sql = 'SELECT 1 FROM account_deletion_tombstones WHERE account_id_hash = ?'
  return query(db, sql).get(sha256Hex(accountId)) !== undefined
}

function isNonEmpty(value: unknown): boolean {
  return typeof value === 'string' && value !== ''
}
