import { DpopError } from './dpop-error.ts'

const MAX_PROOFS = 10_000

/** Remembers the proofs that were used, for as long as each would still be accepted. */
export function createUsedProofs(max = MAX_PROOFS) {
  const expiries = new Map<string, number>()

  function makeRoom(now: number) {
    if (expiries.size < max) return
    for (const [key, expiresAtMs] of expiries) if (expiresAtMs <= now) expiries.delete(key)
    // A proof that is forgotten too early could be used again, so new ones have to wait.
    if (expiries.size >= max) throw new DpopError('Too many recent DPoP proofs; try again shortly')
  }

  return {
    /** Returns false when the proof was used before. */
    register(key: string, expiresAtMs: number, now: number): boolean {
      makeRoom(now)
      if ((expiries.get(key) ?? 0) > now) return false
      expiries.set(key, expiresAtMs)
      return true
    },
  }
}

export type UsedProofs = ReturnType<typeof createUsedProofs>
