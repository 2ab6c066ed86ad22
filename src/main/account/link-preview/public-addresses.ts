import type { LookupAddress } from 'node:dns'
import { BlockList } from 'node:net'

/** Networks that are nobody's place on the internet, as the registries list them. */
const RESERVED = {
  ipv4: [
    '0.0.0.0/8', // this network
    '10.0.0.0/8', // private
    '100.64.0.0/10', // shared by the customers of a provider
    '127.0.0.0/8', // this machine
    '169.254.0.0/16', // this link
    '172.16.0.0/12', // private
    '192.0.0.0/24', // protocol assignments
    '192.0.2.0/24', // documentation
    '192.88.99.0/24', // relays to IPv6
    '192.168.0.0/16', // private
    '198.18.0.0/15', // benchmarks
    '198.51.100.0/24', // documentation
    '203.0.113.0/24', // documentation
    '224.0.0.0/4', // multicast
    '240.0.0.0/4', // reserved
  ],
  ipv6: [
    '2001::/23', // protocol assignments
    '2001:db8::/32', // documentation
    '2002::/16', // addresses that stand for others of IPv4
    '3fff::/20', // documentation
  ],
} as const

function networks(type: 'ipv4' | 'ipv6', ranges: readonly string[]): BlockList {
  const list = new BlockList()
  for (const range of ranges) {
    const [address, prefix] = range.split('/')
    list.addSubnet(address, Number(prefix), type)
  }
  return list
}

const reserved4 = networks('ipv4', RESERVED.ipv4)
const reserved6 = networks('ipv6', RESERVED.ipv6)
/** All other addresses of IPv6 belong to this machine, this link or this site, or mean others. */
const global6 = networks('ipv6', ['2000::/3'])

export const isPublicAddress = ({ address, family }: LookupAddress): boolean =>
  family === 4
    ? !reserved4.check(address, 'ipv4')
    : global6.check(address, 'ipv6') && !reserved6.check(address, 'ipv6')
