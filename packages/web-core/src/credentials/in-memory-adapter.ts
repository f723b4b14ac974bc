/*
 * Holds challenge records in a map and carries out the conditional changes that decide which of
 * several callers comes first. Its methods run without awaiting anything, so no other call can
 * slip in between the check of a record and its change. An issued record moves at most once to a
 * final state, and stays in the map until a purge after its time is up.
 */
import type { ChallengeAdapter, ChallengeInsertion, ChallengeRecord, ChallengeState } from '../records/index.ts'

const FINAL_STATES: readonly ChallengeState[] = ['CONSUMED', 'EXPIRED', 'CANCELLED']

/** Keeps challenges as long as the process lives. It stores and returns copies, so callers can't change its records. */
export class InMemoryChallengeAdapter implements ChallengeAdapter {
  readonly #records = new Map<string, ChallengeRecord>()

  insertIssued(record: ChallengeRecord, { now, limit }: { now: number; limit: number }): ChallengeInsertion {
    const key = keyOf(record.verifier_id, record.nonce_hash)
    // Used and expired records still occupy their key until they are purged, so their nonce can't
    // be stored again before that.
    if (this.#records.has(key)) return { ok: false, reason: 'DUPLICATE' }
    const isLive = ({ verifier_id, state, expires_at }: ChallengeRecord) =>
      verifier_id === record.verifier_id && state === 'ISSUED' && expires_at > now
    if ([...this.#records.values()].filter(isLive).length >= limit) return { ok: false, reason: 'LIMIT' }
    this.#records.set(key, structuredClone(record))
    return { ok: true }
  }

  get(verifierId: string, nonceHash: string): ChallengeRecord | null {
    return structuredClone(this.#records.get(keyOf(verifierId, nonceHash)) ?? null)
  }

  compareAndSetState(
    verifierId: string,
    nonceHash: string,
    expected: ChallengeState,
    next: ChallengeState,
    changes: Partial<ChallengeRecord>,
  ): boolean {
    const key = keyOf(verifierId, nonceHash)
    const record = this.#records.get(key)
    if (expected !== 'ISSUED' || !FINAL_STATES.includes(next) || record?.state !== expected) return false
    // The state comes after the spread changes, so they can't replace the next state.
    this.#records.set(key, { ...record, ...structuredClone(changes), state: next })
    return true
  }

  consumeIssued(verifierId: string, nonceHash: string, requestDigest: string, now: number): boolean {
    const record = this.#records.get(keyOf(verifierId, nonceHash))
    // The end is exclusive: with expires_at at 100, time 99 still passes and 100 doesn't. The
    // limit and the purge draw the line at the same second.
    if (!record || record.request_digest !== requestDigest || now >= record.expires_at) return false
    return this.compareAndSetState(verifierId, nonceHash, 'ISSUED', 'CONSUMED', { consumed_at: now })
  }

  purgeExpired(now: number): number {
    const before = this.#records.size
    for (const [key, { expires_at }] of this.#records) if (expires_at <= now) this.#records.delete(key)
    return before - this.#records.size
  }

  /** Every record, in the order in which they were stored. */
  list(): ChallengeRecord[] {
    return structuredClone([...this.#records.values()])
  }
}

/** No id holds a zero character, so two pairs never share a key. */
function keyOf(verifierId: string, nonceHash: string): string {
  return `${verifierId}\0${nonceHash}`
}
