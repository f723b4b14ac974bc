/*
 * Pins singular and plural wording, and that the fixed lockout text equals the computed one for 30
 * seconds.
 */
import { expect, it } from 'vitest'
import { itemCount, lockedOutWait, UNLOCK_ERRORS } from './copy.ts'

it('counts in words that fit the number', () => {
  expect([0, 1, 2].map(itemCount)).toEqual(['0 items', '1 item', '2 items'])
  expect(lockedOutWait(1)).toBe('Too many attempts. Wait 1 second, or use your recovery key.')
  expect(lockedOutWait(30)).toBe(UNLOCK_ERRORS.lockedOut)
})
