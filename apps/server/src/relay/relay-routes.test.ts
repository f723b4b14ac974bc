/*
 * Tests `RelayRoutes` on a real store with a clock that moves only when a test moves it. Each test
 * gets a new store with two accounts, so limits and deletions can be checked for one account
 * against the other. Expiry times are worked out from the same clock that the routes read, which
 * makes the exact moment of expiry testable.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import { aClock } from '../../test/clock.ts'
import { refusal } from '../accounts/test/an-account-service.ts'
import { query } from '../database/query.ts'
import { sha256Hex } from '../lib/tokens.ts'
import { CiphertextStore } from '../store/ciphertext-store.ts'
import { RelayRoutes } from './relay-routes.ts'

const DAY_MS = 24 * 60 * 60_000
const ADA = { accountId: 'ada' }
const BOB = { accountId: 'bob' }

let clock: ReturnType<typeof aClock>
let store: CiphertextStore
let routes: RelayRoutes
beforeEach(() => {
  clock = aClock()
  store = new CiphertextStore()
  // The accounts come first, as the routes made below belong to them.
  for (const id of ['ada', 'bob']) {
    store.db.exec(`
      INSERT INTO accounts (id, email, password_record, created_at, credentials_updated_at)
      VALUES ('${id}', '${id}@example.org', '', 0, 0)`)
  }
  routes = new RelayRoutes({ db: store.db, now: clock.now })
})

const inDays = (days: number) => new Date(clock.now() + days * DAY_MS).toISOString()
const asked = (more: object = {}) => ({ version: 1, expiresAt: inDays(1), ...more })
/**
 * Counts every row, also expired ones, unlike the limit on active routes.
 */
const countRows = () => query<{ count: number }>(store.db, 'SELECT count(*) AS count FROM relay_routes').get()!.count

it('makes a route whose token the relay can check, until it expires', () => {
  const { routeId, token, expiresAt } = routes.create(ADA, asked())
  expect([routeId, token, expiresAt]).toEqual([
    expect.stringMatching(/^[0-9a-f]{32}$/),
    expect.stringMatching(/^[\w-]{43}$/),
    inDays(1),
  ])
  const hash = sha256Hex(token)
  expect(routes.verify(hash)).toEqual({ routeId, valid: true, expiresAt })
  // No column may hold the token itself, only its digest.
  expect(JSON.stringify(query(store.db, 'SELECT * FROM relay_routes').all())).not.toContain(token)

  const unknown = { routeId: null, valid: false, expiresAt: null }
  // The digest of the route id is well formed but belongs to no token, so knowing the id isn't
  // enough.
  expect(routes.verify(sha256Hex(routeId))).toEqual(unknown)
  // The clock now equals `expiresAt`. The query asks for a later expiry, so the route is over at
  // that very moment.
  clock.advance(DAY_MS)
  expect(routes.verify(hash)).toEqual(unknown)
  for (const malformed of [hash.toUpperCase(), token, undefined]) {
    expect(() => routes.verify(malformed)).toThrow('tokenHash must be 64 hex characters')
  }
})

it('lets no route live longer than 30 days', () => {
  expect(routes.create(ADA, asked({ expiresAt: inDays(40) }))).toMatchObject({ expiresAt: inDays(30) })
})

const WRONG_ROUTE = 'relay route needs version 1 and an ISO UTC expiresAt'
const WRONG_INSTALL = 'installId must be 1 to 64 characters of letters, digits, _ or -'

// A row can be a function, because `asked` needs the clock and that is set only when a test
// begins. The last row is well formed and fails only against the clock.
it.each<[string, unknown, string]>([
  ['a list', [], WRONG_ROUTE],
  ['another version', { version: 2, expiresAt: '2030-01-01T00:00:00Z' }, WRONG_ROUTE],
  ['a member too many', asked.bind(null, { token: 'own' }), WRONG_ROUTE],
  ['a time in digits', { version: 1, expiresAt: 1_900_000_000_000 }, WRONG_ROUTE],
  ['four digits of a second', { version: 1, expiresAt: '2030-01-01T00:00:00.0000Z' }, WRONG_ROUTE],
  ['a time without its zone', { version: 1, expiresAt: '2030-01-01T00:00:00' }, WRONG_ROUTE],
  ['a time of another zone', { version: 1, expiresAt: '2030-01-01T00:00:00+00:00' }, WRONG_ROUTE],
  ['a month that is not there', { version: 1, expiresAt: '2030-13-01T00:00:00Z' }, WRONG_ROUTE],
  ['no install', { version: 1, expiresAt: '2030-01-01T00:00:00Z', installId: null }, WRONG_INSTALL],
  ['a blank in the install', { version: 1, expiresAt: '2030-01-01T00:00:00Z', installId: 'a b' }, WRONG_INSTALL],
  ['a time that is over', { version: 1, expiresAt: '2026-01-15T12:00:00Z' }, 'expiresAt must be in the future'],
])('refuses %s', (_about, body, message) => {
  expect(() => routes.create(ADA, typeof body === 'function' ? body() : body)).toThrow(message)
  // A refused body leaves no row behind.
  expect(countRows()).toBe(0)
})

