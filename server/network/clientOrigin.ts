import { isIP, isIPv6 } from 'node:net'
import type { FastifyInstance, FastifyRequest } from 'fastify'
import { isPrivateAddress } from './privateNetwork'

/** The key for rate limits: an IPv4 address, or the /64 network of an IPv6 address, which usually is one client. */
export function networkOf(address: string): string {
  const [withoutZone = ''] = address.split('%')
  const embedded = /^::ffff:(\d+\.\d+\.\d+\.\d+)$/i.exec(withoutZone)?.[1]
  if (embedded) return embedded
  if (!isIPv6(withoutZone)) return withoutZone
  const [start = '', end] = withoutZone.split('::')
  const groups = (text = '') => text.split(':').filter(Boolean)
  const missing = end === undefined ? 0 : 8 - groups(start).length - groups(end).length
  const all = [...groups(start), ...Array<string>(missing).fill('0'), ...groups(end)]
  return `${all
    .slice(0, 4)
    .map((group) => Number.parseInt(group, 16).toString(16))
    .join(':')}::/64`
}

/** The request was sent by a web page of another origin. false for programs other than browsers. */
export function isCrossOrigin(request: FastifyRequest): boolean {
  const { origin, 'sec-fetch-site': site } = request.headers
  if (site !== undefined) return site !== 'same-origin' && site !== 'none'
  if (origin === undefined) return false
  return !URL.canParse(origin) || new URL(origin).host !== new URL(`${request.protocol}://${request.host}`).host
}

/** Like `isCrossOrigin`, but allows our shells. They share the origin "null" with web pages, but not the user agent. */
export function isForeignWebsite(request: FastifyRequest): boolean {
  if (!isCrossOrigin(request)) return false
  const { origin = '', 'user-agent': userAgent = '' } = request.headers
  if (origin === 'null') return !/\belectron\//i.test(userAgent)
  if (!URL.canParse(origin)) return true
  const { protocol, hostname } = new URL(origin)
  const isLocalhost = /^(?:(?:.+\.)?localhost|127\.0\.0\.1|\[::1\])$/.test(hostname)
  return /^https?:$/.test(protocol) && !isLocalhost
}

/**
 * Refuses CORS preflights for `path` from foreign pages. If a proxy rewrites the host, the headers of requests over
 * plain HTTP don't show whether a page is foreign, but browsers send preflights only for foreign pages.
 */
export function refuseForeignPreflights(app: FastifyInstance, path: string, refusal: () => Error): void {
  app.addHook('onRequest', async (request) => {
    if (request.method === 'OPTIONS' && pathOf(request.url) === path && isForeignWebsite(request)) throw refusal()
  })
}

function pathOf(url: string): string {
  const [path = ''] = url.split('?')
  try {
    return decodeURIComponent(path)
  } catch {
    return path // no route has such an address
  }
}

export function isIpRange(text: string): boolean {
  const [address = '', bits, ...rest] = text.split('/')
  const maxBits = { 0: -1, 4: 32, 6: 128 }[isIP(address)] ?? -1
  return rest.length === 0 && maxBits > 0 && (bits === undefined || (/^\d{1,3}$/.test(bits) && Number(bits) <= maxBits))
}

/**
 * Warns once about a proxy that isn't listed in SORNA_TRUSTED_PROXIES: all clients behind it share one rate limit.
 * Ignores requests that a proxy on this machine sends for this machine.
 */
export function warnOfUnlistedProxy(app: FastifyInstance): void {
  let hasWarned = false
  const toPlainAddress = (address = '') => address.trim().replace(/^::ffff:/i, '')
  app.addHook('onRequest', async ({ headers, ips = [], socket }) => {
    const forwarded = headers['x-forwarded-for']
    // For a trusted proxy, `ips` also contains the client.
    if (hasWarned || !forwarded || ips.length > 1) return
    const sender = toPlainAddress(socket.remoteAddress)
    const client = toPlainAddress(String(forwarded).split(',').at(-1))
    if (!isIP(sender) || !isPrivateAddress(sender) || [sender, '127.0.0.1', '::1'].includes(client)) return
    hasWarned = true
    console.warn(
      `A proxy at ${sender} passes on what others ask. Name it, or all of them count as one visitor: SORNA_TRUSTED_PROXIES=${sender}`,
    )
  })
}
