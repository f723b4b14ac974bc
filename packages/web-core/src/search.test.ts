/*
 * Searches a few small items for words, odd characters and very long text, then tries the fields
 * of each item type one by one. The expected results are positions in `items`, so a query must
 * find exactly those items in their original order.
 */
import { expect, it } from 'vitest'
import { ITEM_TYPE_ORDER, ITEM_TYPES } from './item-types/index.ts'
import { searchDecryptedItems } from './search.ts'

const items = [
  { payload: { type: 'login', title: 'Bank (old)', username: 'ada', url: 'https://bank.example', notes: 'ÉTÉ 😀' } },
  { payload: { type: 'card', title: 'Visa', cardholder: 'Ada L.', collection: 'Money' } },
  { payload: { type: 'api_secret', service: 'Mail', endpoint: 'https://api.example' } },
  { payload: { title: 2024 as never, notes: null as never } },
]

it.each([
  ['a title in another case', 'bAnK', [0]],
  ['several fields', 'ada', [0, 1]],
  ['a type', 'API_S', [2]],
  ['letters with accents', 'été', [0]],
  ['characters that have a meaning in patterns', 'k (', [0]],
  ['a dot, which would match everything in a pattern', '.', [0, 1, 2]],
  ['a number that another client wrote', '2024', [3]],
  ['spaces within', 'a l', [1]],
  ['nothing at all', 'null', []],
])('finds %s', (_what, query, found) => {
  expect(searchDecryptedItems(items, ` ${query} `)).toEqual(found.map((index) => items[index]))
})

it.each(['', ' \t'])('returns the list itself for the query %j', (query) => {
  expect(searchDecryptedItems(items, query)).toBe(items)
})

it('takes a whole document as a query', () => {
  // The 1000th code unit is the first half of a character.
  const notes = `${'a'.repeat(999)}😀${'a line\n'.repeat(10_000)}`
  const note = { payload: { type: 'secure_note', notes } }
  expect(searchDecryptedItems([...items, note], notes.toUpperCase())).toEqual([note])
})

it.each(ITEM_TYPE_ORDER)('searches the type %s only in fields that are not secret', (type) => {
  // Not secret, yet not searched either. A new field that is neither secret nor searchable fails
  // this test until it is listed here.
  const unsearched = ['address', 'birthDate', 'expiry', 'documentExpiry', 'rotateUrl']
  for (const { key, secret } of ITEM_TYPES[type].fields) {
    const item = { payload: { type, [key]: 'a needle' } }
    const isFound = searchDecryptedItems([item], 'needle').length === 1
    // The key stands on both sides so that a failure names the field.
    expect([key, isFound]).toEqual([key, !secret && !unsearched.includes(key)])
  }
})
