/*
 * Checks that an intent stays bound to its first deletion, counted from the first use: the retry
 * at 60,000 doesn't extend it.
 */
import { expect, it } from 'vitest'
import { OperationConflictError } from '../lib/refusals.ts'
import { CiphertextStore } from '../store/ciphertext-store.ts'

it('lets an intent serve only one deletion, for as long as the intent is remembered', () => {
  const store = new CiphertextStore()
  store.useDeletionIntent('intent', 'op-1', 0)
  store.useDeletionIntent('intent', 'op-1', 60_000) // a retry
  expect(() => store.useDeletionIntent('intent', 'op-2', 120_000)).toThrow(OperationConflictError)
  // The cutoff is now 120,001 - 120,000 = 1, so the use at 0 is forgotten.
  store.useDeletionIntent('intent', 'op-2', 120_001)
  expect(() => store.useDeletionIntent('intent', 'op-1', 120_001)).toThrow(OperationConflictError)
})
