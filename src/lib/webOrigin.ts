/**
 * The scheme, host, port and path prefix that links for outsiders begin with, without a slash at the end. Empty for
 * whatever can't be one: the server refuses exactly what the client would pass over.
 */
export function normalizePublicOrigin(value: string | null | undefined): string {
  const text = (value ?? '').trim().replace(/\/+$/, '')
  if (!text || !URL.canParse(text)) return ''
  const url = new URL(text)
  const isPlain = !url.username && !url.password && !url.search && !url.hash
  return /^https?:$/.test(url.protocol) && isPlain ? url.origin + url.pathname.replace(/\/+$/, '') : ''
}

/** By it one server's addresses are known as the same. */
export const addressKey = (address: string) => address.replace(/\/+$/, '').toLowerCase()

/** The host alone, in small letters; an IPv6 address without its brackets. */
export function publicOriginHost(value: string | null | undefined): string {
  const origin = normalizePublicOrigin(value)
  return origin ? new URL(origin).hostname.toLowerCase().replace(/^\[|\]$/g, '') : ''
}
