/*
 * Tests the choice of a registry's address without any network, by handing `registryUrl` lists in
 * the shape of the published one. A top-level domain that is not listed and one whose addresses
 * are all refused fail with different messages.
 */
import { expect, it } from 'vitest'
import { registryUrl } from './registries.ts'

/**
 * The service always matches `shop.example`, so a failure can only come from its addresses.
 */
const urlOf = (...addresses: unknown[]) => registryUrl([[['example'], addresses]], 'shop.example')

it('picks the first address of the top-level domain that the server can ask safely', () => {
  const services = [
    'damaged',
    [['example'], 'damaged'],
    [['org'], ['https://org.registry.test/']],
    [
      ['com', 'EXAMPLE'],
      [7, 'http://plain.registry.test/', 'https://Registry.test/rdap/', 'https://later.registry.test/'],
    ],
  ]
  // Damaged entries are passed over, `EXAMPLE` matches in lower case, and the number and the HTTP
  // address drop out before the third address wins.
  expect(registryUrl(services, 'shop.example')).toBe('https://registry.test/rdap/domain/shop.example')
  expect(() => registryUrl(services, 'shop.net')).toThrow('no RDAP registry for this domain')
})

it.each([
  ['plain HTTP', 'http://registry.test/'],
  ['a port', 'https://registry.test:8443/'],
  ['a user', 'https://user@registry.test/'],
  ['a query', 'https://registry.test/?q=1'],
  ['an empty query', 'https://registry.test/?'],
  ['a fragment', 'https://registry.test/#a'],
  ['a path that is no folder', 'https://registry.test/rdap'],
  ['a name of one word', 'https://registry/'],
  ['a name in a home network', 'https://registry.local./'],
  ["a name in a company's network", 'https://registry.internal/'],
  ['a name of the server itself', 'https://localhost.registry.test/'],
  ['an address', 'https://198.51.100.1/'],
  ['an address in disguise', 'https://0x7f.1/'],
  ['a name that spells out an address', 'https://10.0.0.1.registry.test/'],
  ['an IPv6 address', 'https://[::1]/'],
  ['no address', 'registry.test'],
])('never asks a registry at %s', (_about, address) => {
  expect(() => urlOf(address)).toThrow('no secure RDAP registry endpoint')
})
