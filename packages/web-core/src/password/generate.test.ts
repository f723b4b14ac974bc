/*
 * Checks `generatePassword` in two ways. With unplanned random numbers it makes many passwords and
 * tests what must hold for each: the length, the permitted characters and one from every chosen
 * set. The last test puts a fixed list in place of the random source, so it can expect one exact
 * password.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { generatePassword, type PasswordOptions } from './generate.ts'

afterEach(() => vi.restoreAllMocks())

const ALL_SETS = [/[a-km-z]/, /[A-HJ-NP-Z]/, /[2-9]/, /[!@#$%^&*()\-_=+[\]{};:,.?]/]

it.each<[string, PasswordOptions | undefined, number, RegExp[]]>([
  ['20 characters of every set unless told otherwise', undefined, 20, ALL_SETS],
  ['the shortest', { length: 8 }, 8, ALL_SETS],
  ['the longest', { length: 256 }, 256, ALL_SETS],
  ['no symbols', { symbols: false }, 20, ALL_SETS.slice(0, 3)],
  ['digits only', { length: 8, lower: false, upper: false, symbols: false }, 8, [/[2-9]/]],
])('makes %s', (_what, options, length, sets) => {
  const onlyTheseSets = new RegExp(`^(${sets.map((set) => set.source).join('|')})*$`)
  for (let made = 0; made < 50; made++) {
    const password = generatePassword(options)
    expect(password).toHaveLength(length)
    expect(password).toMatch(onlyTheseSets)
    for (const set of sets) expect(password).toMatch(set)
  }
})

// 8.5 lies within the range but isn't whole, '20' would pass both comparisons, and null isn't
// replaced by the default, which stands in only for undefined.
it.each([7, 257, 8.5, Number.NaN, '20' as never, null as never])('refuses the length %j', (length) => {
  expect(() => generatePassword({ length })).toThrow('password length must be between 8 and 256')
})

it('refuses to make a password from no characters', () => {
  const nothing = { lower: false, upper: false, digits: false, symbols: false }
  expect(() => generatePassword(nothing)).toThrow('at least one character set is required')
})

it('draws again when a number would favour some characters, and shuffles', () => {
  // With 25 letters, 2^32 - 21 is the first number that must be drawn again.
  const draws = [2 ** 32 - 21, 2 ** 32 - 1, 0, 1, 2, 3, 4, 5, 6, 2 ** 32 - 22]
  vi.spyOn(crypto, 'getRandomValues').mockImplementation((bytes) => {
    // The first two numbers are refused, the next seven pick "a" to "g", and 2^32 - 22 leaves 24,
    // the index of "z". Once the list is empty each draw is 0, which the shuffle uses.
    new DataView(bytes!.buffer).setUint32(0, draws.shift() ?? 0)
    return bytes
  })
  // "abcdefgz" after the shuffle, in which each character from the last to the second changes places with the first.
  expect(generatePassword({ length: 8, upper: false, digits: false, symbols: false })).toBe('bcdefgza')
})
