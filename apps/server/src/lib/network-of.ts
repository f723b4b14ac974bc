import { isIPv4, isIPv6 } from 'node:net'

/**
 * Returns what attempts from a client's address are counted under. Whoever has an IPv6 connection can use all 2^64
 * addresses of its network, so these count as one. An IPv4 address counts alone, also in its IPv6 form.
 */
export function networkOf(address: string): string {
  // How most servers see a client that comes over IPv4. Each request asks, so this doesn't go through all that follows.
  if (address.startsWith('::ffff:') && isIPv4(address.slice(7))) return address.slice(7)
  const [ip = ''] = address.split('%', 1)
  if (!isIPv6(ip)) return address
  const groups = groupsOf(ip)
  const isMapped = groups.slice(0, 6).join(':') === '0:0:0:0:0:ffff'
  if (isMapped) return groups.slice(6).flatMap(bytesOf).join('.')
  return `${groups.slice(0, 4).join(':')}::/64`
}

/** Returns the eight groups in hexadecimal, without leading zeros. A URL writes each address in one way only. */
function groupsOf(ip: string): string[] {
  const [start = [], end = []] = new URL(`http://[${ip}]`).hostname
    .slice(1, -1)
    .split('::')
    .map((part) => part.split(':').filter(Boolean))
  return [...start, ...Array<string>(8 - start.length - end.length).fill('0'), ...end]
}

function bytesOf(group: string): number[] {
  const value = Number.parseInt(group, 16)
  return [value >> 8, value & 0xff]
}
