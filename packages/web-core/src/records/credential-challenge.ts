export type ChallengeState = 'ISSUED' | 'CONSUMED' | 'EXPIRED' | 'CANCELLED'

/**
 * What a verifier remembers of a presentation request that it sent: enough to know the request again, and never its
 * nonce. Times are whole seconds.
 */
export interface ChallengeRecord {
  /** The request's version and family. The database doesn't keep them. */
  version?: number
  credential_family?: string
  verifier_id: string
  /** SHA-256 values in unpadded base64url. */
  nonce_hash: string
  request_digest: string
  issued_at: number
  expires_at: number
  state: ChallengeState
  consumed_at?: number
  cancelled_at?: number
  expired_at?: number
}

/** "DUPLICATE": verifier and nonce hash are taken. "LIMIT": the verifier holds as many live challenges as it may. */
export type ChallengeInsertion = { ok: true } | { ok: false; reason: 'DUPLICATE' | 'LIMIT' }

type MaybeLater<T> = T | Promise<T>

/**
 * Where challenges are kept. That each is used only once rests on this alone: `consumeIssued` and `compareAndSetState`
 * test and change a record in one step that nothing can interrupt, and `insertIssued` counts and stores in one.
 */
export interface ChallengeAdapter {
  insertIssued(record: ChallengeRecord, options: { now: number; limit: number }): MaybeLater<ChallengeInsertion>
  get(verifierId: string, nonceHash: string): MaybeLater<ChallengeRecord | null>
  /** `changes` holds the time that belongs to the next state. */
  compareAndSetState(
    verifierId: string,
    nonceHash: string,
    expected: ChallengeState,
    next: ChallengeState,
    changes: Partial<ChallengeRecord>,
  ): MaybeLater<boolean>
  consumeIssued(verifierId: string, nonceHash: string, requestDigest: string, now: number): MaybeLater<boolean>
  /** Removes what expired by `now`, whatever became of it, and answers how many that were. */
  purgeExpired(now: number): MaybeLater<number>
}
