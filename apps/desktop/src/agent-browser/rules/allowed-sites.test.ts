/*
 * Checks how the owner's list of sites is normalized, which addresses a site covers, and what name
 * an address gets in return. Coverage builds on `parseNavigable`, so an address that may not be
 * visited at all is on no site.
 */
import { expect, it } from 'vitest'
import { isAllowedUrl, normalizeAllowedHosts, parseNavigable, siteOf } from './allowed-sites.ts'

it('takes sites as people write them, each once', () => {
  expect(normalizeAllowedHosts([' Shop.Example ', 'shop.example', '*.shop.example', '*.test', '[::1]:4010'])).toEqual([
    'shop.example',
    '*.shop.example',
    '*.test',
    '[::1]:4010',
  ])
  // 64 sites are the most that is accepted; the next test refuses 65.
  expect(normalizeAllowedHosts(Array.from({ length: 64 }, (_, at) => `s${at}.example`))).toHaveLength(64)
})

// The 65 equal sites are refused although one would remain, because the list is counted before
// duplicates go. Trimming doesn't remove a line break in the middle, so the pattern has to refuse
// it.
it.each([
  ['no list', 'shop.example', 'allowed sites required'],
  ['an empty list', [], 'allowed sites required'],
  ['65 sites', Array(65).fill('shop.example'), 'allowed sites required'],
  ['a number', [1], 'invalid allowed site'],
  ['a path', ['shop.example/cart'], 'invalid allowed site'],
  ['a scheme', ['https://shop.example'], 'invalid allowed site'],
  ['an underscore', ['my_shop.example'], 'invalid allowed site'],
  ['a label of 64 characters', [`${'a'.repeat(64)}.example`], 'invalid allowed site'],
  ['a label that ends with a hyphen', ['shop-.example'], 'invalid allowed site'],
  ['a lone wildcard', ['*'], 'invalid allowed site'],
  ['a second line', ['shop.example\nother.example'], 'invalid allowed site'],
])('refuses %s', (_what, list, message) => {
  expect(() => normalizeAllowedHosts(list)).toThrow(new TypeError(message))
})

// A site without a port covers every port, one with a port only that one, and 443 is assumed where
// an https address names none. A wildcard needs a dot before the host, which rules out both
// "myshop.example" and the bare "shop.example". Addresses with a user name are refused before any
// site is compared.
it.each([
  ['shop.example', 'https://shop.example/cart', true],
  ['shop.example', 'https://SHOP.example:8443/', true],
  ['shop.example', 'https://www.shop.example/', false],
  ['shop.example', 'https://shop.example.evil.example/', false],
  ['shop.example', 'https://shop.example@evil.example/', false],
  ['shop.example', 'https://ada@shop.example/', false],
  ['shop.example', 'http://shop.example/', false],
  ['shop.example', 'not an address', false],
  ['*.shop.example', 'https://a.b.shop.example/', true],
  ['*.shop.example', 'https://shop.example/', false],
  ['*.shop.example', 'https://myshop.example/', false],
  ['shop.example:443', 'https://shop.example/', true],
  ['shop.example:8443', 'https://shop.example/', false],
  ['[::1]:8443', 'https://[0:0::1]:8443/', true],
])('%s covers %s: %s', (site, address, isAllowed) => {
  expect(isAllowedUrl([site], address)).toBe(isAllowed)
})

it.each(['http://localhost:4010/', 'http://127.0.0.1/', 'http://[::1]/'])('visits %s only in tests', (address) => {
  expect(parseNavigable(address)).toBeNull()
  expect(parseNavigable(address, { allowInsecureLoopback: true })?.href).toBe(address)
  // The host name is compared as a whole, so one that merely begins with "localhost" stays closed
  // even with the option.
  expect(parseNavigable('http://localhost.example/', { allowInsecureLoopback: true })).toBeNull()
})

// "about:blank" can be parsed but has an empty host, so it ends as "unknown" like a text that is
// no address.
it.each([
  ['https://Shop.example/cart?id=1#top', 'shop.example'],
  ['https://shop.example:8443/', 'shop.example:8443'],
  ['about:blank', 'unknown'],
  ['no address', 'unknown'],
  ['', 'unknown'],
])('calls the site of %j %s', (address, site) => {
  expect(siteOf(address)).toBe(site)
})
