/*
 * Checks which sentence, if any, `editorFieldWarning` returns for a type, a key and a value.
 */
import { expect, it } from 'vitest'
import { editorFieldWarning } from './editor-field-warning.ts'

const BAD_NUMBER = "This doesn't look like a valid card number. Check the digits."

it.each([
  ['a card number that adds up', 'card', 'number', '4242 4242 4242 4242', null],
  ['one wrong digit', 'card', 'number', '4242424242424243', BAD_NUMBER],
  ['20 digits', 'card', 'number', '0'.repeat(20), BAD_NUMBER],
  ['no card number yet', 'card', 'number', '', null],
  ['a month of one digit', 'card', 'expiry', '1/27', 'Use MM/YY.'],
  ['a year in full', 'card', 'expiry', '12/2030', null],
  ['the month that ends today', 'card', 'expiry', '05/26', null],
  ['the month before', 'card', 'expiry', '04/26', 'This card has expired.'],
  ['a document that has expired', 'identity', 'documentExpiry', '04/26', null],
])('warns of a value or leaves it alone: %s', (_what, type, key, value, warning) => {
  // The time is passed in, so the result doesn't depend on the day of the run. At this last second
  // of May 2026, 05/26 still holds and 04/26 is over.
  expect(editorFieldWarning(type, key, value, new Date('2026-05-31T23:59:59Z'))).toBe(warning)
})
