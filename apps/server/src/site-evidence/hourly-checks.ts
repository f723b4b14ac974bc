const HOUR_MS = 60 * 60_000
const MAX_DOMAINS_PER_HOUR = 30

/** Counts how many domains each account has checked in the current hour. All counts start again with the next hour. */
export function createHourlyChecks(now: () => number) {
  const counts = new Map<string, number>()
  let countedHour: number | undefined

  /** Counts one more check, or throws when the account has had all of this hour's checks. */
  function countOne(accountId: string): void {
    const hour = Math.floor(now() / HOUR_MS)
    if (hour !== countedHour) counts.clear()
    countedHour = hour
    const count = counts.get(accountId) ?? 0
    if (count >= MAX_DOMAINS_PER_HOUR) throw new Error('site continuity check limit reached')
    counts.set(accountId, count + 1)
  }

  return { countOne }
}
