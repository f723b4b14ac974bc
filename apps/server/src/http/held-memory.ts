/**
 * The memory that clients make the server hold: bodies on their way in, and answers that they are slow to take.
 *
 * A client can stretch either over minutes, on thousands of connections. So all requests and responses share one limit.
 * Beyond it the largest of them is cut off, and of equally large ones the one that has moved least recently. A sign-in
 * is small, so it is never cut off.
 */
import type { Readable, Writable } from 'node:stream'

const MAX_HELD_BYTES = 256 * 1024 * 1024

/** Records how many bytes a request or response holds by now. They count until it is closed. */
export const hold = createHeldMemory(MAX_HELD_BYTES)

export function createHeldMemory(maxBytes: number) {
  const held = new Map<Readable | Writable, number>()
  let total = 0

  function release(stream: Readable | Writable) {
    total -= held.get(stream) ?? 0
    held.delete(stream)
  }

  return function hold(stream: Readable | Writable, bytes: number) {
    // Its 'close' event may have passed, and then nothing would release these bytes.
    if (stream.destroyed) return
    if (!held.has(stream)) stream.once('close', () => release(stream))
    // Removed and added again, so that it moves to the end of the map, behind the streams that haven't moved.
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
