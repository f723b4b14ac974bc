/*
 * Checks which spellings of a site `normaliseSite` turns into an origin and host, and with which
 * of its two messages it refuses the others.
 */
import { expect, it } from 'vitest'
import { normaliseSite } from './normalise-site.ts'

const ADDRESS = 'site must be an https address, or a localhost address, such as https://example.com'
const HOST = 'site must be a plain host name, such as example.com'

it.each([
  [' example.com ', 'https://example.com', 'example.com'],
  ['Example.com:8443/login?next=/', 'https://example.com:8443', 'example.com'],
  ['HTTPS://example.com:443', 'https://example.com', 'example.com'],
  ['localhost:3000', 'https://localhost:3000', 'localhost'],
  ['http://localhost:3000', 'http://localhost:3000', 'localhost'],
  ['http://127.0.0.1', 'http://127.0.0.1', '127.0.0.1'],
])('takes "%s" for %s', (text, site, host) => {
  expect(normaliseSite(text)).toEqual({ site, host })
})

// HOST cases pass the address check first and fail only on the host name. The long one has 12 +
// 189 = 201 characters, one over the limit.
it.each([
  ['nothing', ' ', ADDRESS],
  ['plain http', 'http://example.com', ADDRESS],
  ['another scheme', 'ftp://example.com', ADDRESS],
  ['a user name', 'ada@example.com', ADDRESS],
  ['a password', 'https://:pw@example.com', ADDRESS],
  ['a space', 'example.com /login', ADDRESS],
  ['a control character', 'example\u0000.com', ADDRESS],
  ['201 characters', `example.com/${'a'.repeat(189)}`, ADDRESS],
  ['a look-alike name', 'https://exämple.com', HOST],
  ['every host of a domain', '*.example.com', HOST],
  ['an IPv6 address', 'http://[::1]', HOST],
])('refuses %s', (_what, text, message) => {
  expect(() => normaliseSite(text)).toThrow(expect.objectContaining({ code: 'INVALID_INPUT', message }))
})
