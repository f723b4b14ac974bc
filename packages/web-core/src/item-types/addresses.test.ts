/*
 * Checks how `addressesIn` takes one text apart and which address it puts first: a website, else a
 * host without a scheme, else whatever comes first.
 */
import { expect, it } from 'vitest'
import { addressesIn } from './addresses.ts'

// Past the host, a comma separates only if a scheme follows, so "?at=1,b.example" stays whole.
// Empty text still gives one entry, since callers rely on a first address.
it.each([
  ['one address', 'https://a.example/login', ['https://a.example/login']],
  ['no address', '', ['']],
  ['a comma within an address', 'https://a.example/news,7?at=1,b.example', ['https://a.example/news,7?at=1,b.example']],
  ['several websites', 'https://a.example/x, http://b.example', ['https://a.example/x', 'http://b.example']],
  ['an address a line', 'https://a.example\r\nhttps://b.example\n', ['https://a.example', 'https://b.example']],
  [
    'an app before the website',
    'androidapp://com.a,https://a.example,a.example',
    ['https://a.example', 'androidapp://com.a', 'a.example'],
  ],
  ['hosts without a scheme', 'a.example,b.example/start', ['a.example', 'b.example/start']],
  ['an app before a host', 'iosapp://com.a,a.example', ['a.example', 'iosapp://com.a']],
  ['apps alone', 'androidapp://com.a,iosapp://com.a', ['androidapp://com.a', 'iosapp://com.a']],
  ['the same address twice', 'https://a.example,https://a.example', ['https://a.example']],
])('finds the addresses of a login, the one to open first: %s', (_case, url, addresses) => {
  expect(addressesIn(url)).toEqual(addresses)
})
