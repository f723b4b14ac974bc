/**
 * The keys that the main process has seen of an owner's items, each as a short number.
 *
 * They share the watermark's file. A server can fill that with invented deletions, and must not make the app forget single
 * keys in this way: it forgets all of them or none, and knows it. The keys have a row of their own, with up to ten of them in
 * the name of each entry. It looks like that of another owner, since an earlier version of the app refuses a file in which
 * anything is new.
 */
import { createHash } from 'node:crypto'
import { isWatermarkId, type SeenRecords, type WatermarkRow } from './watermark-rows.ts'

/** The numbers of an item's keys, newest first, by the number of the item. */
export type ItemKeys = Map<string, readonly string[]>

/** In base64: 48 bits. Numbers that are the same by chance cost an item a new key at most. */
const NUMBER_LENGTH = 8
const KEYS_IN_ENTRY = 10
const SUFFIX = '--item-keys'
const PREFIX = 'item:'
const NO_HASH = '0'.repeat(64)
/** Stands in place of all numbers when there was no room for them. */
const FORGOTTEN = '-'.repeat(NUMBER_LENGTH)

/** Returns a number that reveals nothing about a key, and is the same one for the same key. */
export function numberOf(value: string | Uint8Array): string {
  return createHash('sha256').update(value).digest('base64url').slice(0, NUMBER_LENGTH)
}

/** Whether an item may have had keys that aren't among these. */
export function hasForgottenKeys(itemKeys: ItemKeys): boolean {
  return itemKeys.has(FORGOTTEN)
}

/** Adds to `itemKeys` the items that are remembered and aren't there yet, and remembers the rest of it. */
export function exchangeItemKeys(rows: WatermarkRow[], ownerId: string, itemKeys: ItemKeys): void {
  const rowId = ownerId + SUFFIX
  if (!isWatermarkId(rowId)) return
  const row = rows.find((other) => other.ownerId === rowId)
  for (const [item, keys] of readItemKeys(row?.records ?? {})) if (!itemKeys.has(item)) itemKeys.set(item, keys)
  const records = recordsOf(itemKeys)
  if (row) row.records = records
  else if (itemKeys.size > 0) rows.push({ ownerId: rowId, records })
}

/** Returns the rows without any item keys, which make room for records. */
export function forgetItemKeys(rows: readonly WatermarkRow[]): WatermarkRow[] {
  const records = recordsOf(new Map([[FORGOTTEN, [FORGOTTEN]]]))
  return rows.map((row) => (row.ownerId.endsWith(SUFFIX) ? { ...row, records } : row))
}

function recordsOf(itemKeys: ItemKeys): SeenRecords {
  const pairs = [...itemKeys].flatMap(([item, keys]) => keys.map((key) => item + key))
  const records: SeenRecords = {}
  for (let first = 0; first < pairs.length; first += KEYS_IN_ENTRY) {
    const name = PREFIX + pairs.slice(first, first + KEYS_IN_ENTRY).join('')
    records[name] = { revision: 1, hash: NO_HASH }
  }
  return records
}

function readItemKeys(records: SeenRecords): ItemKeys {
  const itemKeys = new Map<string, string[]>()
  const names = Object.keys(records).map((name) => name.slice(PREFIX.length))
  for (const [pair] of names.join('').matchAll(/.{16}/g)) {
    const item = pair.slice(0, NUMBER_LENGTH)
    const keys = itemKeys.get(item) ?? []
    keys.push(pair.slice(NUMBER_LENGTH))
    itemKeys.set(item, keys)
  }
  return itemKeys
}
