import { DpopError } from './dpop-error.ts'

const MAX_PROOFS_OF_CALLER = 10_000

interface UsedProof {
  key: string
  /** Whose share it takes up. */
  caller: string
  expiresAtMs: number
}

/**
 * Remembers the proofs that were used, for as long as each would still be accepted.
 *
 * Each caller has a share of its own, so a client that sends too many keeps nobody but itself waiting. There is no limit
 * for all together: in the few minutes that a proof is kept, this server can't check enough of them to run out of memory.
 */
export function createUsedProofs(maxOfCaller = MAX_PROOFS_OF_CALLER) {
  /** By their keys. All are kept equally long, so the first one is the next to expire. */
  const proofs = new Map<string, UsedProof>()
  const counts = new Map<string, number>()

  /**
   * Proofs are kept for `keptMs`. One that was used further ahead than that came while the clock was wrong, and isn't
   * accepted now. If it were kept until the clock is there again, its caller would have to wait for that long.
   */
  function forgetExpired(now: number, keptMs: number) {
    for (const { key, caller, expiresAtMs } of proofs.values()) {
      if (expiresAtMs > now && expiresAtMs <= now + 2 * keptMs) break
      proofs.delete(key)
      const left = counts.get(caller)! - 1
      if (left > 0) counts.set(caller, left)
      else counts.delete(caller)
    }
  }

  return {
    /** Returns false when the proof was used before, no matter by whom. */
    register(proof: UsedProof, now: number): boolean {
      forgetExpired(now, proof.expiresAtMs - now)
      const count = counts.get(proof.caller) ?? 0
      // A proof that is forgotten too early could be used again, so new ones have to wait.
      if (count >= maxOfCaller) throw new DpopError('Too many recent DPoP proofs; try again shortly')
      if (proofs.has(proof.key)) return false
      proofs.set(proof.key, proof)
      counts.set(proof.caller, count + 1)
      return true
    },
  }
}
