/**
 * Writes a value that changes in quick succession only when it has come to rest.
 *
 * Nobody waits for the write, so a failure is only logged. The next write brings everything up to date.
 */
export function createDebouncedWriter<Value>(write: (value: Value) => void, delayMs = 250) {
  let waiting: { value: Value; timer: NodeJS.Timeout } | null = null

  function cancel() {
    clearTimeout(waiting?.timer)
    waiting = null
  }

  /** Writes what waits, at once. */
  function flush() {
    if (!waiting) return
    const { value } = waiting
    cancel()
    try {
      write(value)
    } catch (error) {
      console.error('A delayed save has failed:', error)
    }
  }

  function schedule(value: Value) {
    cancel()
    waiting = { value, timer: setTimeout(flush, delayMs).unref() }
  }

  return { schedule, flush, cancel }
}
