/*
 * Checks the text form of the Recovery Key in both directions: exact output for known keys,
 * tolerance for the ways people type, and refusal of everything else. A refused text must also
 * leave no key bytes behind.
 */
import { expect, it, vi } from 'vitest'
import { decodeRecoveryKey, encodeRecoveryKey } from './recovery-code.ts'

/**
 * Runs from 255 down to 38, so no byte wraps around.
 */
const key = Uint8Array.from({ length: 32 }, (_, i) => 255 - 7 * i)
const text = 'ZZWF-3TQ3-VKAW-XHY0-Q6SA-Q94X-JT7R-H0BT-EDP6-AQJQ-A14M-4ESM-5MK0'

// The 52nd symbol carries one key bit and four zero bits. For all ones that is 10000, or 16, hence
// the final G.
it.each([
  ['zeros', new Uint8Array(32), Array(13).fill('0000').join('-')],
  ['ones', new Uint8Array(32).fill(255), `${'ZZZZ-'.repeat(12)}ZZZG`],
  ['any bits', key, text],
])('writes and reads a key of %s', (_name, bytes, written) => {
  expect(encodeRecoveryKey(bytes)).toBe(written)
  expect(decodeRecoveryKey(written)).toEqual(bytes)
})

it.each([
  ['in lower case', text.toLowerCase()],
  ['without hyphens', text.replaceAll('-', '')],
  ['with white space of every kind', ` ${text.replaceAll('-', '\t\r\n \u00a0\u2003\u0085\ufeff')}--`],
  ['with O for 0, I and L for 1', text.replaceAll('0', 'O').replace('1', 'I')],
  ['with o for 0, i and l for 1', text.replaceAll('0', 'o').replace('1', 'l')],
  ['with a dotless i for 1', text.replace('1', 'ı')],
])('reads a key that was typed %s', (_how, typed) => {
  expect(decodeRecoveryKey(typed)).toEqual(key)
})

// The final 1 sets the lowest of the four padding bits, which must be zero.
it.each([
  ['a letter that is no symbol', text.replace('Z', 'U')],
  ['punctuation', text.replace('Z', '*')],
  ['one character that upper-cases to two symbols', text.replace('Z', '\ufb06')],
  ['51 symbols', text.slice(0, -1)],
  ['53 symbols', `${text}0`],
  ['bits past the end of the key', `${text.slice(0, -1)}1`],
  ['nothing', ''],
  ['no text', 7 as never],
  ['an absent value', undefined as never],
])('refuses %s and keeps nothing of the key', (_name, typed) => {
  const fill = vi.spyOn(Uint8Array.prototype, 'fill')
  expect(() => decodeRecoveryKey(typed)).toThrow(new Error('invalid recovery key'))
  // The last array to be filled is the partly read key. With 51 symbols it held nearly the whole
  // key before.
  const partial = fill.mock.contexts.at(-1)
  fill.mockRestore()
  expect(partial).toEqual(new Uint8Array(32))
})

it.each([31, 33])('refuses to write a key of %i bytes', (length) => {
  expect(() => encodeRecoveryKey(new Uint8Array(length))).toThrow('recovery key must be 32 bytes')
})
