/**
 * The memory that clients make the server hold: bodies that are on their way in or wait for their turn, and answers that
 * clients are slow to take.
 *
 * A client can stretch each over minutes, on thousands of connections. So all requests and responses share one limit.
 * Beyond it, whoever holds the most in all gives way: of what they hold, the largest is cut off, and of equally large
 * ones the one that has moved least recently. The largest request of all is the one that takes a large vault back from
 * somebody, and many smaller ones of somebody else, or of the person's own agents, must not crowd it out. All strangers
 * count as one. A sign-in is the smallest that they send, so it is never cut off.
 */
import type { Readable, Writable } from 'node:stream'

const MAX_HELD_BYTES = 256 * 1024 * 1024

/** Records how many bytes a stream holds by now, 0 for none, and for which group. They count until it is closed. */
export const hold = createHeldMemory(MAX_HELD_BYTES)

type Stream = Readable | Writable

/** What one group of callers holds. */
interface Holdings {
  total: number
  /** The bytes of each stream. The stream that has moved least recently comes first. */
  streams: Map<Stream, number>
  /** Hears of the 'close' event of each stream. */
  release: (this: Stream) => void
}

export function createHeldMemory(maxBytes: number) {
  const groups = new Map<string, Holdings>()
  let total = 0

  function count(group: string, stream: Stream, bytes: number) {
    const holdings = groups.get(group) ?? newHoldings(group)
    const { streams, release } = holdings
    const change = bytes - (streams.get(stream) ?? 0)
    // Removed and added again, so that it moves to the end, behind the streams that haven't moved.
    streams.delete(stream)
    stream.off('close', release)
    if (bytes > 0) {
      streams.set(stream, bytes)
      stream.once('close', release)
    }
    holdings.total += change
    total += change
    if (streams.size > 0) groups.set(group, holdings)
    else groups.delete(group)
  }

  function newHoldings(group: string): Holdings {
    return {
      total: 0,
      streams: new Map(),
      release() {
        count(group, this, 0)
      },
    }
  }

  return function hold(stream: Stream, bytes: number, group: string) {
    // Its 'close' event may have passed, and then nothing would release these bytes.
    if (stream.destroyed) return
    count(group, stream, bytes)
    while (total > maxBytes) {
      const [heaviest, { streams }] = largest(groups, (holdings) => holdings.total)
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
