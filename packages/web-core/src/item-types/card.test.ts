/*
 * Checks the card helpers on numbers and dates as people type them, with blanks and hyphens,
 * mostly at the edges where an answer flips.
 */
import { expect, it } from 'vitest'
import { cardBrand, cardLast4, checkExpiry, luhnValid } from './card.ts'

// The valid number's Luhn sum is 30; a final 2 makes it 31, no multiple of 10. Zeros always sum to
// 0, so only their count can reject 11 or 20 of them.
it.each([
  ['a test number', '4111 1111-1111 1111', true],
  ['one wrong digit', '4111111111111112', false],
  ['12 digits', '000000000000', true],
  ['11 digits', '00000000000', false],
  ['20 digits', '00000000000000000000', false],
  ['a letter', '411111111111111l', false],
  ['nothing', undefined, false],
])('checks the digits of a card number: %s', (_name, number, isValid) => {
  expect(luhnValid(number)).toBe(isValid)
})

// Neighbours such as 2720 and 2721 pin the ends of a range. A prefix too short to decide, such as
// 23, stays "Card".
it.each([
  ['4', 'Visa'],
  ['50', 'Card'],
  ['55', 'Mastercard'],
  ['2219', 'Card'],
  ['2229', 'Mastercard'],
  ['23', 'Card'],
  ['2699', 'Mastercard'],
  ['2720', 'Mastercard'],
  ['2721', 'Card'],
  ['3-4', 'Amex'],
  ['6011', 'Discover'],
  ['643', 'Card'],
  ['644', 'Discover'],
  ['3527', 'Card'],
  ['3528', 'JCB'],
  ['3589', 'JCB'],
  ['3590', 'Card'],
  ['', 'Card'],
])('tells the brand of a card from its first digits: %s', (number, brand) => {
  expect(cardBrand(number)).toBe(brand)
})

it.each([
  ['4242 4242 4242 48-21', '•••• 4821'],
  ['123', ''],
  ['my blue card', ''],
])('shows four digits of a card number at most: %s', (number, shown) => {
  expect(cardLast4(number)).toBe(shown)
})

// A card is good through the last millisecond of its month. Text that can't be read as a date is
// invalid but not expired.
it.each([
  ['the last instant of its month', '05/26', '2026-05-31T23:59:59.999Z', true, false],
  ['the first instant after it', ' 05 / 2026 ', '2026-06-01T00:00:00.000Z', true, true],
  ['December', '12/26', '2026-12-31T00:00:00.000Z', true, false],
  ['the new year', '12/26', '2027-01-01T00:00:00.000Z', true, true],
  ['one digit for the month', '5/26', '2026-01-01', false, false],
  ['a thirteenth month', '13/26', '2026-01-01', false, false],
  ['three digits for the year', '05/026', '2026-01-01', false, false],
  ['a second line', '05/26\n1', '2026-01-01', false, false],
])('reads when a card expires: %s', (_name, expiry, now, valid, expired) => {
  expect(checkExpiry(expiry, new Date(now))).toEqual({ valid, expired })
})
