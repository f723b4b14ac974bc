import { expect, it } from 'vitest'
import { exactUrl, isLoopback, isRegistered, withAnswer } from './redirect-uris.ts'

it.each([
  ['a site', 'https://client.example/callback?app=1#top'],
  ['a program on this device', 'http://[::1]:8080/callback'],
])('the address of %s is taken as it is', (_about, address) => expect(exactUrl(address)?.href).toBe(address))

it.each([
  ['a host in capitals', 'https://Client.example/'],
  ['a port that needs no writing', 'https://client.example:443/'],
  ['a path that leads elsewhere', 'https://client.example/a/../b'],
  ['a host that browsers read otherwise', 'https://client.example\\@thief.example/'],
  ['a user', 'https://ada@client.example/'],
  ['a password', 'https://:secret@client.example/'],
  ['no host', '/callback'],
  ['a list around it', ['https://client.example/']],
])('an address with %s is not', (_about, address) => expect(exactUrl(address)).toBe(null))

it.each([
  ['http://localhost/', true],
  ['http://127.0.0.1:8080/callback', true],
  ['http://[::1]:9/', true],
  ['https://localhost/', false],
  ['http://localhost.thief.example/', false],
])('%s leads to a program on this device: %s', (address, isOwn) => expect(isLoopback(new URL(address))).toBe(isOwn))

const SITE = 'https://client.example/callback?app=1'
const PROGRAM = 'http://127.0.0.1:8080/callback?app=1'

it.each([
  ['the site', SITE],
  ['the program', PROGRAM],
  ['the program on another port', 'http://127.0.0.1:50123/callback?app=1'],
  ['the program on the usual port', 'http://127.0.0.1/callback?app=1'],
])('a client is answered at %s', (_about, asked) => expect(isRegistered(asked, [SITE, PROGRAM])).toBe(true))

it.each([
  ['another port of the site', 'https://client.example:8443/callback?app=1'],
  ['another path of the site', 'https://client.example/callback/?app=1'],
  ['the site without encryption', 'http://client.example/callback?app=1'],
  ['the program under another name', 'http://localhost:8080/callback?app=1'],
  ['another path of the program', 'http://127.0.0.1:8080/other?app=1'],
  ['another query of the program', 'http://127.0.0.1:8080/callback?app=2'],
  ['a place on the program’s page', 'http://127.0.0.1:8080/callback?app=1#top'],
  ['the program with a user', 'http://ada@127.0.0.1:8080/callback?app=1'],
  ['the program over HTTPS', 'https://127.0.0.1:8080/callback?app=1'],
  ['a site that only begins like the program', 'http://127.0.0.1.thief.example:8080/callback?app=1'],
  ['no address', ''],
])('a client is never answered at %s', (_about, asked) => expect(isRegistered(asked, [SITE, PROGRAM])).toBe(false))

it('the answer joins the query of the address, and replaces what has the same name', () => {
  const address = 'https://client.example/callback?app=1&code=old&code=older#top'
  expect(withAnswer(address, { code: 'a&b', state: 's' })).toBe(
    'https://client.example/callback?app=1&code=a%26b&state=s#top',
  )
})
