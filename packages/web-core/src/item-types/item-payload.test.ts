/*
 * Covers the path of a payload from a blank form to a saved item: its type is recognised, its
 * fields are filled in, empty values are dropped and the times are set. Many rows hold values that
 * this client wouldn't write itself, since payloads may come from other clients. Comparing entries
 * or JSON text also checks the order of the keys.
 */
import { describe, expect, it } from 'vitest'
import { blankPayload, cleanPayload, itemTypeOf, stampPayload, titleOf } from './item-payload.ts'
import { type ItemPayload, secretFieldKeys } from './types.ts'

it.each([
  ['a card', { type: 'card' }, 'card', ['number', 'cvv', 'pin']],
  ['a note, which is never masked', { type: 'secure_note' }, 'secure_note', []],
  ['an internal item of the product', { type: '__recipient_pins' }, null, []],
  ['a name that every object has', { type: 'constructor' }, null, []],
  ['no type', {}, null, []],
  ['no payload', null, null, []],
])('knows the type of an item and its secrets: %s', (_name, payload: ItemPayload | null, type, secrets) => {
  expect(itemTypeOf(payload)).toBe(type)
  expect(secretFieldKeys(payload?.type)).toEqual(secrets)
})

it('starts an item with all its fields, and keeps its common texts when the type changes', () => {
  // `notes` is a number and so starts empty instead of being carried over. `username` is no common
  // text, so the card doesn't get it.
  const keep = { title: 'Visa', notes: 7, collection: 'Home', username: 'ada' } as unknown as ItemPayload
  expect(Object.entries(blankPayload('card', keep))).toEqual([
    ['type', 'card'],
    ['title', 'Visa'],
    ['notes', ''],
    ['collection', 'Home'],
    ...['cardholder', 'number', 'expiry', 'cvv', 'pin'].map((key) => [key, '']),
  ])
  // A plain object inherits `toString`, so a lookup in `ITEM_TYPES` would find something. The
  // check against the list of types refuses it first.
  expect(() => blankPayload('toString' as never)).toThrow('unknown item type: toString')
})

describe('cleaning a payload', () => {
  it('drops what is empty, puts the collection in order and touches nothing else', () => {
    // Another client may use any key. An assignment would lose "__proto__".
    const foreign = JSON.parse('{ "__proto__": { "a": 1 }, "favourite": 0, "passkeys": [], "hidden": false }')
    // Spreading copies "__proto__" as an own key, as `JSON.parse` made it. The title of one space
    // must stay, because only the empty text, null and undefined count as empty.
    const given = { type: 'login', title: ' ', collection: '  Work   Stuff  ', username: '', url: null, ...foreign }
    const before = JSON.stringify(given)
    expect(JSON.stringify(cleanPayload(given))).toBe(
      '{"type":"login","title":" ","collection":"Work Stuff","__proto__":{"a":1},"favourite":0,"passkeys":[],"hidden":false}',
    )
    expect(JSON.stringify(given)).toBe(before)
    expect(cleanPayload({ type: 'login', collection: ' \t ' })).toEqual({ type: 'login' })
  })

  it.each([[{ type: '__recipient_pins' }], [{ title: 'Bank' }]])('refuses what is no item: %o', (payload) => {
    expect(() => cleanPayload(payload)).toThrow('unknown item type')
  })
})

// The time of the previous payload wins, then the payload's own, then the present. An empty
// `createdAt` counts as none, so the last row falls through to `now`.
it.each([
  ['a new item', {}, null, '2026-03-04T05:06:07.890Z'],
  ['a new item that brings its own time', { createdAt: '2020' }, null, '2020'],
  ['an edit, which can not change it', { createdAt: '2020' }, { createdAt: '2019' }, '2019'],
  ['an edit of an item that never had one', {}, { createdAt: '' }, '2026-03-04T05:06:07.890Z'],
])('dates the first save of %s', (_name, payload, previous, createdAt) => {
  const now = new Date('2026-03-04T05:06:07.890Z')
  expect(stampPayload(payload, previous, now)).toEqual({ createdAt, updatedAt: '2026-03-04T05:06:07.890Z' })
})

// In the last row `String(title)` would throw, since `toString` isn't a function. `JSON.stringify`
// doesn't call it.
it.each([
  ['its title', 'Bank', 'Bank'],
  ['nothing', '', 'Untitled'],
  ['a number of another client', 7, '7'],
  ['an object that has no text form', { toString: 1 }, '{"toString":1}'],
])('names an item that is titled with %s', (_name, title, name) => {
  expect(titleOf({ title } as ItemPayload)).toBe(name)
})
