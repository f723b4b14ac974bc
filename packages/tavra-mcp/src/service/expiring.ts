/**
 * Removes the records whose expiry has come, including those expiring exactly now.
 */
interface Expiring {
  expiresAtMs: number
}

export function dropExpired(records: Map<string, Expiring>, now: Date): void {
  for (const [key, { expiresAtMs }] of records) {
    if (expiresAtMs <= now.getTime()) records.delete(key)
  }
}
