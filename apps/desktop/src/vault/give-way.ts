import { setImmediate as nextTurn } from 'node:timers/promises'

/** The window reacts through the same thread, and has to within 50 ms. */
const TURN_MS = 12

let turnEndsAt = 0

/** Lets other work of the main process go first, if it has had to wait. Long work asks for this again and again. */
export async function giveWay(): Promise<void> {
  if (performance.now() < turnEndsAt) return
  await nextTurn()
  turnEndsAt = performance.now() + TURN_MS
}
