/*
 * Checks how card digits are grouped for display, and how a position in the grouped text maps back
 * to the bare digits.
 */
import { expect, it } from 'vitest'
import { groupCardDigits, plainPosition } from './card-digits.ts'

it.each([
  ['four digits', '4242', '4242'],
  ['the fifth', '42424', '4242 4'],
  ['a whole number', '4242424242424242', '4242 4242 4242 4242'],
  ['19 digits', '4242424242424242424', '4242 4242 4242 4242 424'],
  ['20 digits', '42424242424242424242', '42424242424242424242'],
  ['groups of 4, 6 and 5', '378282246310005', '3782 822463 10005'],
  ['the same, half typed', '3782822463', '3782 822463'],
  ['the same, one digit further', '37828224631', '3782 822463 1'],
  ['one digit too many for these groups', '3782822463100051', '3782 8224 6310 0051'],
  ['groups that somebody typed', '4242 42', '4242 42'],
  ['words', 'on the back', 'on the back'],
  ['nothing', '', ''],
])('groups the digits of a card: %s', (_what, value, grouped) => {
  expect(groupCardDigits(value)).toBe(grouped)
})

// Position 9 lies before the second blank and position 10 behind it. The text up to either holds
// the same 8 digits, so both map to 8.
it.each([
  ['the start', 0, 0],
  ['before a blank', 9, 8],
  ['behind it', 10, 8],
  ['the end', 19, 16],
])('finds where a position lies without the blanks: %s', (_where, grouped, plain) => {
  expect(plainPosition('4242 4242 4242 4242', grouped)).toBe(plain)
})
