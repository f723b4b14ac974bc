/*
 * Runs deriveItemList over one shared set of items and checks the lists, counts, titles and the
 * reuse of results. The items are built to collide: two share a date, two have none, two are
 * conflict copies and one is internal.
 */
import type { DecryptedItem, ItemPayload } from '@orvane-tavra/web-core'
import { expect, it } from 'vitest'
import { ALL_ITEMS, type ListFilter } from '../../../lib/places.ts'
import { deriveItemList } from './derive-item-list.ts'

const anItem = (id: string, payload: ItemPayload) => ({ record: { id }, payload }) as DecryptedItem

const items = [
  anItem('old', { type: 'login', title: 'Old', updatedAt: '2024-01-01T00:00:00.000Z', collection: 'Work' }),
  anItem('undated', { type: 'secure_note', title: 'Undated', collection: ' work ' }),
  anItem('new', { type: 'login', title: 'New', updatedAt: '2026-01-01T00:00:00.000Z', totpSecret: 'GEZDGNBV' }),
  anItem('tied', { type: 'card', title: 'Tied', updatedAt: '2024-01-01T00:00:00.000Z', totpSecret: 'GEZDGNBV' }),
  anItem('copy', { type: 'login', title: 'New (conflict copy)', conflictOf: 'new', collection: 'Lost' }),
  anItem('orphan', { type: 'login', title: 'Gone (conflict copy)', conflictOf: 'gone', totpSecret: '' }),
  anItem('pins', { type: '__recipient_pins', title: 'New', collection: 'Internal' }),
]
const ids = (list: DecryptedItem[]) => list.map(({ record }) => record.id)

it('lists what is the person’s own, and a conflict copy only when its source is gone', () => {
  const view = deriveItemList(items, ALL_ITEMS, '')
  expect(ids(view.userItems)).toEqual(['old', 'undated', 'new', 'tied', 'copy', 'orphan'])
  // The source of copy is in the list, so copy is hidden. The source of orphan isn't, so it stays.
  expect(ids(view.listedItems)).toEqual(['old', 'undated', 'new', 'tied', 'orphan'])
  // Old and tied have the same date and keep their given order, because the sort is stable. Items
  // without a date come last.
  expect(ids(view.visible)).toEqual(['new', 'old', 'tied', 'undated', 'orphan'])
  // Tied has a secret too, but a card doesn't count.
  expect(ids(view.totpItems)).toEqual(['new'])
  // The hidden copy isn't counted, which leaves three logins. Types without items still get a
  // zero.
  expect(view.typeCounts).toEqual({ login: 3, secure_note: 1, card: 1, identity: 0, api_secret: 0 })
  // Case and outer blanks don't separate collections, and the first spelling names them. Lost and
  // Internal vanish with their items.
  expect(view.collections).toEqual([{ name: 'Work', count: 2 }])
})

// The title follows a fixed precedence: trash beats a search, and a search beats a type. A search
// for blanks matches everything but still counts as a search.
it.each<[string, ListFilter, string, string[], string]>([
  ['a type', { type: 'login', collection: null }, '', ['new', 'old', 'orphan'], 'Logins'],
  ['a type of a newer client', { type: 'boat' as 'login', collection: null }, '', [], 'All items'],
  ['a collection in another case', { type: null, collection: 'WORK' }, '', ['old', 'undated'], 'WORK'],
  ['one-time codes', { ...ALL_ITEMS, codes: true }, '', ['new'], 'One-time codes'],
  ['the trash', { ...ALL_ITEMS, trash: true }, 'new', [], 'Trash'],
  ['a search', ALL_ITEMS, 'NEW', ['new'], 'Search results'],
  ['a search within a type', { type: 'login', collection: null }, 'old', ['old'], 'Search results'],
  ['a search for blanks', ALL_ITEMS, '   ', ['new', 'old', 'tied', 'undated', 'orphan'], 'Search results'],
])('narrows the list to %s', (_case, filter, query, rows, title) => {
  const view = deriveItemList(items, filter, query)
  expect(ids(view.visible)).toEqual(rows)
  expect(view.listTitle).toBe(title)
})

it('does the work again only for other items, another filter or another search', () => {
  // Kept in a constant, because the memory compares filters by identity: an equal copy would be
  // computed again.
  const filter = { ...ALL_ITEMS }
  const view = deriveItemList(items, filter, 'new')
  expect(deriveItemList(items, filter, 'new')).toBe(view)

  // A new array gets its own listing, so results of the old one can't leak into it.
  const more = [...items, anItem('newest', { type: 'login', title: 'Newest', updatedAt: '2027-01-01T00:00:00.000Z' })]
  expect(ids(deriveItemList(more, filter, 'new').visible)).toEqual(['newest', 'new'])
  expect(ids(deriveItemList(items, filter, '').visible)).toHaveLength(5)
  expect(ids(deriveItemList(items, { type: 'card', collection: null }, '').visible)).toEqual(['tied'])
})
