/*
 * Holds isRedirectUri to a table in which https sites and loopback programs pass and near misses
 * fail. The empty query and fragment are there because URL reports both as empty strings in
 * `search` and `hash`, where they would go unnoticed. The long path has 2048 letters by itself, so
 * the origin takes it over the limit.
 */
import { expect, it } from 'vitest'
import { isRedirectUri } from './addresses.ts'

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
