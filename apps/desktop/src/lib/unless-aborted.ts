/**
 * Waits for `work`, but no longer than until the signal aborts: then it fails at once, whatever becomes of the work.
 * A failure of the work is always looked at.
 */
export async function unlessAborted<T>(signal: AbortSignal, work: T | PromiseLike<T>): Promise<T> {
  const { promise: aborted, reject } = Promise.withResolvers<never>()
  const stop = () => reject(signal.reason)
  signal.addEventListener('abort', stop)
  if (signal.aborted) stop()
  try {
    const result = await Promise.race([aborted, work])
    signal.throwIfAborted()
    return result
  } finally {
    signal.removeEventListener('abort', stop)
  }
}
