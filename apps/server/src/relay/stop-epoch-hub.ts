import { AuthError } from '../http/auth-error.ts'
import { createMinuteCounts } from '../lib/minute-counts.ts'
import { ValidationError } from '../validate/checks.ts'

interface StopEpochHubOptions {
  readEpoch: (accountId: string) => number
  /** How many requests of an account may wait at the same time. */
  maxWaiters?: number
  /** How many reads an account has in a minute. */
  perMinute?: number
  now?: () => number
}

export interface StopEpochQuestion {
  /** In milliseconds; 0 for an answer at once. */
  wait: number
  /** The highest stop epoch that the client knows. */
  since: number
}

/** The connection of a client, or its response. */
interface Client {
  readonly destroyed: boolean
  once(event: 'close', listener: () => void): unknown
  off(event: 'close', listener: () => void): unknown
}

/**
 * Tells an owner's computer how often the owner has stopped all agents, on whatever device.
 *
 * While calls of agents are under way, the computer keeps a request open here, which is answered as soon as the owner
 * stops them.
 */
export class StopEpochHub {
  readonly #readEpoch
  readonly #maxWaiters
  readonly #perMinute
  readonly #reads
  /** By account, what ends each wait. */
  readonly #waits = new Map<string, Set<() => void>>()
  #isClosed = false

  constructor({ readEpoch, maxWaiters = 8, perMinute = 600, now = Date.now }: StopEpochHubOptions) {
    this.#readEpoch = readEpoch
    this.#maxWaiters = maxWaiters
    this.#perMinute = perMinute
    this.#reads = createMinuteCounts(now)
  }

  static parse(parameters: URLSearchParams): StopEpochQuestion {
    const [wait, since] = [parameters.get('wait'), parameters.get('since')]
    if (wait === null && since === null) return { wait: 0, since: 0 }
    if (!/^\d{1,2}$/.test(wait ?? '') || !/^\d{1,15}$/.test(since ?? '')) {
      throw new ValidationError('wait and since must be given together as whole numbers')
    }
    const seconds = Number(wait)
    if (seconds < 1 || seconds > 25) throw new ValidationError('wait must be 1 to 25 seconds')
    return { wait: seconds * 1000, since: Number(since) }
  }

  /** Counts one read, or refuses it when there were too many within the last minute. */
  hit(accountId: string) {
    if (this.#reads.of(accountId) >= this.#perMinute) {
      throw new AuthError('too many stop-epoch reads, try again shortly', 429, 'rate_limited')
    }
    this.#reads.add(accountId)
  }

  /** Returns the stop epoch once it is above `since`, and at the latest after the wait or when the client has gone. */
  async read(accountId: string, { wait, since }: StopEpochQuestion, client: Client): Promise<number> {
    const epoch = this.#readEpoch(accountId)
    if (wait === 0 || epoch > since || this.#isClosed) return epoch
    // Nothing may run between that read and this wait: the owner could stop all agents unnoticed.
    await this.#wait(accountId, wait, client)
    return this.#readEpoch(accountId)
  }

  /** Answers whoever waits for this account. To be called once the new stop epoch is committed. */
  wake(accountId: string) {
    for (const end of [...(this.#waits.get(accountId) ?? [])]) end()
  }

  /** Answers everybody who waits. From now on nobody waits any more, so that a server can close. */
  closeAll() {
    this.#isClosed = true
    for (const accountId of [...this.#waits.keys()]) this.wake(accountId)
  }

  #wait(accountId: string, wait: number, client: Client): Promise<void> | undefined {
    if (client.destroyed) return undefined
    const waits = this.#waits.get(accountId) ?? new Set()
    if (waits.size >= this.#maxWaiters) {
      throw new AuthError('too many open stop-epoch waits', 429, 'too_many_waiters')
    }
    this.#waits.set(accountId, waits)
    return new Promise((resolve) => {
      const end = () => {
        clearTimeout(timer)
        client.off('close', end)
        waits.delete(end)
        if (waits.size === 0) this.#waits.delete(accountId)
        resolve()
      }
      const timer = setTimeout(end, wait).unref()
      client.once('close', end)
      waits.add(end)
    })
  }
}
