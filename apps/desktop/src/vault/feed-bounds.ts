/** How much of an account's change feed the main process takes from a server. */
const MAX_CHANGES = 10_000
const MAX_RECORD_BYTES = 2 ** 20
const MAX_FEED_BYTES = 2 ** 24

/** Returns a function that writes each record of the feed as JSON, and throws at the one that is too much. */
export function boundedTexts(changes: readonly unknown[]) {
  if (!Array.isArray(changes) || changes.length > MAX_CHANGES) throw new Error('too many changes')
  let feedBytes = 0

  return function textOf(record: object): string {
    const text = JSON.stringify(record)
    const bytes = Buffer.byteLength(text)
    feedBytes += bytes
    if (bytes > MAX_RECORD_BYTES || feedBytes > MAX_FEED_BYTES) throw new Error('records too long')
    return text
  }
}
