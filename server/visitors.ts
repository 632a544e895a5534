import { isIPv6 } from 'node:net'
import type { FastifyRequest } from 'fastify'

/** Whoever has one IPv6 address has its whole network of 64 bits, and so counts as that. */
export function networkOf(address: string): string {
  const [plain = ''] = address.split('%')
  const embedded = /^::ffff:(\d+\.\d+\.\d+\.\d+)$/i.exec(plain)?.[1]
  if (embedded) return embedded
  if (!isIPv6(plain)) return plain
  const [start = '', end] = plain.split('::')
  const groups = (text = '') => text.split(':').filter(Boolean)
  const missing = end === undefined ? 0 : 8 - groups(start).length - groups(end).length
  const all = [...groups(start), ...Array<string>(missing).fill('0'), ...groups(end)]
  return `${all
    .slice(0, 4)
    .map((group) => Number.parseInt(group, 16).toString(16))
    .join(':')}::/64`
}

/** Whether a page sent this that doesn't come from this server. Other programs are no pages. */
export function isForeignPage(request: FastifyRequest): boolean {
  const { origin, 'sec-fetch-site': site } = request.headers
  if (site !== undefined) return site !== 'same-origin' && site !== 'none'
  if (origin === undefined) return false
  return !URL.canParse(origin) || new URL(origin).host !== new URL(`${request.protocol}://${request.host}`).host
}
