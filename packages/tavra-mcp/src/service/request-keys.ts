/**
 * Calls that clients repeat.
 *
 * A client that didn't get an answer sends the same call again, with the same request key. It gets the first call's answer,
 * so that no second use is spent, even while the first call is still running. A failed call may be repeated, except for one
 * whose result was lost: the credential may have been used.
 */
import { OrvaneTavraMcpError } from '../errors.ts'
import { dropExpired } from './expiring.ts'

interface KeyedCall<Result> {
  /** The arguments of the call, as a text. */
  fingerprint: string
  expiresAtMs: number
  outcome: Promise<Result>
}

export class RequestKeys<Result> {
  readonly #calls = new Map<string, KeyedCall<Result>>()
  readonly #clock
  readonly #ttlMs

  constructor(clock: () => Date, ttlMs: number) {
    this.#clock = clock
    this.#ttlMs = ttlMs
  }

  /** Runs the call, or returns the outcome of the one that came with the same key before. */
  once(requestKey: string, fingerprint: string, run: () => Promise<Result>): Promise<Result> {
    const now = this.#clock()
    dropExpired(this.#calls, now)
    const first = this.#calls.get(requestKey)
    if (first && first.fingerprint !== fingerprint) {
      throw new OrvaneTavraMcpError(
        'IDEMPOTENCY_CONFLICT',
        'That MCP request id was already used with different credential-use arguments',
      )
    }
    if (first) return first.outcome

    // Started only once it is recorded, so that a repeated call always finds it.
    const outcome = Promise.resolve()
      .then(run)
      .catch((error) => {
        if (!isResultUnknown(error) && this.#calls.get(requestKey) === call) this.#calls.delete(requestKey)
        throw error
      })
    const call = { fingerprint, expiresAtMs: now.getTime() + this.#ttlMs, outcome }
    this.#calls.set(requestKey, call)
    return outcome
  }
}

function isResultUnknown(error: unknown): boolean {
  return error instanceof OrvaneTavraMcpError && error.code === 'USE_RESULT_UNKNOWN'
}
