/*
 * Checks each conversion between bytes and text against Node's `Buffer` or fixed examples.
 */
import { expect, it } from 'vitest'
import {
  base64ToBytes,
  base64urlToBytes,
  bytesToBase64,
  bytesToBase64url,
  concatBytes,
  encodeU32,
  utf8,
  utf8Decoder,
} from './encoding.ts'

// The slow path of `bytesToBase64` works in slices of 0x8000 bytes: 0x8000 just fills one, 0x8001
// starts a second, and 300,000 needs ten. Lengths 0 to 3 cover each kind of padding.
it.each([0, 1, 2, 3, 0x8000, 0x8001, 300_000])('writes and reads %i bytes as base64', (length) => {
  const bytes = Uint8Array.from({ length }, (_, i) => i * 7)
  const text = bytesToBase64(bytes)
  expect(text).toBe(Buffer.from(bytes).toString('base64'))
  expect(Buffer.from(base64ToBytes(text)).equals(bytes)).toBe(true)
})

it.each([
  ['nothing', [], ''],
  ['one byte, which base64 would pad', [0xff], '_w'],
  ['both characters that replace those of base64', [0xfb, 0xef, 0xff], '--__'],
  ['16 bytes', new Array(16).fill(0), 'A'.repeat(22)],
])('writes and reads as base64url: %s', (_what, bytes, text) => {
  expect(bytesToBase64url(Uint8Array.from(bytes))).toBe(text)
  expect([...base64urlToBytes(text)]).toEqual(bytes)
})

it('joins bytes and writes integers with the highest byte first', () => {
  expect(concatBytes(utf8('a'), encodeU32(0x01020304))).toEqual(Uint8Array.of(97, 1, 2, 3, 4))
})

// 0xc3 opens a two-byte character, which 0x28 can't continue.
it('refuses damaged text and keeps a byte order mark', () => {
  expect(() => utf8Decoder.decode(Uint8Array.of(0xc3, 0x28))).toThrow(TypeError)
  expect(utf8Decoder.decode(utf8('\ufeffé'))).toBe('\ufeffé')
})
