/** Receipts: how an application confirms that it has deleted what it had of an account, or never had anything. */
import { query } from '../../database/query.ts'
import { immediate } from '../../database/transaction.ts'
import { isExactObject } from '../../http/bodies.ts'
import type { AppId } from '../../memberships/app-memberships.ts'
import type { CiphertextStore } from '../../store/ciphertext-store.ts'
import { AuthorityError } from '../common/authority-error.ts'
import { expectedGenerations, type Operations, type OperationView } from './operations.ts'
import { subjectHashOf } from './subjects.ts'

export interface DeletionReceipt {
  version: 1
  operationId: string
  app: AppId
  /** The digest of the account's id. */
  subjectHash: string
  /** The generation of the membership that the deletion was meant for. */
  generation: number | null
  /** Only an application in which the account was no member may say "absent". */
  result: 'deleted' | 'absent'
  completedAt: string
}

const RECEIPT_KEYS = ['version', 'operationId', 'app', 'subjectHash', 'generation', 'result', 'completedAt'] as const

const ACCEPT = `
  UPDATE deletion_deliveries SET state = 'complete', receipt_json = ?, error = NULL WHERE operation_id = ? AND app = ?`

/** The last receipt completes the operation. */
const PROGRESS = `
  UPDATE deletion_operations SET updated_at = ?1, state = CASE WHEN EXISTS (
    SELECT 1 FROM deletion_deliveries WHERE operation_id = ?2 AND state <> 'complete') THEN state ELSE 'complete' END
  WHERE operation_id = ?2`

export function createReceipts(store: CiphertextStore, operations: Operations, now: () => number) {
  const { db } = store
  const accept = query(db, ACCEPT)
  const progress = query(db, PROGRESS)

  /** Takes a receipt from the application that `peerApp` names, which may send the same receipt again. */
  function submit(peerApp: string, operationId: string, body: unknown): OperationView {
    const receipt = receiptOf(body)
    if (receipt.app !== peerApp) throw new AuthorityError('forbidden')

    return immediate(db, () => {
      const operation = operations.find(operationId)
      if (!operation || receipt.operationId !== operationId) throw new AuthorityError('operation_not_found')
      const { account_id: subject } = operation
      const delivery = operations.delivery(operationId, peerApp)
      if (!delivery || receipt.subjectHash !== subjectHashOf(subject)) throw new AuthorityError('forbidden')
      const { app } = delivery
      const generation = expectedGenerations(operation)[app] ?? null
      const isFitting = receipt.generation === generation && (receipt.result === 'deleted' || generation === null)
      if (!isFitting) throw new AuthorityError('generation_mismatch')

      const text = JSON.stringify(receipt)
      if (delivery.receipt_json === null) {
        const at = now()
        accept.run(text, operationId, app)
        if (generation !== null) store.changeMembership(subject, { app, generation, state: 'deleted', operationId, at })
        progress.run(at, operationId)
      } else if (delivery.receipt_json !== text) {
        throw new AuthorityError('receipt_conflict')
      }
      return operations.view(operationId)!
    })
  }

  return submit
}

function receiptOf(body: unknown): DeletionReceipt {
  const receipt = isExactObject(body, ['version', 'receipt']) && body.version === 1 ? body.receipt : undefined
  if (!isReceipt(receipt)) throw new AuthorityError('invalid_request')
  return receipt
}

/** Checks only the form. What the receipt says about the operation is compared when it is submitted. */
function isReceipt(value: unknown): value is DeletionReceipt {
  if (!isExactObject(value, RECEIPT_KEYS) || value.version !== 1) return false
  const { result, completedAt } = value
  const isResult = result === 'deleted' || result === 'absent'
  return isResult && typeof completedAt === 'string' && !Number.isNaN(Date.parse(completedAt))
}
