const HOUR_MS = 60 * 60_000
const MAX_DOMAINS_PER_HOUR = 30

/** How many domains each account has checked in this hour of the clock. With the hour, all counts go. */
export function createHourlyChecks(now: () => number) {
  const counts = new Map<string, number>()
  let countedHour: number | undefined

  /** Counts one more check, or refuses it. */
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
