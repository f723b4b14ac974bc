import { expect, it } from 'vitest'
import { networkOf } from './network-of.ts'

it.each([
  ['an IPv4 address', '192.0.2.7', '192.0.2.7'],
  ['an IPv4 address in its IPv6 form', '::ffff:192.0.2.7', '192.0.2.7'],
  ['the same in hexadecimal', '::FFFF:c000:0207', '192.0.2.7'],
  ['an IPv6 address', '2001:db8:1:2:3:4:5:6', '2001:db8:1:2::/64'],
  ['another one of the same network', '2001:0DB8:0001:2::9', '2001:db8:1:2::/64'],
  ['one of another network', '2001:db8:1:3::9', '2001:db8:1:3::/64'],
  ['an address with its interface', 'fe80::1%eth0', 'fe80:0:0:0::/64'],
  ['the own computer', '::1', '0:0:0:0::/64'],
  ['no address', 'unknown', 'unknown'],
])('counts %s under its network', (_about, address, network) => {
  expect(networkOf(address)).toBe(network)
})
