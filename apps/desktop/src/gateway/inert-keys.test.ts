/*
 * Checks which error `setCap` throws. It throws for every cap, but a well-formed one gets as far
 * as `app_not_owned`.
 */
import { expect, it } from 'vitest'
import { createInertKeys } from './inert-keys.ts'

it.each([
  ['a number of requests', 7, 'app_not_owned'],
  ['the most that there is', 100_000, 'app_not_owned'],
  ['an amount of money', { kind: 'usd', cents: 500 }, 'app_not_owned'],
  ['requests by name', { kind: 'requests', limit: 1 }, 'app_not_owned'],
  ['nothing', undefined, 'invalid_cap'],
  ['zero', 0, 'invalid_cap'],
  ['more than there is', 100_001, 'invalid_cap'],
  ['a text', '7', 'invalid_cap'],
  ['half a cent', { kind: 'usd', cents: 0.5 }, 'invalid_cap'],
  ['money counted in requests', { kind: 'usd', limit: 5 }, 'invalid_cap'],
  ['a field too many', { kind: 'usd', cents: 5, limit: 5 }, 'invalid_cap'],
])('refuses a cap of %s', (_what, cap, refusal) => {
  // Cents and limit together fail although the cents are valid, because a cap object must have
  // exactly two fields.
  expect(() => createInertKeys().setCap('id', cap)).toThrow(refusal)
})
