/*
 * Pins which texts `canonicalRdapDomain` accepts and the one form it gives them, then which it
 * refuses with a single message for every reason. Most cases sit on a limit or just past it.
 */
import { expect, it } from 'vitest'
import { canonicalRdapDomain } from './domain.ts'

/**
 * The pattern for labels takes one character, up to 61 in the middle and one at the end: 63.
 */
const longestLabel = 'a'.repeat(63)

it.each([
  ['a plain domain', 'shop.example', 'shop.example'],
  ['capitals and the dot of a full name', 'Shop.EXAMPLE.', 'shop.example'],
  ['an internationalised name in ASCII', 'xn--bcher-kva.example', 'xn--bcher-kva.example'],
  ['the shortest name', 'a.io', 'a.io'],
  ['the longest label', `${longestLabel}.example`, `${longestLabel}.example`],
])('%s is a domain', (_about, text, domain) => {
  expect(canonicalRdapDomain(text)).toBe(domain)
})

// The 254 characters are 3 × 64 + 54 + 8, with every label short enough, so that only the total
// length is wrong.
it.each([
  ['white space around it', ' shop.example'],
  ['a line end', 'shop.example\n'],
  ['two dots at the end', 'shop.example..'],
  ['one label', 'example'],
  ['three characters', 'a.b'],
  ['a label of 64 characters', `a${longestLabel}.example`],
  ['254 characters', `${`${longestLabel}.`.repeat(3)}${'a'.repeat(54)}.example`],
  ['a hyphen at an edge', '-shop.example'],
  ['an underscore', 'my_shop.example'],
  ['letters beyond ASCII', 'bücher.example'],
  ['a path', 'shop.example/../admin'],
  ['an address', '192.0.2.1'],
  ['a name of the server itself', 'shop.localhost'],
  ['a name in a home network', 'printer.local'],
  ["a name in a company's network", 'wiki.internal'],
  ['a name that never exists', 'shop.invalid.'],
  ['nothing', ''],
])('a text with %s is no domain', (_about, text) => {
  expect(() => canonicalRdapDomain(text)).toThrow('invalid domain')
})
