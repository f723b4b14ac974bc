import { HostedOAuthError } from './hosted-oauth-error.ts'

interface RateWindowOptions {
  now: () => number
  /** How many requests of one caller are taken within a minute. */
  perMinute: number
  /** What a caller is told who has sent more. */
  refusal: string
  /** How many callers are counted at once. Wherever strangers can call there must be a limit: each takes memory. */
  maxCallers?: number
}

const MINUTE_MS = 60_000

/**
 * Returns a function that counts a request of a caller, and refuses it when there were too many within the last minute.
 * A refused request isn't counted.
 *
 * Each kind of request has a window of its own. Were they all counted together, strangers could fill the table and shut
 * out the owners.
 */
export function createRateWindow({ now, perMinute, refusal, maxCallers = 1000 }: RateWindowOptions) {
  /** The times of each caller's requests. The caller who was silent longest stands first. */
  const callers = new Map<string, number[]>()

  return function take(caller: string) {
    const at = now()
    // If the clock was set back, a time in the future must not count until the clock reaches it again.
    const isRecent = (time: number) => Math.abs(at - time) < MINUTE_MS
    for (const [silent, times] of callers) {
      if (isRecent(times.at(-1)!)) break
      callers.delete(silent)
    }

    const recent = callers.get(caller)?.filter(isRecent) ?? []
    const isFull = !callers.has(caller) && callers.size >= maxCallers
    if (isFull || recent.length >= perMinute) throw new HostedOAuthError('slow_down', refusal, 429)
    callers.delete(caller)
    callers.set(caller, [...recent, at])
  }
}
