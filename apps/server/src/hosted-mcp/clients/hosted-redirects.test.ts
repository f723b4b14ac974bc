/*
 * Checks which addresses can be a redirect at all, and at which of them a client is answered. The
 * first two tables ask `isHostedRedirect` alone; the last asks `matchesRedirect`, which puts the
 * same question first and then compares with the registered list.
 */
import { expect, it } from 'vitest'
import { isHostedRedirect, matchesRedirect } from './hosted-redirects.ts'

it.each([
  ['an https address', 'https://client.example/callback?app=1'],
  ['one with a fragment', 'https://client.example/callback#done'],
  ['a program on this device', 'http://127.0.0.1:8080/callback'],
  ['one by its name', 'http://localhost/callback?app=1'],
  ['one over IPv6', 'http://[::1]:9/'],
])('%s can be a redirect', (_about, address) => expect(isHostedRedirect(address)).toBe(true))

it.each([
  ['plain http', 'http://client.example/callback'],
  ['another scheme', 'client-app://callback'],
  ['a script', 'javascript:alert(1)'],
  ['a host that a browser reads otherwise', 'https://client.example\\@thief.example/'],
  ['a user name', 'https://client.example@thief.example/'],
  ['a path that leads elsewhere', 'https://client.example/a/../b'],
  ['a host in capitals', 'https://Client.example/'],
  ['a host that begins like this device', 'http://127.0.0.1.thief.example/'],
  ['a program with the port that needs no writing', 'http://127.0.0.1:80/callback'],
  ['a program with an empty query', 'http://127.0.0.1/callback?'],
  ['a program with an empty fragment', 'http://127.0.0.1/callback#'],
  ['a program with a fragment', 'http://127.0.0.1/callback#a'],
  ['a program behind an endless path', `http://127.0.0.1/${'a'.repeat(2048)}`],
  ['a list', ['https://client.example/']],
])('%s can’t be a redirect', (_about, address) => expect(isHostedRedirect(address)).toBe(false))

const REGISTERED = ['https://client.example/callback', 'http://127.0.0.1:8080/callback?app=1']

// Only the port of a program may differ from the registered one: 8080 is registered, and 5555 or
// none will do. Its host, path and query have to agree, and a site has to agree in its port too.
it.each([
  ['the registered address', 'https://client.example/callback', true],
  ['the program on another port', 'http://127.0.0.1:5555/callback?app=1', true],
  ['the program on the usual port', 'http://127.0.0.1/callback?app=1', true],
  ['the site on another port', 'https://client.example:5555/callback', false],
  ['another path of the site', 'https://client.example/callback/', false],
  ['a longer query of the site', 'https://client.example/callback?next=thief', false],
  ['another program', 'http://127.0.0.1:8080/other?app=1', false],
  ['the program under another name', 'http://localhost:8080/callback?app=1', false],
  ['the program with another query', 'http://127.0.0.1:8080/callback?app=2', false],
  ['the program, written another way', 'HTTP://127.0.0.1:5555/callback?app=1', false],
  ['no address', undefined, false],
])('a client is answered at %s: %s', (_about, asked, isAnswered) => {
  expect(matchesRedirect(REGISTERED, asked)).toBe(isAnswered)
})
