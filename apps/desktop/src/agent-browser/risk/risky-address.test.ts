/*
 * Checks which part of an address makes it risky, and that an overlong one is refused unread.
 */
import { expect, it } from 'vitest'
import { urlRisk } from './risky-address.ts'

// The token cases sit on the limits: 20 characters with a digit count, 20 without one or 19 with
// one don't, and 16 hexadecimal digits do. A stray "%" must not keep "%64elete" from being read as
// "delete".
it.each([
  ['https://shop.example/orders/cancel-all', 'path'],
  ['https://shop.example/cancellation', null],
  ['https://shop.example/%64elete/7', 'path'],
  ['https://shop.example/100%/%64elete', 'path'],
  ['https://shop.example/?Token=1', 'query_key'],
  ['https://shop.example/?page=2&next=Confirm', 'query_value'],
  ['https://shop.example/?id=abcdefghijklmnopqrs1', 'token_like'],
  ['https://shop.example/?id=abcdefghijklmnopqrst', null],
  ['https://shop.example/?id=ghijklmnopqrstuvwx1', null],
  ['https://shop.example/?id=abcdefabcdefabcd', 'token_like'],
  ['https://shop.example/list?sort=price#delete', null],
  ['/orders', 'unreadable_address'],
])('%s: %s', (address, reason) => {
  expect(urlRisk(address)).toEqual({ risky: reason !== null, reason })
})

it('takes no time for an address that no server would take either', () => {
  // Two million characters exceed the limit of 16384. If they were parsed, the key "a" without a
  // value would be harmless, so the reason proves the early exit.
  const address = `https://shop.example/?${'a&'.repeat(1_000_000)}`
  expect(urlRisk(address)).toEqual({ risky: true, reason: 'unreadable_address' })
})
