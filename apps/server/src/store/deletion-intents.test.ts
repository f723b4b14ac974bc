/*
 * Checks with explicit times how long a used intent stays bound to its operation.
 */
import { expect, it } from 'vitest'
import { CiphertextStore } from './ciphertext-store.ts'
import { OperationConflictError } from './store-errors.ts'

it('lets an intent serve one deletion only, for as long as it could be presented', () => {
  const store = new CiphertextStore()
  store.useDeletionIntent('intent', 'op-1', 0)
  store.useDeletionIntent('intent', 'op-1', 60_000) // a retry
  expect(() => store.useDeletionIntent('intent', 'op-2', 120_000)).toThrow(OperationConflictError)
  // The retry at 60,000 hasn't prolonged the hold: it still counts from 0, through 120,000.
  store.useDeletionIntent('intent', 'op-2', 120_001)
  expect(() => store.useDeletionIntent('intent', 'op-1', 120_001)).toThrow(OperationConflictError)
})
