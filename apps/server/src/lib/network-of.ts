import { isIPv4, isIPv6 } from 'node:net'

/** Some proxies add the port from which the client sends: `192.0.2.7:4711`, `[2001:db8::1]:4711`. */
const WITH_PORT = /^(?:\[(.+)\]|([\d.]+))(?::\d+)?$/
/** What IPv4 addresses begin with in their IPv6 form: as most servers see them, and behind a translator (NAT64). */
const IPV4_PREFIXES = ['0:0:0:0:0:ffff', '64:ff9b:0:0:0:0']

/**
 * Returns what attempts from a client's address are counted under. Whoever has an IPv6 connection can use all 2^64
 * addresses of its network, so these count as one. An IPv4 address counts alone, also in its IPv6 form.
 */
export function networkOf(address: string): string {
  // How most servers see a client that comes over IPv4. Each request asks, so this doesn't go through all that follows.
  if (address.startsWith('::ffff:') && isIPv4(address.slice(7))) return address.slice(7)
  const [, inBrackets, beforePort] = WITH_PORT.exec(address) ?? []
  const withoutPort = inBrackets ?? beforePort ?? address
  const [ip = ''] = withoutPort.split('%', 1)
  if (!isIPv6(ip)) return withoutPort
  const groups = groupsOf(ip)
  if (IPV4_PREFIXES.includes(groups.slice(0, 6).join(':'))) return groups.slice(6).flatMap(bytesOf).join('.')
  return `${groups.slice(0, 4).join(':')}::/64`
}

/**
 * Returns the whole network (/48) that one of `networkOf` is part of. Many connections come with all its 65,536 networks,
 * so whatever reaches other people, such as mail, is counted by it. Elsewhere a /48 is shared by hundreds of households,
 * and these must not keep each other from signing in.
 */
export function wholeNetworkOf(network: string): string {
  return network.endsWith('::/64') ? `${network.split(':', 3).join(':')}::/48` : network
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
