/**
 * Turns the decrypted items into what the list and the dock show.
 *
 * This runs on every redraw, and after every key of a search among ten thousand items. So each step keeps its last
 * result: what depends only on the items is worked out once for each array, and the rest again when the filter or the
 * search changes. Callers therefore never change an array or a filter in place, but pass a new one.
 */
import {
  type DecryptedItem,
  ITEM_TYPE_ORDER,
  ITEM_TYPES,
  type ItemPayload,
  type ItemType,
  inCollection,
  isItemType,
  listCollections,
  searchDecryptedItems,
  textOf,
} from '@orvane-tavra/web-core'
import type { ListFilter } from '../../../lib/places.ts'

export interface ItemListView {
  /** All items but those that the app keeps for itself. */
  userItems: DecryptedItem[]
  /** `userItems` without the conflict copies whose source item still exists. */
  listedItems: DecryptedItem[]
  /** The listed items that pass the filter. */
  filtered: DecryptedItem[]
  /** The rows of the list: the filtered items that also match the search, newest first. */
  visible: DecryptedItem[]
  listTitle: string
  typeCounts: Record<ItemType, number>
  totpItems: DecryptedItem[]
  collections: { name: string; count: number }[]
}

type ItemFacts = Omit<ItemListView, 'filtered' | 'visible' | 'listTitle'>

const listings = new WeakMap<DecryptedItem[], ReturnType<typeof listingOf>>()
const byText = new Intl.Collator()

export function deriveItemList(items: DecryptedItem[], filter: ListFilter, query: string): ItemListView {
  const listing = listings.get(items) ?? listingOf(items)
  listings.set(items, listing)
  return listing(filter)(query)
}

function listingOf(items: DecryptedItem[]) {
  const facts = factsOf(items)
  return keepLast((filter: ListFilter) => {
    const filtered = facts.listedItems.filter((item) => passes(item, filter))
    const newestFirst = filtered.toSorted((a, b) => byText.compare(updatedAtOf(b), updatedAtOf(a)))
    return keepLast(
      (query: string): ItemListView => ({
        ...facts,
        filtered,
        visible: searchDecryptedItems(newestFirst, query),
        listTitle: titleOfList(filter, query),
      }),
    )
  })
}

function factsOf(items: DecryptedItem[]): ItemFacts {
  const userItems = items.filter(({ payload }) => !textOf(payload.type).startsWith('__'))
  const ids = new Set(userItems.map(({ record }) => record.id))
  const listedItems = userItems.filter(({ payload }) => !ids.has(textOf(payload.conflictOf)))
  const countOf = (type: ItemType) => listedItems.filter(({ payload }) => payload.type === type).length
  return {
    userItems,
    listedItems,
    typeCounts: Object.fromEntries(ITEM_TYPE_ORDER.map((type) => [type, countOf(type)])) as Record<ItemType, number>,
    totpItems: listedItems.filter(({ payload }) => hasOneTimeCode(payload)),
    collections: listCollections(listedItems),
  }
}

function passes({ payload }: DecryptedItem, { type, collection, codes, trash }: ListFilter): boolean {
  // Items are deleted for good: there is nothing in the trash.
  if (trash) return false
  if (type && payload.type !== type) return false
  if (collection && !inCollection(payload, collection)) return false
  return !codes || hasOneTimeCode(payload)
}

function hasOneTimeCode({ type, totpSecret }: ItemPayload): boolean {
  return type === 'login' && textOf(totpSecret) !== ''
}

function titleOfList({ type, collection, codes, trash }: ListFilter, query: string): string {
  if (trash) return 'Trash'
  if (query) return 'Search results'
  if (codes) return 'One-time codes'
  if (collection) return collection
  return isItemType(type) ? ITEM_TYPES[type].plural : 'All items'
}

/** Another client may have written any text there. Comparing long ones would take seconds. */
function updatedAtOf({ payload }: DecryptedItem): string {
  return textOf(payload.updatedAt).slice(0, 24)
}

/** Returns the same function with a memory: it computes again only when its input is another one than last time. */
function keepLast<Input, Result>(compute: (input: Input) => Result): (input: Input) => Result {
  let last: { input: Input; result: Result } | undefined
  return (input) => {
    if (last?.input !== input) last = { input, result: compute(input) }
    return last.result
  }
}
