/** Prepares payloads for the vault. No function changes the payload that it is given: it returns a new one. */
import { normaliseCollection } from './collections.ts'
import { drawnName } from './drawn-text.ts'
import { ITEM_TYPES, type ItemPayload, type ItemType, isItemType } from './types.ts'
import { textOf } from './values.ts'

/** Sealed with the rest of the payload, so that the server can't change them. */
export const TIMESTAMP_KEYS = Object.freeze(['createdAt', 'updatedAt'] as const)

/** The type of a person's item; null for anything else, such as the product's internal items. */
export function itemTypeOf(payload: ItemPayload | null | undefined): ItemType | null {
  const type = payload?.type
  return isItemType(type) ? type : null
}

/** What an item is called on screen. */
export function titleOf(payload: ItemPayload): string {
  return drawnName(textOf(payload.title)) || 'Untitled'
}

/** A new item with every field of its type. When the person changes the type, `keep` carries the common texts over. */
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

/** The payload without its empty values and with its collection's name normalised. Nothing else is changed. */
export function cleanPayload(payload: ItemPayload): ItemPayload {
  if (!itemTypeOf(payload)) throw new Error('unknown item type')
  // Built from entries, since an assignment to the key "__proto__" would lose its value.
  const entries = Object.entries(payload)
    .map(([key, value]) => [key, key === 'collection' ? normaliseCollection(value) : value] as const)
    .filter(([, value]) => value !== '' && value != null)
  return Object.fromEntries(entries)
}

/** The payload without the given keys. */
export function withoutKeys(payload: ItemPayload, keys: readonly string[]): ItemPayload {
  return Object.fromEntries(Object.entries(payload).filter(([key]) => !keys.includes(key)))
}

/** Dates a payload that is about to be saved. `createdAt` keeps the time of the first save. */
export function stampPayload(
  payload: ItemPayload,
  previous: ItemPayload | null = null,
  now: Date = new Date(),
): ItemPayload {
  const updatedAt = now.toISOString()
  return { ...payload, createdAt: previous?.createdAt || payload.createdAt || updatedAt, updatedAt }
}
