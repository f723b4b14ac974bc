/*
 * Checks what an address is counted under: an IPv4 address alone, however it is written, an IPv6
 * address by its first four groups, and a text that is no address as it stands. The second table
 * passes the result of `networkOf` on to `wholeNetworkOf`, which shortens only what ends in
 * `::/64`.
 */
import { expect, it } from 'vitest'
import { networkOf, wholeNetworkOf } from './network-of.ts'

// `::FFFF:c000:0207` misses the lower-case shortcut and goes through the groups: c000 gives 192
// and 0, 0207 gives 2 and 7.
it.each([
  ['an IPv4 address', '192.0.2.7', '192.0.2.7'],
  ['an IPv4 address in its IPv6 form', '::ffff:192.0.2.7', '192.0.2.7'],
  ['the same in hexadecimal', '::FFFF:c000:0207', '192.0.2.7'],
  ['the same behind a translator', '64:ff9b::192.0.2.7', '192.0.2.7'],
  ['the same with the port that a proxy adds', '192.0.2.7:4711', '192.0.2.7'],
  ['an IPv6 address', '2001:db8:1:2:3:4:5:6', '2001:db8:1:2::/64'],
  ['another one of the same network', '2001:0DB8:0001:2::9', '2001:db8:1:2::/64'],
  ['the same in brackets', '[2001:db8:1:2::9]', '2001:db8:1:2::/64'],
  ['the same with a port', '[2001:db8:1:2::9]:4711', '2001:db8:1:2::/64'],
  ['one of another network', '2001:db8:1:3::9', '2001:db8:1:3::/64'],
  ['an address with its interface', 'fe80::1%eth0', 'fe80:0:0:0::/64'],
  ['the own computer', '::1', '0:0:0:0::/64'],
  ['no address', 'unknown', 'unknown'],
])('counts %s under its network', (_about, address, network) => {
  expect(networkOf(address)).toBe(network)
})

it.each([
  ['an IPv6 address', '2001:db8:1:2::9', '2001:db8:1::/48'],
  ['one whose network is written with zeros', '2001:db8::9', '2001:db8:0::/48'],
  ['an IPv4 address', '192.0.2.7', '192.0.2.7'],
  ['no address', 'unknown', 'unknown'],
])('knows the whole network of %s', (_about, address, network) => {
  expect(wholeNetworkOf(networkOf(address))).toBe(network)
})
