/**
 * Returns when a grant ends, in milliseconds: Infinity for a grant that never does, and NaN for a time that can't be
 * read. Compare it so that NaN refuses: `expiryMs(…) > now`, never `!(expiryMs(…) <= now)`.
 */
export function expiryMs(expiresAt: string | null | undefined): number {
  return expiresAt == null ? Number.POSITIVE_INFINITY : Date.parse(expiresAt)
}
