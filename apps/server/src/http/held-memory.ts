/**
 * The memory that clients make the server hold: bodies on their way in, and answers that they are slow to take.
 *
 * A client can stretch either over minutes, on thousands of connections. So all requests and responses share one limit.
 * Beyond it, whoever holds the most in all gives way: of what they hold, the largest is cut off, and of equally large
 * ones the one that has moved least recently. The largest request of all is the one that takes a large vault back from
 * somebody, and many smaller ones of somebody else must not crowd it out. Callers who haven't proven who they are count
 * as one person. A sign-in is the smallest that they send, so it is never cut off.
 */
import type { Readable, Writable } from 'node:stream'

const MAX_HELD_BYTES = 256 * 1024 * 1024

/** Records how many bytes a request or response holds by now, and for whom. They count until it is closed. */
export const hold = createHeldMemory(MAX_HELD_BYTES)

type Stream = Readable | Writable

/** What one person holds, or all strangers together. */
interface Holdings {
  total: number
  /** The bytes of each stream. The stream that has moved least recently comes first. */
  streams: Map<Stream, number>
}

export function createHeldMemory(maxBytes: number) {
  const people = new Map<string | undefined, Holdings>()
  let total = 0

  /** With 0 bytes the stream doesn't count any more. */
  function count(userId: string | undefined, stream: Stream, bytes: number) {
    const holdings = people.get(userId) ?? { total: 0, streams: new Map() }
    const change = bytes - (holdings.streams.get(stream) ?? 0)
    // Removed and added again, so that it moves to the end, behind the streams that haven't moved.
    holdings.streams.delete(stream)
    if (bytes > 0) holdings.streams.set(stream, bytes)
    holdings.total += change
    total += change
    if (holdings.streams.size > 0) people.set(userId, holdings)
    else people.delete(userId)
  }

  /** Without a `userId` the client is a stranger. */
  return function hold(stream: Stream, bytes: number, userId?: string) {
    // Its 'close' event may have passed, and then nothing would release these bytes.
    if (stream.destroyed) return
    if (!people.get(userId)?.streams.has(stream)) stream.once('close', () => count(userId, stream, 0))
    count(userId, stream, bytes)
    while (total > maxBytes) {
      const [heaviest, { streams }] = largest(people, (holdings) => holdings.total)
      const [cutOff] = largest(streams, (held) => held)
      count(heaviest, cutOff, 0)
      cutOff.destroy(new Error('too much memory is held'))
    }
  }
}

/** Returns the first of the largest entries. It copies nothing, since strangers can make this search run often. */
function largest<Key, Value>(entries: Map<Key, Value>, sizeOf: (value: Value) => number): [Key, Value] {
  let found: [Key, Value] | undefined
  let size = 0
  for (const entry of entries) {
    if (sizeOf(entry[1]) <= size) continue
    found = entry
    size = sizeOf(entry[1])
  }
  return found!
}
