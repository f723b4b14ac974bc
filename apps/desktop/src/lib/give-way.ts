import { setImmediate as nextTurn } from 'node:timers/promises'

/** The window reacts through the same thread, and has to within 50 ms. */
const TURN_MS = 12

let turnEndsAt = 0
let lastWaiting: Promise<unknown> = Promise.resolve()

/**
 * Lets other work of the main process go first, if it has had to wait. Long work asks for this again and again.
 *
 * Of all that waits here, one goes on in each turn. Together they would hold up the rest for as long as they all take.
 */
export async function giveWay(): Promise<void> {
  if (performance.now() < turnEndsAt) return
  // After data has arrived, the first turn still comes before anything else that has. The second doesn't.
  lastWaiting = lastWaiting.then(() => nextTurn()).then(() => nextTurn())
  await lastWaiting
  turnEndsAt = performance.now() + TURN_MS
}
