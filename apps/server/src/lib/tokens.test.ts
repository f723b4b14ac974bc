/*
 * Checks the form of drawn tokens and how digests are compared.
 */
import { expect, it } from 'vitest'
import { randomToken, sameDigest, sha256Hex } from './tokens.ts'

it('draws a new token of 32 bytes each time', () => {
  // 32 bytes are 256 bits, which take 43 characters of six bits.
  expect(randomToken()).toMatch(/^[A-Za-z0-9_-]{43}$/)
  expect(randomToken()).not.toBe(randomToken())
})

it('compares digests, and a missing one equals nothing', () => {
  const digest = sha256Hex('abc')
  expect(digest).toBe('ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad')
  expect(sameDigest(digest, sha256Hex('abc'))).toBe(true)
  expect(sameDigest(digest, sha256Hex('abd'))).toBe(false)
  // The given digest equals `NO_DIGEST`, so the bytes match and only the test for a missing one
  // makes this false.
  expect(sameDigest('0'.repeat(64), undefined)).toBe(false)
  expect(() => sameDigest('abc', digest)).toThrow(TypeError)
})
