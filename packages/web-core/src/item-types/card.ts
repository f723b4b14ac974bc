import { textOf } from './values.ts'

/** In the order in which they are tried. */
const BRANDS = [
  ['Visa', /^4/],
  ['Mastercard', /^(5[1-5]|22[2-9]|2[3-6]\d|27[01]|2720)/],
  ['Amex', /^3[47]/],
  ['Discover', /^(6011|65|64[4-9])/],
  ['JCB', /^35(2[89]|[3-8]\d)/],
] as const

export type CardBrand = (typeof BRANDS)[number][0] | 'Card'

/** A card's number without its spaces and hyphens. */
export function cardDigits(number: unknown): string {
  return textOf(number).replace(/[\s-]/g, '')
}

/** Whether the number's check digit is right. Only used to warn of a typing mistake: any number can be saved. */
export function luhnValid(number: unknown): boolean {
  const digits = cardDigits(number)
  if (!/^\d{12,19}$/.test(digits)) return false
  const sum = [...digits].reverse().reduce((total, digit, position) => {
    const value = Number(digit) * (position % 2 === 1 ? 2 : 1)
    return total + (value > 9 ? value - 9 : value)
  }, 0)
  return sum % 10 === 0
}

export function cardBrand(number: unknown): CardBrand {
  const digits = cardDigits(number)
  return BRANDS.find(([, beginning]) => beginning.test(digits))?.[0] ?? 'Card'
}

/** The last four digits, all that is shown of a masked number. Empty if the number doesn't end in four digits. */
export function cardLast4(number: unknown): string {
  const [last4] = /\d{4}$/.exec(cardDigits(number)) ?? []
  return last4 ? `•••• ${last4}` : ''
}

/** Reads MM/YY and MM/YYYY. A card is valid to the end of its month, in UTC. */
export function checkExpiry(expiry: unknown, now: Date = new Date()): { valid: boolean; expired: boolean } {
  const match = /^(0[1-9]|1[0-2])\s*\/\s*(\d{2}|\d{4})$/.exec(textOf(expiry).trim())
  if (!match) return { valid: false, expired: false }
  const [, month, year = ''] = match
  // `Date.UTC` counts months from 0, so this is the first instant of the next month.
  const endsAtMs = Date.UTC(Number(year.padStart(4, '20')), Number(month), 1)
  return { valid: true, expired: endsAtMs <= now.getTime() }
}
