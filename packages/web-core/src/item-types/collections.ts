/**
 * Collections are only names within the payloads. Names that differ in case or in white space are one collection, and
 * its colour comes from the name, so all devices show the same colour without storing it. For the same reason case and
 * order don't follow the locale of the device.
 */

import type { ItemPayload } from './types.ts'
import { textOf } from './values.ts'

/** Names that have a colour of their own. The colour of `development` follows the light or dark theme. */
export const NAMED_COLLECTIONS: Readonly<Record<string, string>> = {
  personal: '#B794FF',
  work: '#3A6FF0',
  development: 'var(--ot-ink2)',
  finance: '#2FA866',
  study: '#C0842B',
}

// biome-ignore format: eight colours, eight names
export const COLLECTION_COLOURS = [
  '#B794FF', '#3A6FF0', '#2FA866', '#C0842B', '#C7432B', '#6A5CF5', '#1E9E55', '#2D5BE3',
] as const

/** Saturated, since the letter on the tile is white. */
// biome-ignore format: eight colours, eight names
export const TILE_COLOURS = [
  '#2FA866', '#C0842B', '#3A6FF0', '#6A5CF5', '#7B2FF7', '#C7432B', '#1E9E55', '#2D5BE3',
] as const

const byName = new Intl.Collator('en')

/** No more than these can stay of a name. Another client may have written a whole book there. */
const BEGINNING = /^(?:\s*\S){0,40}/

/** A collection's name with single spaces, at most 40 characters long. */
export function normaliseCollection(name: unknown): string {
  const [beginning] = BEGINNING.exec(textOf(name))!
  const cut = beginning.replace(/\s+/g, ' ').trim().slice(0, 40)
  // An emoji takes two places, and the cut may leave only the first.
  return cut.replace(/[\uD800-\uDBFF]$/, '')
}

export function collectionColour(name: unknown): string {
  const key = normaliseCollection(name).toLowerCase()
  if (Object.hasOwn(NAMED_COLLECTIONS, key)) return NAMED_COLLECTIONS[key]!
  return COLLECTION_COLOURS[nameHash(name) % COLLECTION_COLOURS.length]!
}

/** The background of an item's tile. */
export function letterTileColour(title: unknown): string {
  return TILE_COLOURS[nameHash(title) % TILE_COLOURS.length]!
}

/** The collections in use, each under the first form of its name, in the order of their names. */
export function listCollections(items: readonly { payload: ItemPayload }[]): { name: string; count: number }[] {
  const collections = new Map<string, { name: string; count: number }>()
  for (const { payload } of items) {
    const name = normaliseCollection(payload.collection)
    if (!name) continue
    const collection = collections.get(collectionKey(name))
    if (collection) collection.count++
    else collections.set(collectionKey(name), { name, count: 1 })
  }
  return [...collections.values()].sort((a, b) => byName.compare(a.name, b.name))
}

export function inCollection(payload: ItemPayload, name: unknown): boolean {
  return collectionKey(payload.collection) === collectionKey(name)
}

/** A long name may have been cut right after a space. With and without that space it is the same collection. */
export function collectionKey(name: unknown): string {
  return normaliseCollection(name).trimEnd().toLowerCase()
}

/** An unsigned 32-bit number that depends neither on case nor on spaces around the name. */
function nameHash(name: unknown): number {
  let hash = 0
  for (const character of normaliseCollection(name).toLowerCase()) {
    hash = (Math.imul(hash, 31) + character.codePointAt(0)!) >>> 0
  }
  return hash
}