describe('an account', () => {
  const TOO_MANY = '429 too_many_routes: too many active relay routes, remove one first'

  it('has ten routes at most, without those that have expired', () => {
    // Nine routes last two days and the tenth lasts one. After a day just one place is free, so
    // one more is accepted and the next is refused.
    for (let count = 0; count < 10; count++) routes.create(ADA, asked({ expiresAt: inDays(count < 9 ? 2 : 1) }))
    expect(refusal(() => routes.create(ADA, asked()))).toBe(TOO_MANY)
    expect(refusal(() => routes.create(BOB, asked()))).toBe('accepted')
    clock.advance(DAY_MS)
    expect(refusal(() => routes.create(ADA, asked()))).toBe('accepted')
    expect(refusal(() => routes.create(ADA, asked()))).toBe(TOO_MANY)
  })

  it('can try to make twenty in a minute, also when some of them are refused', () => {
    // Tries 1 to 10 are accepted and 11 to 20 find too many routes, but still count. Try 21 meets
    // the limit of twenty a minute, which is checked first.
    const tries = Array.from({ length: 21 }, () => refusal(() => routes.create(ADA, asked())))
    expect(tries.slice(9, 11)).toEqual(['accepted', TOO_MANY])
    expect(tries.slice(19)).toEqual([TOO_MANY, '429 rate_limited: too many relay routes created, try again shortly'])
    // After a minute the tries are forgotten, but the ten routes are still there.
    clock.advance(60_000)
    expect(refusal(() => routes.create(ADA, asked()))).toBe(TOO_MANY)
  })

  it("deletes and finds its own routes, and learns nothing of another's", () => {
    const { routeId, expiresAt } = routes.create(ADA, asked())
    const missing = '404 not_found: route not found'
    // Bob gets the same answer as for a route that doesn't exist, so he can't tell that Ada has
    // it.
    expect(refusal(() => routes.delete(BOB, routeId))).toBe(missing)
    expect(routes.lookup('bob', routeId)).toBeNull()
    // `lookup` gives the expiry in milliseconds, where `create` gives ISO text.
    expect(routes.lookup('ada', routeId)).toEqual({ accountId: 'ada', expiresAt: Date.parse(expiresAt) })
    expect(routes.delete(ADA, routeId)).toEqual({ deleted: true })
    expect(refusal(() => routes.delete(ADA, routeId))).toBe(missing)
  })

  it('deletes the routes of one install, and no others', () => {
    for (const installId of ['desk', 'desk', 'laptop', undefined]) routes.create(ADA, asked({ installId }))
    routes.create(BOB, asked({ installId: 'desk' }))
    const remove = (parameters: string) => routes.deleteInstall(ADA, new URLSearchParams(parameters))
    // The last two hold a valid `installId` but have two parameters, and exactly one is allowed.
    for (const wrong of [
      '',
      'installId=',
      'installId=a%20b',
      'installId=desk&installId=desk',
      'installId=desk&all=1',
    ]) {
      expect(() => remove(wrong)).toThrow('installId is required: 1 to 64 characters of letters, digits, _ or -')
    }
    // The elements are evaluated in order, so the count comes after both deletions. Left are Ada's
    // laptop, her route without an install, and Bob's.
    expect([remove('installId=desk'), remove('installId=desk'), countRows()]).toEqual([
      { deleted: 2 },
      { deleted: 0 },
      3,
    ])
  })
})

it('deletes expired routes, as many at once as it may', () => {
  for (const days of [1, 1, 1, 2]) routes.create(ADA, asked({ expiresAt: inDays(days) }))
  expect(routes.cleanupExpired()).toBe(0)
  clock.advance(DAY_MS)
  // Three routes have expired and a sweep may take two, so the sweeps delete 2, 1 and 0.
  expect([routes.cleanupExpired(2), routes.cleanupExpired(2), routes.cleanupExpired(2)]).toEqual([2, 1, 0])
  expect(countRows()).toBe(1)
})
