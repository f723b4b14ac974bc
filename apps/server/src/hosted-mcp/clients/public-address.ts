import { BlockList, isIPv4 } from 'node:net'

const PRIVATE_IPV4 = [
  '0.0.0.0/8',
  '10.0.0.0/8',
  '100.64.0.0/10',
  '127.0.0.0/8',
  '169.254.0.0/16',
  '172.16.0.0/12',
  '192.0.0.0/24',
  '192.0.2.0/24',
  '192.168.0.0/16',
  '198.18.0.0/15',
  '198.51.100.0/24',
  '203.0.113.0/24',
  '224.0.0.0/4',
  '240.0.0.0/4',
]

/** Everything public in IPv6 lies in here. Addresses that stand for one of IPv4 (::ffff:0:0/96, 64:ff9b::/96) don't. */
const GLOBAL_UNICAST = ['2000::/3']
/** 2001::/23 and 2002::/16 hold addresses that lead to one of IPv4. */
const SPECIAL_UNICAST = ['2001::/23', '2001:db8::/32', '2002::/16', '3fff::/20']

const privateIpv4 = listOf(PRIVATE_IPV4, 'ipv4')
const globalUnicast = listOf(GLOBAL_UNICAST, 'ipv6')
const specialUnicast = listOf(SPECIAL_UNICAST, 'ipv6')

/** Whether an address belongs to a computer on the internet, and not to this one or to the network around it. */
export function isPublicAddress(address: string): boolean {
  if (isIPv4(address)) return !privateIpv4.check(address, 'ipv4')
  return globalUnicast.check(address, 'ipv6') && !specialUnicast.check(address, 'ipv6')
}

function listOf(networks: readonly string[], family: 'ipv4' | 'ipv6'): BlockList {
  const list = new BlockList()
  for (const network of networks) {
    const [address = '', bits] = network.split('/')
    list.addSubnet(address, Number(bits), family)
  }
  return list
}
