/** A timer stands still while the computer sleeps, so the clock is looked at every minute. */
const LONGEST_TIMER_MS = 60_000

/** Calls back once the clock has reached `timeMs`, however far away that is. Returns how to call it off. */
export function atTime(timeMs: number, clock: () => number, callback: () => void): () => void {
  let timer: NodeJS.Timeout | undefined

  function look() {
    const leftMs = timeMs - clock()
    if (leftMs <= 0) callback()
    else wait(leftMs)
  }

  function wait(leftMs: number) {
    timer = setTimeout(look, Math.min(Math.max(leftMs, 1), LONGEST_TIMER_MS)).unref()
  }

  wait(timeMs - clock())
  return () => clearTimeout(timer)
}
