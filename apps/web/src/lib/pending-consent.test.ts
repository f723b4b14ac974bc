/*
 * Checks that a consent request put into session storage can be read back, and only while it is
 * valid. A map stands in for the browser's storage and is emptied before each test. Times are
 * passed in as numbers, so nothing here waits for a real clock.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { clearPendingConsent, readPendingConsent, resumeConsentRoute, savePendingConsent } from './pending-consent.ts'

const PATH = '/oauth/consent'
const SEARCH = '?client_id=otc_1&redirect_uri=https%3A%2F%2Fapp.example%2Fcb&state=a%26b'
const SAVED_AT = 1_000_000
const MINUTE_MS = 60_000

const texts = new Map<string, string>()
beforeEach(() => {
  texts.clear()
  vi.stubGlobal('sessionStorage', {
    getItem: (key: string) => texts.get(key) ?? null,
    setItem: (key: string, text: string) => texts.set(key, text),
    removeItem: (key: string) => texts.delete(key),
  })
})
afterEach(() => {
  vi.unstubAllGlobals()
})

it.each([
  ['a request', PATH, SEARCH, SEARCH],
  ['no other page', '/agents/approvals', SEARCH, null],
  ['no query without a client', PATH, '?redirect_uri=https%3A%2F%2Fapp.example', null],
  ['no query with an empty redirect', PATH, '?client_id=otc_1&redirect_uri=', null],
])('keeps %s for the time after the sign-in', (_what, path, search, kept) => {
  savePendingConsent(path, search, SAVED_AT)
  expect(readPendingConsent(SAVED_AT)).toBe(kept)
})

// The age is valid from 0 up to 899,999 ms. At 900,000 ms it is over, and a time ahead of the
// clock gives a negative age, which is refused too.
it.each([
  ['just saved', 0, true],
  ['almost 15 minutes old', 15 * MINUTE_MS - 1, true],
  ['15 minutes old', 15 * MINUTE_MS, false],
  ['of the future', -1, false],
])('goes back to a request that is %s: %s ms, %s', (_what, age, isDue) => {
  savePendingConsent(PATH, SEARCH, SAVED_AT)
  const replaceState = vi.fn()
  expect(resumeConsentRoute({ pathname: '/' }, { replaceState }, SAVED_AT + age)).toBe(isDue)
  // The stored query keeps its question mark. The route strips it and adds one again, so the
  // address must not end up with two.
  expect(replaceState.mock.calls).toEqual(isDue ? [[null, '', PATH + SEARCH]] : [])
})

it('leaves the address alone where it leads to the question already', () => {
  savePendingConsent(PATH, SEARCH, SAVED_AT)
  const replaceState = vi.fn()
  expect(resumeConsentRoute({ pathname: PATH }, { replaceState }, SAVED_AT)).toBe(true)
  expect(replaceState).not.toHaveBeenCalled()
})

// The cut-off text fails to parse, `null` parses to an object without fields, and the last text
// holds its time as a string, which doesn't count as a number.
it.each(['', 'null', '{"search":', '{"search":7,"at":1}', `{"search":"${SEARCH}","at":"1"}`])(
  'takes a broken record for none: %s',
  (text) => {
    texts.set('orvane-tavra:pending-consent', text)
    expect(readPendingConsent(SAVED_AT)).toBeNull()
  },
)

it('forgets a request that is answered', () => {
  savePendingConsent(PATH, SEARCH, SAVED_AT)
  clearPendingConsent()
  expect(readPendingConsent(SAVED_AT)).toBeNull()
})
