/**
 * Waits for the next turn of the event loop, so that a page can draw and react to its user in between. It waits for a
 * message and not for a timer, since browsers delay timers.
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
