import { createMinuteCounts } from '../../lib/minute-counts.ts'
import { OAuthError } from '../../oauth/oauth-error.ts'

interface RateWindowOptions {
  now: () => number
  /** How many requests of one caller are taken within a minute. */
  perMinute: number
  /** What a caller is told who has sent more. */
  refusal: string
}

/**
 * Returns a function that counts a request of a caller, and refuses it when there were too many within the last minute.
 * A refused request isn't counted.
 */
export function createRateWindow({ now, perMinute, refusal }: RateWindowOptions) {
  const requests = createMinuteCounts(now)

  return function take(caller: string) {
    if (requests.of(caller) >= perMinute) throw new OAuthError('slow_down', refusal, 429)
    requests.add(caller)
  }
}
