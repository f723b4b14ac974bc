/*
 * Feeds typed amounts to the three readers and checks the whole cents or the refusal that comes
 * back. The two for grants fail with messages for the person, while parseAudCents answers null.
 */
import { expect, it } from 'vitest'
import { grantDailySpendFields, grantSpendFields, parseAudCents } from './spend-entries.ts'

const NO_AMOUNT = 'Enter a positive AUD amount with up to two decimal places, or tick Unmetered.'
const NO_CAP = 'Daily cap must be whole AUD cents between 0 and 1000000000.'

// A single decimal is padded: 12.5 becomes 12 * 100 + 50 = 1250, whereas 0.05 gives 5.
it.each([
  [' 12.5 ', 1250],
  ['0.05', 5],
  ['007', 700],
  ['10000000.00', 1_000_000_000],
])('takes %j dollars for a use', (dollars, spendPerUseCents) => {
  expect(grantSpendFields(dollars)).toEqual({ spendPerUseCents })
})

// Four hundred nines become Infinity as a number, which still exceeds the maximum and so gets the
// ordinary message. The pattern takes ASCII digits alone, so the Arabic digit is no amount.
it.each([
  ['', TypeError, NO_AMOUNT],
  ['1.234', TypeError, NO_AMOUNT],
  ['12,', TypeError, NO_AMOUNT],
  ['-1', TypeError, NO_AMOUNT],
  ['1e3', TypeError, NO_AMOUNT],
  ['٣', TypeError, NO_AMOUNT],
  [12 as unknown as string, TypeError, NO_AMOUNT],
  ['0.00', RangeError, 'Enter a positive AUD amount, or tick Unmetered.'],
  ['10000000.01', RangeError, 'The amount per use must be at most AUD 10,000,000.00.'],
  ['9'.repeat(400), RangeError, 'The amount per use must be at most AUD 10,000,000.00.'],
])('refuses %j dollars for a use', (dollars, kind, message) => {
  expect(() => grantSpendFields(dollars, { unmetered: false })).toThrow(new kind(message))
})

it('needs no amount where the owner doesn’t count the cost', () => {
  expect(grantSpendFields('anything', { unmetered: true })).toEqual({ unmetered: true })
})

// A blank entry sets no cap, but 0 sets a cap of zero cents.
it.each([
  ['', {}],
  ['  ', {}],
  ['0', { dailySpendLimitCents: 0 }],
  [' 2500 ', { dailySpendLimitCents: 2500 }],
  ['1000000000', { dailySpendLimitCents: 1_000_000_000 }],
])('takes %j cents for a day', (cents, fields) => {
  expect(grantDailySpendFields(cents)).toEqual(fields)
})

it.each(['12.5', '-1', '1000000001', '1 000'])('refuses %j cents for a day', (cents) => {
  expect(() => grantDailySpendFields(cents)).toThrow(new RangeError(NO_CAP))
})

it('refuses a number for a day, which only a faulty form would send', () => {
  expect(() => grantDailySpendFields(5 as unknown as string)).toThrow(
    new TypeError('Enter whole AUD cents for the daily cap.'),
  )
})

// At most eight digits may stand before the point, so 000000001 is refused for its length though
// it is worth one dollar. 10000000.01 is one cent over the maximum, and ' 5' fails because
// parseAudCents doesn't trim.
it.each([
  ['0', 0],
  ['5.5', 550],
  ['5.05', 505],
  ['007', 700],
  ['10000000', 1_000_000_000],
  ['10000000.01', null],
  ['99999999', null],
  ['000000001', null],
  ['5.', null],
  ['.5', null],
  ['5.555', null],
  ['1,000', null],
  ['-1', null],
  [' 5', null],
  ['', null],
])('reads %j dollars as an account’s limit of %j cents', (dollars, cents) => {
  expect(parseAudCents(dollars)).toBe(cents)
})
