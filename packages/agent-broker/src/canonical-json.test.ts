/*
 * Pins down, in one table, the exact text `canonicalJson` gives for values where another writer of
 * JSON could differ.
 */
import { expect, it } from 'vitest'
import { canonicalJson } from './index.ts'

// U+1F600 starts with the code unit D83D, which is below FF5E, so it sorts first despite its
// higher code point. An object lists 9 before 10 by itself, so only sorting as text swaps them.
it.each([
  ['sorts members at every level', { b: 1, a: { d: [], c: null } }, '{"a":{"c":null,"d":[]},"b":1}'],
  ['sorts by UTF-16 code units, not by code points', { '\uff5e': 1, '\u{1f600}': 2 }, '{"\u{1f600}":2,"\uff5e":1}'],
  ['sorts capitals before small letters, and 10 before 9', { a: 1, B: 2, 9: 3, 10: 4 }, '{"10":4,"9":3,"B":2,"a":1}'],
  ['keeps the order of lists', ['b', 'a', true, 0], '["b","a",true,0]'],
  ['leaves out members without a value', { a: undefined, b: false }, '{"b":false}'],
  ['writes a missing entry of a list as null', [undefined], '[null]'],
  [
    'escapes only what JSON must',
    '"\\/\b\f\n\r\t\u0001\u007f\u2028ü\u{1f600}',
    '"\\"\\\\/\\b\\f\\n\\r\\t\\u0001\u007f\u2028ü\u{1f600}"',
  ],
  ['escapes half of a surrogate pair', '\ud83d', '"\\ud83d"'],
])('%s', (_what, value, text) => {
  expect(canonicalJson(value)).toBe(text)
})
