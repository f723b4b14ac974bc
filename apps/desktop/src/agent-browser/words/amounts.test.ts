/*
 * Checks how sums of money are read from texts by sending tables of samples through one helper,
 * which turns each sum into a short string. The tables hold texts with clear sums, texts that name
 * a currency but no certain amount, and texts without money.
 */
import { expect, it } from 'vitest'
import { plain, SEAM, sumsIn } from './amounts.ts'

/**
 * Numbers without a currency are dropped, so the 24 in "Order 24 – $12.50" doesn't show up. An
 * amount of null is printed as "null".
 */
const sums = (text: string) =>
  sumsIn(plain(text))
    .filter(({ currency }) => currency)
    .map(({ currency, amount, isLess }) => `${isLess ? '-' : ''}${currency} ${amount}`)

it.each([
  ['$1,234.5', '$ 1234.50'],
  ['$42.00 USD', 'USD 42.00'],
  ['US $51', 'US$ 51.00'],
  ['€1.234,56', '€ 1234.56'],
  ['1 234,56 EUR', 'EUR 1234.56'],
  ['12,50€ 25,00€', '€ 12.50', '€ 25.00'],
  ["CHF 4'800.–", 'CHF 4800.00'],
  ['CHF 21’077.15', 'CHF 21077.15'],
  ['kr\u00a01\u00a0249,–', 'kr 1249.00'],
  ['₹1,20,035.40', '₹ 120035.40'],
  ['R$ 2.499,90', 'R$ 2499.90'],
  ['R 1 250,00', 'R 1250.00'],
  ['4 990 ₽', '₽ 4990.00'],
  ['1.250.000 ₫', '₫ 1250000.00'],
  ['KD 12.500', 'KD 12.500'],
  ['KSh 3,500', 'KSh 3500.00'],
  ['￥１２，８００', '¥ 12800.00'],
  ['12,800円(税込)', '円 12800.00'],
  ['48,000원', '원 48000.00'],
  ['١٬٢٥٠٫٠٠ د.إ.', 'AED 1250.00'],
  ['৳১,২৫০', '৳ 1250.00'],
  ['349.90 ש״ח', 'ILS 349.90'],
  ['0.00031 BTC', 'BTC 0.00031'],
  ['-50.000 ₫', '-₫ 50000.00'],
  ['Order 24 – $12.50', '$ 12.50'],
  [`$${SEAM}212${SEAM}.40`, '$ 212.40'],
])('reads %s', (text, ...expected) => {
  expect(sums(text)).toEqual(expected)
})

it.each(['$5-10', '$18 – $24', '3 EUR 12.50', '3 × €5', '€5 Mio', '$12k', '$1.23456', '$179⁹⁹', `$179${SEAM}99`])(
  'takes no part of %s for a sum',
  (text) => {
    // `every` is true for an empty list, so without this line a text in which nothing was found
    // would pass.
    expect(sums(text).length).toBeGreaterThan(0)
    expect(sums(text).every((sum) => sum.endsWith('null'))).toBe(true)
  },
)

it.each(['Table 14, M8, 100 Stück', '24. august kl. 20', '1-800-555-0148'])('sees no money in "%s"', (text) => {
  expect(sums(text)).toEqual([])
})
