export type ChallengeState = 'ISSUED' | 'CONSUMED' | 'EXPIRED' | 'CANCELLED'

/**
 * What a verifier remembers of a presentation request that it sent: enough to recognise the request, but never its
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

/** "DUPLICATE": the verifier already has a challenge with this nonce hash. "LIMIT": it has too many live challenges. */
export type ChallengeInsertion = { ok: true } | { ok: false; reason: 'DUPLICATE' | 'LIMIT' }

type MaybeLater<T> = T | Promise<T>

/**
 * Where challenges are stored. Only the adapter ensures that each challenge is used no more than once. So
 * `consumeIssued` and `compareAndSetState` must test and change a record in one step that nothing can interrupt, and
 * `insertIssued` must count and store in one such step.
 */
export interface ChallengeAdapter {
  insertIssued(record: ChallengeRecord, options: { now: number; limit: number }): MaybeLater<ChallengeInsertion>
  get(verifierId: string, nonceHash: string): MaybeLater<ChallengeRecord | null>
  /** `changes` holds the time that belongs to the next state, such as `cancelled_at`. */
  compareAndSetState(
    verifierId: string,
    nonceHash: string,
    expected: ChallengeState,
    next: ChallengeState,
    changes: Partial<ChallengeRecord>,
  ): MaybeLater<boolean>
  consumeIssued(verifierId: string, nonceHash: string, requestDigest: string, now: number): MaybeLater<boolean>
  /** Removes the challenges that have expired by `now`, in whatever state they are, and returns their number. */
  purgeExpired(now: number): MaybeLater<number>
}
