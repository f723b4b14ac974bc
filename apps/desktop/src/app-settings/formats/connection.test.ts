/*
 * Checks which connections `connection` lets through and which it refuses with
 * `invalid_connection`. Each case in the table changes a single field of one sound connection, so
 * a refusal can come from that field alone.
 */
import { expect, it } from 'vitest'
import { connection } from './connection.ts'
import { aConnection, refusal } from './test/a-connection.ts'

const SOUND = aConnection({ app: 'opencode', providers: ['anthropic', 'openai'] })

it('takes the address with or without a last "/", and leaves what else is there', () => {
  // A field beside the connection's own has to survive the copy, because the config writer takes
  // `validateSession` from what `connection` returns.
  const backup = true
  expect(connection({ ...SOUND, backup })).toEqual({ ...SOUND, backup })
  expect(connection({ ...SOUND, baseUrl: 'http://127.0.0.1:65535/' })).toEqual({
    ...SOUND,
    baseUrl: 'http://127.0.0.1:65535',
  })
})

// The address `65536` fits the pattern's five digits and fails at the comparison with 65,535,
// while `04711` already fails at the pattern, whose first digit can't be 0.
it.each([
  ['another app', { app: 'cursor' }],
  ['no provider', { providers: [] }],
  ['a provider twice', { providers: ['openai', 'openai'] }],
  ['an unknown provider', { providers: ['openai', 'mistral'] }],
  ['a text of providers', { providers: 'openai' }],
  ['a short token', { token: 'A'.repeat(42) }],
  ['a token that ends its line', { token: `${'A'.repeat(43)}\n` }],
  ['a token with a quote', { token: `${'A'.repeat(42)}"` }],
  ['another computer', { baseUrl: 'http://127.0.0.2:4711' }],
  ['a name', { baseUrl: 'http://localhost:4711' }],
  ['TLS', { baseUrl: 'https://127.0.0.1:4711' }],
  ['no port', { baseUrl: 'http://127.0.0.1' }],
  ['the port that addresses leave out', { baseUrl: 'http://127.0.0.1:80' }],
  ['a port that there is not', { baseUrl: 'http://127.0.0.1:65536' }],
  ['a port with a 0 before it', { baseUrl: 'http://127.0.0.1:04711' }],
  ['a path', { baseUrl: 'http://127.0.0.1:4711/v1' }],
  ['two slashes', { baseUrl: 'http://127.0.0.1:4711//' }],
])('refuses %s', (_what, change) => {
  expect(() => connection({ ...SOUND, ...change } as typeof SOUND)).toThrow(refusal('invalid_connection'))
})

it('refuses nothing at all', () => {
  // The fields are read after the test for a plain object, so `undefined` ends in the same refusal
  // and not in a `TypeError`.
  expect(() => connection(undefined as unknown as typeof SOUND)).toThrow(refusal('invalid_connection'))
})
