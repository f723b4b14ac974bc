/*
 * Checks which request headers count as sent by another website. Two tables feed `isFromOtherSite`
 * the same host and own origins: the first holds callers that must pass, the second those that
 * must be caught. Rows without `sec-fetch-site` reach the comparison of origins, as nothing
 * settles them earlier.
 */
import { expect, it } from 'vitest'
import { isFromOtherSite } from './other-sites.ts'

const WEB = 'https://vault.example'
const ACCOUNTS = 'https://accounts.example'
/**
 * Unset origins may stand in the list. They match nothing, because a missing `origin` header is
 * decided before the list is searched.
 */
const OWN = [WEB, ACCOUNTS, undefined, null]
const host = 'vault.example'

// Only "same-origin" and "none" settle a case at once. The vault with its server at `api.example`
// says "cross-site" and passes only because its origin is in `OWN`.
it.each([
  ['the web vault', { host, origin: WEB, 'sec-fetch-site': 'same-origin' }],
  ['the web vault in an older browser', { host, origin: WEB }],
  [
    'the web vault in front of a server elsewhere',
    { host: 'api.example', origin: WEB, 'sec-fetch-site': 'cross-site' },
  ],
  ["the accounts site, whose proxy doesn't pass its name on", { host: '127.0.0.1:4173', origin: ACCOUNTS }],
  ['an address that no setting names', { host: 'localhost:9000', origin: 'http://localhost:9000' }],
  ['a form of an own page that hides where it is from', { host, origin: 'null', 'sec-fetch-site': 'same-origin' }],
  ['a program', { host }],
  ["a program that uses a browser's network", { host, 'sec-fetch-site': 'none', 'sec-fetch-mode': 'no-cors' }],
  ['the desktop app', { host, origin: 'tavraapp://app', 'sec-fetch-site': 'cross-site' }],
  ['a browser extension', { host, origin: 'chrome-extension://abcdef', 'sec-fetch-site': 'none' }],
  ['one of another browser', { host, origin: 'moz-extension://12-34', 'sec-fetch-site': 'cross-site' }],
])('%s is no other site', (_about, headers) => {
  expect(isFromOtherSite(headers, OWN)).toBe(false)
})

// "same-site" excuses nobody, and ports count: `vault.example:8443` differs from `vault.example`.
// The last row can't be parsed as a URL, and that counts as a website.
it.each([
  ['another site', { host, origin: 'https://evil.example', 'sec-fetch-site': 'cross-site' }],
  ['another site in an older browser', { host, origin: 'https://evil.example' }],
  ['a neighbour under the same domain', { host, origin: 'https://blog.vault.example', 'sec-fetch-site': 'same-site' }],
  ['another port of the same host', { host, origin: 'https://vault.example:8443', 'sec-fetch-site': 'same-site' }],
  ['a frame without an origin', { host, origin: 'null', 'sec-fetch-site': 'cross-site' }],
  ['a frame without an origin in an older browser', { host, origin: 'null' }],
  ['a page whose browser names no origin', { host, 'sec-fetch-site': 'cross-site' }],
  ['something that is no origin', { host, origin: 'vault.example' }],
])('%s is one', (_about, headers) => {
  expect(isFromOtherSite(headers, OWN)).toBe(true)
})
