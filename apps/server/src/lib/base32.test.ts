/*
 * Checks base32 for zero to six bytes, which covers every number of bits that the last character
 * can lack.
 */
import { expect, it } from 'vitest'
import { base32 } from './base32.ts'

it.each([
  ['', ''],
  ['f', 'my'],
  ['fo', 'mzxq'],
  ['foo', 'mzxw6'],
  ['foob', 'mzxw6yq'],
  ['fooba', 'mzxw6ytb'],
  ['foobar', 'mzxw6ytboi'],
])('writes "%s" as RFC 4648 does, in lower case and without padding', (text, written) => {
  expect(base32(Buffer.from(text))).toBe(written)
})
