/*
 * Checks that `nanos` adds exactly, rounds the tenth for a region up, and gives null instead of a
 * sum that is no count.
 */
import { expect, it } from 'vitest'
import { nanos, type TokensAtRate } from './nano-dollars.ts'

const MOST = Number.MAX_SAFE_INTEGER

// With the tenth, one nano-dollar becomes (1 × 11 + 9) / 10 = 2 in whole numbers.
it.each<[TokensAtRate[], boolean, number | null]>([
  [
    [
      [3, 5],
      [2, 7],
    ],
    false,
    29,
  ],
  [[[1, 1]], true, 2],
  [[[10, 1]], true, 11],
  [[[MOST, 1]], false, MOST],
  [
    [
      [MOST, 1],
      [1, 1],
    ],
    false,
    null,
  ],
  [[[MOST, 1]], true, null],
  [
    [
      [-1, 1],
      [2, 1],
    ],
    false,
    null,
  ],
  [[[1, 0.5]], false, null],
])('adds up %j, for a region: %s', (amounts, geo, cost) => {
  expect(nanos(amounts, geo)).toBe(cost)
})
