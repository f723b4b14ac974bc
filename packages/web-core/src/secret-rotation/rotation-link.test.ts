/*
 * Runs rotationLink over a table of payloads and compares the address, or null, that comes out.
 */
import { expect, it } from 'vitest'
import { rotationLink } from './rotation-link.ts'

const login = (url: string) => ({ type: 'login', url })

it.each([
  ['a login', login(' bank.example/start?a '), 'https://bank.example/.well-known/change-password'],
  ['a login with a port', login('HTTPS://bank.example:8443'), 'https://bank.example:8443/.well-known/change-password'],
  ['several addresses', login('https://a.example,https://b.example'), 'https://a.example/.well-known/change-password'],
  ['a login over plain HTTP', login('http://bank.example'), null],
  ['a host and port, which reads as a scheme', login('bank.example:8443'), null],
  ['no address', login('not a host'), null],
  ['a login without a website', { type: 'login' }, null],
  ['an API secret', { type: 'api_secret', rotateUrl: 'https://API.example/a b' }, 'https://api.example/a%20b'],
  ['a script', { type: 'api_secret', rotateUrl: 'javascript:alert(1)' }, null],
  ['a card', { type: 'card', url: 'bank.example' }, null],
])('finds where a secret can be changed: %s', (_name, payload, link) => {
  expect(rotationLink(payload)).toBe(link)
})
