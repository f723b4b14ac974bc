/*
 * Checks the length and alphabet of generated passwords, and which random numbers are used.
 */
import { expect, it } from 'vitest'
import { generateFieldPassword } from './generate-field-password.ts'

it('makes 20 characters that nobody mixes up', () => {
  const passwords = Array.from({ length: 200 }, () => generateFieldPassword())
  for (const password of passwords) expect(password).toMatch(/^[a-hjkmnp-zA-HJ-NP-Z2-9!#-]{20}$/)
  expect(new Set(passwords.join('')).size).toBe(58)
})

it('throws away the numbers that would favour some characters, and draws again', () => {
  // With 58 characters the limit is 4,294,967,280, so the first two numbers are dropped.
  // 4,294,967,279 leaves 57, the last character "-", and 0 gives "a". Eighteen ones then fill up
  // the password, and the third draw stays unused.
  const draws = [[2 ** 32 - 1, 4_294_967_280, 4_294_967_279, 0], Array(18).fill(1), Array(20).fill(2)]
  expect(generateFieldPassword(() => draws.shift()!)).toBe(`-a${'b'.repeat(18)}`)
  expect(draws).toHaveLength(1)
})
