import { expect, it } from 'vitest'
import { DEV_API_ORIGIN, egressOrigin, HIBP_ORIGIN, serialiseCsp, webVaultCsp } from './egress.ts'

it('allows the web vault its own files, WebAssembly, its API and the breach check, and nothing else', () => {
  expect(webVaultCsp().split('; ')).toEqual([
    "default-src 'self'",
    "script-src 'self' 'wasm-unsafe-eval'",
    "style-src 'self'",
    "img-src 'self' data: blob:",
    "font-src 'self'",
    `connect-src 'self' ${DEV_API_ORIGIN} ${HIBP_ORIGIN}`,
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
  ])
})

it.each(['', null])('leaves the API out of the policy when its origin is %j', (apiOrigin) => {
  expect(webVaultCsp({ apiOrigin })).toContain(`; connect-src 'self' ${HIBP_ORIGIN}; `)
})

it.each([
  ['a path, a query and its default port', 'https://Vault.Example:443/api?x=1#y', 'https://vault.example'],
  ['a port of its own', 'http://vault.example:8080/', 'http://vault.example:8080'],
  ['an IPv6 address', 'http://[::1]:80', 'http://[::1]'],
  ['a user name', 'https://ada:secret@vault.example', 'https://vault.example'],
])('reduces an address with %s to its origin', (_case, url, origin) => {
  expect(egressOrigin(url)).toBe(origin)
  expect(webVaultCsp({ apiOrigin: url })).toContain(`connect-src 'self' ${origin} ${HIBP_ORIGIN};`)
})

it('refuses an API address without http: or https:', () => {
  expect(() => webVaultCsp({ apiOrigin: 'ws://vault.example' })).toThrow('unsupported egress scheme: ws:')
  expect(() => webVaultCsp({ apiOrigin: 'vault.example' })).toThrow()
})

it('writes a directive without sources as its name alone', () => {
  expect(serialiseCsp({ 'upgrade-insecure-requests': [], 'img-src': ['a', 'b'] })).toBe(
    'upgrade-insecure-requests; img-src a b',
  )
})
