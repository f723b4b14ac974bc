/**
 * The challenges of credential requests in the server's database: which requests verifiers have sent, and whether each
 * request was answered.
 *
 * Every change checks the challenge's current state in the same statement, so of two uses of one challenge only one
 * succeeds.
 */
import type {
  ChallengeAdapter,
  ChallengeInsertion,
  ChallengeRecord,
  ChallengeState,
} from '@orvane-tavra/web-core/records'
import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'
import { CREATE_CREDENTIAL_CHALLENGES } from '../database/schema/credential-challenge-table.ts'
import { immediate } from '../database/transaction.ts'

export const CREDENTIAL_CHALLENGE_TABLE = 'tavra_credential_challenges_v2'

export interface TransactionOption {
  /** The caller already holds an immediate transaction. */
  transaction?: boolean
}

export class SqliteChallengeAdapter implements ChallengeAdapter {
  readonly #db: Database
  readonly #statements: ReturnType<typeof prepareStatements>

  constructor(db: Database) {
    if (typeof db?.exec !== 'function' || typeof db.prepare !== 'function') {
      throw new TypeError('SQLite database is required')
    }
    // A host may pass a database of its own, without the server's tables.
    db.exec(CREATE_CREDENTIAL_CHALLENGES)
    this.#db = db
    this.#statements = prepareStatements(db)
  }

  insertIssued(record: ChallengeRecord, { now, limit }: { now: number; limit: number }): ChallengeInsertion {
    const { verifier_id, nonce_hash, request_digest, issued_at, expires_at } = record
    const { countLive, insert } = this.#statements
    return immediate(this.#db, () => {
      if (countLive.get(verifier_id, now)!.live >= limit) return { ok: false, reason: 'LIMIT' }
      const { changes } = insert.run(verifier_id, nonce_hash, request_digest, issued_at, expires_at)
      return changes === 1 ? { ok: true } : { ok: false, reason: 'DUPLICATE' }
    })
  }

  get(verifierId: string, nonceHash: string): ChallengeRecord | null {
    const row = this.#statements.find.get(verifierId, nonceHash)
    if (!row) return null
    // The record leaves out a time that was never set.
    return Object.fromEntries(Object.entries(row).filter(([, value]) => value !== null)) as unknown as ChallengeRecord
  }

  /** Cancels a challenge or marks it expired. A challenge is consumed through `consumeIssued` alone. */
  compareAndSetState(
    verifierId: string,
    nonceHash: string,
    expected: ChallengeState,
    next: ChallengeState,
    changes: Partial<ChallengeRecord>,
    options?: TransactionOption,
  ): boolean {
    if (expected !== 'ISSUED' || (next !== 'CANCELLED' && next !== 'EXPIRED')) return false
    const { cancel, expire } = this.#statements
    const [change, at] = next === 'CANCELLED' ? [cancel, changes?.cancelled_at] : [expire, changes?.expired_at]
    if (!Number.isSafeInteger(at)) return false
    return this.transaction(() => change.run(at!, verifierId, nonceHash).changes === 1, options)
  }

  consumeIssued(
    verifierId: string,
    nonceHash: string,
    requestDigest: string,
    now: number,
    options?: TransactionOption,
  ): boolean {
    const { consume } = this.#statements
    return this.transaction(() => consume.run(now, verifierId, nonceHash, requestDigest).changes === 1, options)
  }

  purgeExpired(now: number): number {
    return immediate(this.#db, () => this.#statements.purge.run(now).changes)
  }

  /** Runs `work` in one immediate transaction. Inside it, changes of state need the option `transaction`. */
  transaction<T>(work: (adapter: this) => T, { transaction = false }: TransactionOption = {}): T {
    if (typeof work !== 'function') throw new TypeError('transaction callback is required')
    return transaction ? work(this) : immediate(this.#db, () => work(this))
  }
}

function prepareStatements(db: Database) {
  const table = CREDENTIAL_CHALLENGE_TABLE
  const isIssued = "verifier_id = ?2 AND nonce_hash = ?3 AND state = 'ISSUED'"
  return {
    countLive: query<{ live: number }>(
      db,
      `SELECT count(*) AS live FROM ${table} WHERE verifier_id = ? AND state = 'ISSUED' AND expires_at > ?`,
    ),
    insert: query(
      db,
      `INSERT INTO ${table} (verifier_id, nonce_hash, request_digest, state, issued_at, expires_at)
       VALUES (?, ?, ?, 'ISSUED', ?, ?) ON CONFLICT (verifier_id, nonce_hash) DO NOTHING`,
    ),
    find: query<Record<string, unknown>>(db, `SELECT * FROM ${table} WHERE verifier_id = ? AND nonce_hash = ?`),
    consume: query(
      db,
      `UPDATE ${table} SET state = 'CONSUMED', consumed_at = ?1
       WHERE ${isIssued} AND request_digest = ?4 AND expires_at > ?1`,
    ),
    cancel: query(db, `UPDATE ${table} SET state = 'CANCELLED', cancelled_at = ?1 WHERE ${isIssued}`),
    expire: query(db, `UPDATE ${table} SET state = 'EXPIRED', expired_at = ?1 WHERE ${isIssued} AND expires_at <= ?1`),
    purge: query(db, `DELETE FROM ${table} WHERE expires_at <= ?`),
  }
}
