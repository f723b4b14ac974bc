/** Completes after a while. Without a time, others that are ready now get their turn first. */
export function pause(delayMs = 0): Promise<void> {
  return new Promise((done) => {
    if (delayMs > 0) setTimeout(done, delayMs).unref()
    else setImmediate(done)
  })
}
