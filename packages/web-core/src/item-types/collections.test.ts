/*
 * Pins how a collection's name is cut and compared, and which colours come from it. Normalising
 * comes first in each case, because listing, matching and colouring all build on the normalised
 * name. The expected colours are literals, so a change to the hash or to the order of a palette
 * fails here.
 */
import { expect, it } from 'vitest'
import {
  collectionColour,
  inCollection,
  letterTileColour,
  listCollections,
  normaliseCollection,
} from './collections.ts'

/** Its 40th character is a space. */
const LONG_NAME = `${'a'.repeat(39)} and more`

it.each([
  ['white space of every kind', ' \u00a0Work\t\r\n\u2003Stuff\ufeff ', 'Work Stuff'],
  ['a long name, cut at a space', LONG_NAME, `${'a'.repeat(39)} `],
  ['a long name, cut before an emoji that would be split', `${'a'.repeat(39)}🏦`, 'a'.repeat(39)],
  ['no name', undefined, ''],
  ['a number', 2026, '2026'],
])('puts the name of a collection in order: %s', (_name, given, name) => {
  expect(normaliseCollection(given)).toBe(name)
})

it('lists the collections in use under the first form of their name', () => {
  // `undefined` and the blank name are skipped, and the three spellings of "work" share one key.
  // The key is held in a `Map`, so "__proto__" counts like another name.
  const names = ['work', 'Étude', undefined, ' WORK', 'Zoo', 'constructor', '__proto__', 'Work', '  ']
  expect(listCollections(names.map((collection) => ({ payload: { collection } })))).toEqual([
    { name: '__proto__', count: 1 },
    { name: 'constructor', count: 1 },
    { name: 'Étude', count: 1 },
    { name: 'work', count: 3 },
    { name: 'Zoo', count: 1 },
  ])
})

it.each([
  ['another case and more spaces', 'Work Stuff', ' work  stuff', true],
  ['a name that was cut when it was saved', normaliseCollection(LONG_NAME), LONG_NAME, true],
  ['no collection and no name', undefined, '', true],
  ['another name', 'Work', 'Works', false],
])('finds an item by its collection: %s', (_name, collection, name, isIn) => {
  expect(inCollection({ collection }, name)).toBe(isIn)
})

// For "abc" the hash runs 97, 3105, 96354, and 96354 % 8 = 2 picks the third colour of each
// palette. An empty name hashes to 0 and gets the first.
it.each([
  ['a known name', 'Personal ', '#B794FF', '#2FA866'],
  ['a known name whose colour follows the theme', 'DEVELOPMENT', 'var(--ot-ink2)', '#6A5CF5'],
  ['any other name', 'abc', '#2FA866', '#3A6FF0'],
  ['the same name in another case', ' ABC', '#2FA866', '#3A6FF0'],
  ['a name that every object has', 'constructor', '#2FA866', '#3A6FF0'],
  ['a character of two code units', 'my bank 🏦', '#1E9E55', '#1E9E55'],
  ['nothing', '', '#B794FF', '#2FA866'],
])('gives every device the same colours: %s', (_name, name, collection, tile) => {
  expect(collectionColour(name)).toBe(collection)
  expect(letterTileColour(name)).toBe(tile)
})
