import { type LookupAddress, lookup } from 'node:dns'
import { BlockList, isIP, type LookupFunction } from 'node:net'

const nonPublicRanges = new BlockList()
for (const [network, bits] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.0.0.0', 24],
  ['192.168.0.0', 16],
  ['198.18.0.0', 15],
  ['224.0.0.0', 3],
] as const) {
  nonPublicRanges.addSubnet(network, bits, 'ipv4')
}

for (const [network, bits] of [
  ['::', 127],
  ['64:ff9b::', 96],
  ['fc00::', 7],
  ['fe80::', 10],
  ['ff00::', 8],
] as const) {
  nonPublicRanges.addSubnet(network, bits, 'ipv6')
}

/** Networks in which users run their own services. All other addresses in `nonPublicRanges` are always refused. */
const lanRanges = new BlockList()
lanRanges.addSubnet('10.0.0.0', 8, 'ipv4')
lanRanges.addSubnet('100.64.0.0', 10, 'ipv4')
lanRanges.addSubnet('127.0.0.0', 8, 'ipv4')
lanRanges.addSubnet('172.16.0.0', 12, 'ipv4')
lanRanges.addSubnet('192.168.0.0', 16, 'ipv4')
lanRanges.addAddress('::1', 'ipv6')
lanRanges.addSubnet('fc00::', 7, 'ipv6')

/** Addresses that aren't reachable from the internet, this machine included. */
export function isPrivateAddress(address: string): boolean {
  const bare = address.replace(/^\[|\]$/g, '')
  return nonPublicRanges.check(bare, isIP(bare) === 6 ? 'ipv6' : 'ipv4')
}

/** For host names in URLs. Literal addresses need this check, since they are never looked up. */
export const isPrivateHost = (host: string) => isIP(host.replace(/^\[|\]$/g, '')) !== 0 && isPrivateAddress(host)

/** Like `isPrivateHost`, for requests that may go to private networks. */
export const isForbiddenHost = (host: string) => isIP(host.replace(/^\[|\]$/g, '')) !== 0 && isForbiddenAddress(host)

function isForbiddenAddress(address: string): boolean {
  const bare = address.replace(/^\[|\]$/g, '')
  return isPrivateAddress(bare) && !lanRanges.check(bare, isIP(bare) === 6 ? 'ipv6' : 'ipv4')
}

/** DNS lookup for requests on behalf of users. Fails if a name resolves to a private address. */
export const publicLookup = lookupWithout(isPrivateAddress)
export const lanLookup = lookupWithout(isForbiddenAddress)

function lookupWithout(isRefused: (address: string) => boolean): LookupFunction {
  return (host, options, callback) => {
    lookup(host, { ...options, all: true }, (error, found) => {
      const addresses = (found as LookupAddress[] | undefined) ?? []
      if (!error && addresses.some(({ address }) => isRefused(address))) {
        callback(new Error(`${host} lies in a private network.`), '', 0)
        return
      }
      if (options.all) {
        callback(error, addresses)
        return
      }
      const [first] = addresses
      callback(error, first?.address ?? '', first?.family ?? 0)
    })
  }
}
