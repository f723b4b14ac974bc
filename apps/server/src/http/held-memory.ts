/**
 * The memory that clients make the server hold: bodies on their way in, and answers that they are slow to take.
 *
 * A client can stretch either over minutes, on thousands of connections. So all of them share one limit, and beyond it
 * the largest gives way, of equal ones the one that has moved least lately: somebody who signs in is never the one.
 */
import type { Readable, Writable } from 'node:stream'

const MAX_HELD_BYTES = 256 * 1024 * 1024

/** Says how much a request or response holds by now, until it is closed. */
export const hold = createHeldMemory(MAX_HELD_BYTES)

export function createHeldMemory(maxBytes: number) {
  const held = new Map<Readable | Writable, number>()
  let total = 0

  function release(stream: Readable | Writable) {
    total -= held.get(stream) ?? 0
    held.delete(stream)
  }

  return function hold(stream: Readable | Writable, bytes: number) {
    // It won't be closed a second time.
    if (stream.destroyed) return
    if (!held.has(stream)) stream.once('close', () => release(stream))
    // Anew, so that it stands behind those that haven't moved.
    release(stream)
    held.set(stream, bytes)
    total += bytes
    while (total > maxBytes) {
      const [largest] = [...held].reduce((most, next) => (next[1] > most[1] ? next : most))
      release(largest)
      largest.destroy(new Error('too much memory is held'))
    }
  }
}
