import { expect, it } from 'vitest'
import { isRedirectUri, isRegisteredRedirect } from './addresses.ts'

it.each([
  ['a program by number', 'http://127.0.0.1:8080/cb', true],
  ['a program by name', 'http://localhost/cb', true],
  ['a program over IPv6', 'http://[::1]:8080/cb', true],
  ['a site', 'https://app.example/cb', true],
  ['a site without encryption', 'http://app.example/cb', false],
  ['a site that only begins like a program', 'http://127.0.0.1.app.example/cb', false],
  ['a site with a query', 'https://app.example/cb?a=b', false],
  ['a site with an empty query', 'https://app.example/cb?', false],
  ['a site with an empty fragment', 'https://app.example/cb#', false],
  ['a site in capitals', 'https://APP.example/cb', false],
  ['a site with a user', 'https://ada@app.example/cb', false],
  ['a scheme of its own', 'app:/cb', false],
  ['a script', 'javascript:alert(1)', false],
  ['a site with too long a path', `https://app.example/${'a'.repeat(2048)}`, false],
  ['nobody', null, false],
])('a redirect URI of %s', (_about, value, isValid) => {
  expect(isRedirectUri(value)).toBe(isValid)
})

it.each([
  ['on the same port', 'http://127.0.0.1:8080/cb', true],
  ['on another port', 'http://127.0.0.1:50123/cb', true],
  ['by another name', 'http://localhost:8080/cb', false],
  ['at another path', 'http://127.0.0.1:8080/other', false],
  ['over HTTPS', 'https://127.0.0.1:8080/cb', false],
  ['on the registered site', 'https://app.example/cb', true],
  ['on another port of that site', 'https://app.example:8443/cb', false],
  ['without an address', undefined, false],
])('a redirect to a registered client %s', (_about, redirectUri, isRegistered) => {
  expect(isRegisteredRedirect(redirectUri, ['https://app.example/cb', 'http://127.0.0.1:8080/cb'])).toBe(isRegistered)
})
