/*
 * Tries `isPublicAddress` on both sides of the borders of private networks, and on texts that
 * aren't a plain address.
 */
import { expect, it } from 'vitest'
import { isPublicAddress } from './public-address.ts'

it.each(['1.1.1.1', '172.15.255.255', '172.32.0.1', '100.128.0.1', '2606:4700:4700::1111', '2003::1'])(
  '%s is public',
  (address) => expect(isPublicAddress(address)).toBe(true),
)

it.each([
  ['this computer', ['127.0.0.1', '127.9.9.9', '0.0.0.0', '::1', '::']],
  ['the network around it', ['10.0.0.1', '172.16.0.1', '172.31.255.255', '192.168.1.1', '100.64.0.1', 'fd00::1']],
  ['the settings of a cloud machine', ['169.254.169.254', 'fe80::1', 'fe80::1%eth0', 'fd00:ec2::254']],
  ['IPv4 inside IPv6', ['::ffff:10.0.0.1', '::ffff:8.8.8.8', '::ffff:7f00:1', '::127.0.0.1', '64:ff9b::a00:1']],
  ['IPv4 behind a tunnel', ['2002:7f00:1::', '2001:0:4136:e378:8000:63bf:3fff:fdd2']],
  ['examples, groups and what is reserved', ['192.0.2.1', '2001:db8::1', '224.0.0.1', 'ff02::1', '255.255.255.255']],
  ['no address', ['localhost', '', '127.1', '2130706433', '8.8.8.8 ', '1.1.1.1/8']],
])('%s isn’t public', (_about, addresses) => {
  // Whatever is left was wrongly taken for public, so a failure names the very addresses.
  expect(addresses.filter(isPublicAddress)).toEqual([])
})
