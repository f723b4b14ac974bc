/*
 * Checks the daily cap at the store: with a cap of 3 the fourth and fifth token are refused, while
 * another day or account starts afresh.
 */
import { expect, it } from 'vitest'
import { CiphertextStore } from '../store/ciphertext-store.ts'

it('counts tokens up to the cap, for each account and day alone', () => {
  const store = new CiphertextStore()
  const consume = (accountId: string, day: string) => store.consumePrivacyPassDailyCount(accountId, day, 3)

  const oneDay = [1, 2, 3, 4, 5].map(() => consume('ada', '2026-03-01'))
  expect(oneDay).toEqual([true, true, true, false, false])
  expect(consume('ada', '2026-03-02')).toBe(true)
  expect(consume('bob', '2026-03-01')).toBe(true)
})
