const MINUTE_MS = 60_000
const MAX_CALLERS = 10_000

/**
 * Counts what each caller has done within the last minute. A caller who was silent for that long takes no memory.
 *
 * Strangers can call from any number of networks. When there are too many callers, the one who was silent longest is
 * forgotten and may begin anew. If new ones were refused instead, strangers could shut out everybody else.
 */
export function createMinuteCounts(now: () => number) {
  /** The times of each caller. The caller who was silent longest stands first. */
  const callers = new Map<string, number[]>()

  // If the clock was set back, a time in the future must not count until the clock reaches it again.
  const isRecent = (time: number) => Math.abs(now() - time) < MINUTE_MS

  function recentTimes(caller: string): number[] {
    for (const [silent, times] of callers) {
      if (isRecent(times.at(-1)!)) break
      callers.delete(silent)
    }
    return callers.get(caller)?.filter(isRecent) ?? []
  }

  function add(caller: string) {
    const times = [...recentTimes(caller), now()]
    callers.delete(caller)
    callers.set(caller, times)
    if (callers.size > MAX_CALLERS) callers.delete(callers.keys().next().value!)
  }

  return { of: (caller: string) => recentTimes(caller).length, add }
}
