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

/** What shows that somebody may see an operation: its capability, or being whose account it is about. */
export type StatusReader = { statusToken: string } | { accountId: string }

/**
 * The record of deletions across applications: what people asked for, what each application has confirmed, and what is
 * still open. Delivering the instructions is another's work.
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

  /** With the wrong account it looks as if there were no such operation. */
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

  /** Removes the sealed capabilities of commits that can't be replayed any more. */
  sweepReplayWindows() {
    const sweep = `
      UPDATE deletion_operations SET sealed_status_token = NULL
      WHERE sealed_status_token IS NOT NULL AND replay_until <= ?`
    query(this.db, sweep).run(this.#now())
  }

  /** Keeps only a digest of whom a finished deletion was about. Answers whether there was anything to replace. */
  forgetSubject(operationId: string): boolean {
    const operation = this.#operations.find(operationId)
    if (operation?.state !== 'complete' || isHashed(operation.account_id)) return false
    const forget = 'UPDATE deletion_operations SET account_id = ? WHERE operation_id = ?'
    query(this.db, forget).run(hashedSubject(operation.account_id), operationId)
    return true
  }
}
