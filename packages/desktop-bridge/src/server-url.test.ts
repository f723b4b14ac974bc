/*
 * Checks which typed addresses validateServerUrl turns into a bare origin, and with which of its
 * two sentences it refuses the rest.
 */
import { expect, it } from 'vitest'
import { validateServerUrl } from './server-url.ts'

const NO_URL = 'Enter a valid HTTPS server URL.'
const NO_ORIGIN = 'Use an HTTPS origin, for example https://vault.example.org. HTTP is allowed only on localhost.'

// Parsing lowercases the host and drops a port that is the scheme's default, 443 or 80, while 8443
// stays.
it.each([
  [' https://Vault.Example:443/ ', 'https://vault.example'],
  ['https://vault.example:8443', 'https://vault.example:8443'],
  ['http://localhost:4173', 'http://localhost:4173'],
  ['http://127.0.0.1', 'http://127.0.0.1'],
  ['http://[::1]:80', 'http://[::1]'],
])('takes %j for the server %s', (typed, origin) => {
  expect(validateServerUrl(typed)).toBe(origin)
})

// The long text has 21 + 2028 = 2049 characters, one above the limit, which is checked before the
// spaces are trimmed.
it.each([
  ['no text', null, NO_URL],
  ['a name alone', 'vault.example', NO_URL],
  ['a very long text', `https://vault.example${' '.repeat(2028)}`, NO_URL],
  ['plain HTTP', 'http://vault.example', NO_ORIGIN],
  ['HTTP on a host that only begins like this computer', 'http://localhost.example', NO_ORIGIN],
  ['another scheme on this computer', 'ftp://localhost', NO_ORIGIN],
  ['a path', 'https://vault.example/api', NO_ORIGIN],
  ['a query', 'https://vault.example/?a', NO_ORIGIN],
  ['a fragment', 'https://vault.example/#a', NO_ORIGIN],
  ['a user name', 'https://ada@vault.example', NO_ORIGIN],
  ['a password', 'http://:secret@localhost', NO_ORIGIN],
])('refuses a server address with %s', (_about, typed, sentence) => {
  // An Error object makes toThrow compare the whole message, where a plain string would also
  // accept a part of it.
  expect(() => validateServerUrl(typed)).toThrow(new Error(sentence))
})
