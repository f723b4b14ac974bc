/**
 * How much an account may store.
 *
 * Every version of a record stays in the change feed, so each one counts, and deleting an item frees nothing. Once an
 * account has no room left, it can't save more. For what keeps its owner safe there is a reserve: new keys, changes of the
 * password, deletions and taking access back.
 *
 * Whoever steals a session can use up the reserve too, and an account may have had more before there was a bound. So even
 * then the owner's safety isn't refused. Instead it takes no more room: each new version replaces the one before it, also
 * in the feed. Only an item that would grow, and sharing with somebody new, are refused.
 */
import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'
import { StorageLimitError } from '../lib/refusals.ts'

const MEGABYTE = 1_000_000
/** Together with the reserve, this is about the longest feed that a browser can read. */
export const MAX_ACCOUNT_MEGABYTES = 400
/** More than the new keys of the largest vault take, which come with all its items. */
const RESERVED_BYTES = 100 * MEGABYTE

const COUNT = `
  INSERT INTO account_storage (user_id, bytes) VALUES (?1, max(0, ?2))
  ON CONFLICT (user_id) DO UPDATE SET bytes = max(0, bytes + ?2) RETURNING bytes`

export type AccountStorage = ReturnType<typeof createAccountStorage>

export function createAccountStorage(db: Database, maxMegabytes: number) {
  const find = query<{ bytes: number }>(db, 'SELECT bytes FROM account_storage WHERE user_id = ?')
  const addBytes = query<{ bytes: number }>(db, COUNT)
  const maxBytes = maxMegabytes * MEGABYTE
  const refusal = `Your account has used up the ${maxMegabytes} MB that it can store on this server, so nothing more can be saved. Deleting items frees no room: ask whoever runs the server for more.`

  /** Refuses what only makes the vault larger, once that is stored and counted. Needs its transaction. */
  function assertWithin(userId: string) {
    if (bytesOf(userId) > maxBytes) throw new StorageLimitError(refusal)
  }

  function isFull(userId: string) {
    return bytesOf(userId) >= maxBytes
  }

  function bytesOf(userId: string): number {
    return find.get(userId)?.bytes ?? 0
  }

  /** Refuses what nobody's safety needs when the reserve is used up too. */
  function assertReserve(userId: string) {
    if (isOverReserve(bytesOf(userId))) throw new StorageLimitError(refusal)
  }

  /**
   * Counts what the open transaction stores; with a negative number, what it replaces. Returns whether the reserve is used
   * up, so that earlier versions have to go.
   */
  function count(userId: string, bytes: number): boolean {
    return isOverReserve(addBytes.get(userId, bytes)!.bytes)
  }

  function isOverReserve(bytes: number) {
    return bytes > maxBytes + RESERVED_BYTES
  }

  return { isFull, assertWithin, assertReserve, count }
}
