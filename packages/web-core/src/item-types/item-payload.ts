/** Payloads on their way into the vault. Each function answers a new payload and leaves the given one as it was. */
import { normaliseCollection } from './collections.ts'
import { ITEM_TYPES, type ItemPayload, type ItemType, isItemType } from './types.ts'
import { textOf } from './values.ts'

/** Sealed with the rest, so that nobody else can change them. */
export const TIMESTAMP_KEYS = Object.freeze(['createdAt', 'updatedAt'] as const)

/** The type of a person's item; null for anything else, such as what the product keeps for itself. */
export function itemTypeOf(payload: ItemPayload | null | undefined): ItemType | null {
  const type = payload?.type
  return isItemType(type) ? type : null
}

/** What an item is called on screen. */
export function titleOf(payload: ItemPayload): string {
  return textOf(payload.title) || 'Untitled'
}

/** A new item with every field of its type. Its common texts survive when the type is changed while it is written. */
export function blankPayload(type: ItemType, keep: ItemPayload = {}): ItemPayload {
  if (!isItemType(type)) throw new Error(`unknown item type: ${type}`)
  const kept = (key: 'title' | 'notes' | 'collection') => (typeof keep[key] === 'string' ? keep[key] : '')
  return {
    type,
    title: kept('title'),
    notes: kept('notes'),
    collection: kept('collection'),
    ...Object.fromEntries(ITEM_TYPES[type].fields.map(({ key }) => [key, ''])),
  }
}

/** The payload without its empty values and with its collection's name in order. Nothing else is touched. */
export function cleanPayload(payload: ItemPayload): ItemPayload {
  if (!itemTypeOf(payload)) throw new Error('unknown item type')
  // Entries, since an assignment under the key "__proto__" would lose it.
  const entries = Object.entries(payload)
    .map(([key, value]) => [key, key === 'collection' ? normaliseCollection(value) : value] as const)
    .filter(([, value]) => value !== '' && value != null)
  return Object.fromEntries(entries)
}

/** The payload without the given keys. */
export function withoutKeys(payload: ItemPayload, keys: readonly string[]): ItemPayload {
  return Object.fromEntries(Object.entries(payload).filter(([key]) => !keys.includes(key)))
}

/** Dates a payload that is about to be saved. The time of the first save stays for good. */
export function stampPayload(
  payload: ItemPayload,
  previous: ItemPayload | null = null,
  now: Date = new Date(),
): ItemPayload {
  const updatedAt = now.toISOString()
  return { ...payload, createdAt: previous?.createdAt || payload.createdAt || updatedAt, updatedAt }
}
