import type { AccountService } from '../../accounts/account-service.ts'
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { sameDigest, sha256Hex } from '../../lib/tokens.ts'
import type { CiphertextStore } from '../../store/ciphertext-store.ts'
import { AuthorityError } from '../common/authority-error.ts'
import { type CommitAnswer, type CommitOptions, type Committer, createCommits } from './commits.ts'
import { createOperations, type OperationView } from './operations.ts'
import { createReceipts } from './receipts.ts'
import { hashedSubject, isHashed, isSubject } from './subjects.ts'

/** Who may read the status of a deletion: the holder of its status token, or the owner of the account. */
export type StatusReader = { statusToken: string } | { accountId: string }

/**
 * The record of deletions across applications: what people asked for, what each application has confirmed, and what is
 * still open. The deletion delivery sends the instructions.
 */
export class DeletionCoordinator {
  readonly store: CiphertextStore
  readonly accounts: AccountService
  readonly db: Database
  readonly #now
  readonly #operations
  readonly #commit
  readonly #submitReceipt

  constructor({ now = Date.now, ...options }: Omit<CommitOptions, 'now'> & { now?: () => number }) {
    const { store, accounts, verifyKeys } = options
    if (!verifyKeys || verifyKeys.size === 0) throw new TypeError('coordinator needs pinned intent keys')
    if (!accounts) throw new TypeError('deletion across applications needs the account service')
    this.store = store
    this.accounts = accounts
    this.db = store.db
    this.#now = now
    this.#operations = createOperations(store.db)
    this.#commit = createCommits({ ...options, now }, this.#operations)
    this.#submitReceipt = createReceipts(store, this.#operations, now)
  }

  operation(operationId: string): OperationView | null {
    return this.#operations.view(operationId)
  }

  commit(committer: Committer, body: unknown): CommitAnswer {
    return this.#commit(committer, body)
  }

  /** For the owner of another account, the refusal is the same as for an unknown operation. */
  status(operationId: string, reader: StatusReader): OperationView {
    const operation = this.#operations.find(operationId)
    if ('statusToken' in reader) {
      const isCapability = sameDigest(sha256Hex(reader.statusToken), operation?.status_token_hash)
      if (!isCapability || operation!.status_expires_at <= this.#now()) throw new AuthorityError('unauthorised')
    } else if (!operation || !isSubject(operation.account_id, reader.accountId)) {
      throw new AuthorityError('operation_not_found')
    }
    return this.#operations.view(operationId)!
  }

  submitReceipt(peerApp: string, operationId: string, body: unknown): OperationView {
    return this.#submitReceipt(peerApp, operationId, body)
  }

  /** Removes the sealed status tokens of commits that can no longer be repeated. */
  sweepReplayWindows() {
    const sweep = `
      UPDATE deletion_operations SET sealed_status_token = NULL
      WHERE sealed_status_token IS NOT NULL AND replay_until <= ?`
    query(this.db, sweep).run(this.#now())
  }

  /** Replaces the account's id in a finished deletion by its digest. Returns false if there was nothing to replace. */
  forgetSubject(operationId: string): boolean {
    const operation = this.#operations.find(operationId)
    if (operation?.state !== 'complete' || isHashed(operation.account_id)) return false
    const forget = 'UPDATE deletion_operations SET account_id = ? WHERE operation_id = ?'
    query(this.db, forget).run(hashedSubject(operation.account_id), operationId)
    return true
  }
}
