/**
 * From the decrypted items to what the list and the dock show of them.
 *
 * It is asked on every redraw, and after every key of a search among ten thousand items. So each step keeps its last
 * answer: what follows from the items alone is worked out once for each array of them and goes when the array does,
 * what follows from the filter once for each filter. Neither may be changed in place.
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
  /** Everything but what the product keeps for itself. */
  userItems: DecryptedItem[]
  /** Without the conflict copies whose source item is there to compare them with. */
  listedItems: DecryptedItem[]
  /** Those that pass the filter. */
  filtered: DecryptedItem[]
  /** The rows: those that also match the search, newest first. */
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

function updatedAtOf({ payload }: DecryptedItem): string {
  return textOf(payload.updatedAt)
}

/** The same function, which repeats its last answer for as long as it is asked the same. */
function keepLast<Question, Answer>(answerTo: (question: Question) => Answer): (question: Question) => Answer {
  let last: { question: Question; answer: Answer } | undefined
  return (question) => {
    if (last?.question !== question) last = { question, answer: answerTo(question) }
    return last.answer
  }
}
