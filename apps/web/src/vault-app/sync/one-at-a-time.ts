/**
 * Runs a piece of work whenever it is asked for, but never twice at once: each run begins when the one before it has
 * ended. Whoever asks while a run waits its turn shares that run.
 */
export function oneAtATime<T>(run: () => Promise<T>): () => Promise<T> {
  let lastEnded: Promise<unknown> = Promise.resolve()
  let waiting: Promise<T> | null = null

  return () => {
    if (!waiting) {
      waiting = lastEnded.then(() => {
        waiting = null
        return run()
      })
      lastEnded = waiting.catch(() => {})
    }
    return waiting
  }
}
