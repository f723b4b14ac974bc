import { deletePart } from '../../database/delete-part.ts'
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'

const DELETE_EVIDENCE = [
  'DELETE FROM vault_agent_audit WHERE owner_user_id = ?',
  'DELETE FROM vault_agent_receipts WHERE owner_user_id = ?',
  'DELETE FROM vault_agent_receipt_chain WHERE account_id = ?',
  // With its head, the chain of receipts loses its name. The account's next receipt begins another chain.
  'DELETE FROM vault_agent_receipt_heads WHERE account_id = ?',
]

/** Deletes a part of it, and returns whether any may be left. The head stays: the chain goes on until it is gone. */
export function deletePartOfEvidence(db: Database, accountId: string): boolean {
  return (
    deletePart(db, 'vault_agent_audit', 'owner_user_id', accountId) ||
    deletePart(db, 'vault_agent_receipts', 'owner_user_id', accountId) ||
    deletePart(db, 'vault_agent_receipt_chain', 'account_id', accountId)
  )
}

/** Deletes the account's audit log and receipts. */
export function deleteEvidence(db: Database, accountId: string) {
  for (const sql of DELETE_EVIDENCE) query(db, sql).run(accountId)
}
