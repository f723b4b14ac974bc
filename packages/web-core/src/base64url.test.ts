/*
 * Runs each pair of bytes and text through both directions, so encoder and decoder have to agree
 * with the table and with each other.
 */
import { expect, it } from 'vitest'
import { base64urlToBytes, bytesToBase64url } from './base64url.ts'

it.each([
  ['nothing', [], ''],
  ['one byte, which base64 would pad', [0xff], '_w'],
  ['both characters of its own', [0xfb, 0xef, 0xff], '--__'],
  ['16 bytes', new Array(16).fill(0), 'A'.repeat(22)],
])('writes and reads %s', (_what, bytes, text) => {
  expect(bytesToBase64url(Uint8Array.from(bytes))).toBe(text)
  expect([...base64urlToBytes(text)]).toEqual(bytes)
})
