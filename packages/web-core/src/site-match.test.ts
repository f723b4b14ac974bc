/*
 * Checks in two tables how an origin and a host name are reduced to a domain, and which inputs
 * give null instead. `registeredSiteDomain` takes a whole origin, `loginSiteDomain` a bare host
 * name.
 */
import { expect, it } from 'vitest'
import { loginSiteDomain, registeredSiteDomain } from './site-match.ts'

// Even a slash at the end gives null, since the text is then no longer an origin as browsers write
// it. Names under a hosting service share its domain here.
it.each<[string, string, string | null]>([
  ['a registered domain', 'https://example.com', 'example.com'],
  ['a host below one', 'https://login.example.co.uk:8443', 'example.co.uk'],
  ['a name that a hosting service handed out', 'https://ada.github.io', 'github.io'],
  ['a public suffix', 'https://co.uk', null],
  ['an IP address', 'https://192.0.2.1', null],
  ['plain HTTP', 'http://example.com', null],
  ['a slash at the end', 'https://example.com/', null],
  ['a user name', 'https://ada@example.com', null],
  ['no origin', 'example.com', null],
])('finds the registered domain of an origin: %s', (_what, origin, domain) => {
  expect(registeredSiteDomain(origin)).toBe(domain)
})

// Unlike above, `ada.github.io` stays whole and `github.io` alone gives null, so logins of two
// customers of one hosting service don't match each other.
it.each<[string, string | undefined, string | null]>([
  ['a domain', 'Example.com', 'example.com'],
  ['its www host', 'www.example.com', 'example.com'],
  ['a name that a hosting service handed out', 'www.ada.github.io', 'ada.github.io'],
  ['a domain as people write it', 'www.bücher.de', 'xn--bcher-kva.de'],
  ['a hosting service itself', 'github.io', null],
  ['this device', 'localhost', null],
  ['an IPv4 address', '192.0.2.1', null],
  ['an IPv4 address in short', '127.1', null],
  ['an IPv6 address', '[2001:db8::1]', null],
  ['a host that names another', 'evil.example@bank.example', null],
  ['a whole address', 'https://example.com/', null],
  ['two dots in a row', 'example..com', null],
  ['nothing', undefined, null],
])('matches a login by its site: %s', (_what, hostname, domain) => {
  expect(loginSiteDomain(hostname)).toBe(domain)
})
