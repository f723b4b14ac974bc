export interface Timers {
  setTimeoutFn(run: () => void, afterMs: number): NodeJS.Timeout
  clearTimeoutFn(timer: NodeJS.Timeout): void
}

/** Waits for the work, but not for ever. Returns whether it has ended in time, be it by a failure. */
export async function endsInTime(work: Promise<unknown>, limitMs: number, timers: Timers): Promise<boolean> {
  const late = Promise.withResolvers<boolean>()
  const timer = timers.setTimeoutFn(() => late.resolve(false), limitMs)
  const ended = work.then(
    () => true,
    () => true,
  )
  const isInTime = await Promise.race([ended, late.promise])
  timers.clearTimeoutFn(timer)
  return isInTime
}
