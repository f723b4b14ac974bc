import type { SyncChange } from '@orvane-tavra/web-core/records'

/** How much of an account's change feed the main process takes from a server. */
const MAX_CHANGES = 10_000
const MAX_RECORD_BYTES = 2 ** 20
const MAX_FEED_BYTES = 2 ** 24

/** Feeds that were found to fit. The watermark measures a feed before the session does, which takes a while. */
const fitting = new WeakSet<readonly SyncChange[]>()

/** Goes through a feed with each record written as JSON, and throws at the one that is too much. */
export function* withTexts(changes: readonly SyncChange[]): Generator<[SyncChange, string]> {
  if (!Array.isArray(changes) || changes.length > MAX_CHANGES) throw new Error('too many changes')
  let feedBytes = 0
  for (const change of changes) {
    const text = JSON.stringify(change.record)
    const bytes = Buffer.byteLength(text)
    feedBytes += bytes
    if (bytes > MAX_RECORD_BYTES || feedBytes > MAX_FEED_BYTES) throw new Error('records too long')
    yield [change, text]
  }
  fitting.add(changes)
}

/** Throws when a feed is too much. */
export function assertFits(changes: readonly SyncChange[]) {
  if (!fitting.has(changes)) Array.from(withTexts(changes))
}
