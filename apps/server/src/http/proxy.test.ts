/*
 * Checks how far forwarded headers decide a request's protocol and address. Each row builds a bare
 * request and names the result, with the connection's own data as the fallback.
 */
import type { IncomingMessage } from 'node:http'
import { expect, it } from 'vitest'
import { clientIp, requestProtocol } from './proxy.ts'

function requestWith(headers: Record<string, string>, socket: object = { remoteAddress: '10.0.0.1' }) {
  return { headers, socket } as IncomingMessage
}

// Only the first entry counts: "HTTPS , http" is cut at the comma, trimmed and lowercased to
// "https". After "ftp" the second entry isn't tried; the unencrypted socket gives "http".
it.each([
  ['the first entry, in any letter case', 'HTTPS , http', true, {}, 'https'],
  ['an entry that is no protocol', 'ftp, https', true, {}, 'http'],
  ['the header without trust', 'https', false, {}, 'http'],
  ['a connection over TLS', '', true, { encrypted: true }, 'https'],
  ['a proxy that was asked over HTTP', 'http', true, { encrypted: true }, 'http'],
])('the protocol: %s', (_about, forwarded, trustProxy, socket, protocol) => {
  expect(requestProtocol(requestWith({ 'x-forwarded-proto': forwarded }, socket), trustProxy)).toBe(protocol)
})

// An empty first entry falls back to the socket's address, never to the next entry.
it.each([
  ['the first entry', ' 192.0.2.7 , 10.0.0.9', true, '192.0.2.7'],
  ['an empty first entry', ', 192.0.2.7', true, '10.0.0.1'],
  ['the header without trust', '192.0.2.7', false, '10.0.0.1'],
])("the caller's address: %s", (_about, forwarded, trustProxy, address) => {
  expect(clientIp(requestWith({ 'x-forwarded-for': forwarded }), { trustProxy })).toBe(address)
})

it("the caller's address is unknown when the connection has gone", () => {
  expect(clientIp(requestWith({}, {}), {})).toBe('unknown')
})
