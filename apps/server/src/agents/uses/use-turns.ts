import { setImmediate } from 'node:timers/promises'

/**
 * Returns a function with which agents' requests wait for their turn to write: one in each round of the event loop.
 *
 * Every write keeps the whole server waiting for the disk. Without turns, a person's request would have to wait until all
 * agents that came before it have written. So it waits for one of them.
 */
export function createUseTurns() {
  let last = Promise.resolve()
  return function nextTurn(): Promise<void> {
    last = last.then(() => setImmediate())
    return last
  }
}
