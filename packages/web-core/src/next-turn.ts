/**
 * Waits until the event loop has come round, so that a page can draw and answer its user meanwhile. A message comes
 * round at once, where browsers hold timers back.
 */
export function nextTurn(): Promise<void> {
  const { port1, port2 } = new MessageChannel()
  return new Promise((resolve) => {
    port1.onmessage = () => {
      port1.close()
      resolve()
    }
    port2.postMessage(null)
  })
}
