/** Origin and path prefix of share links, without a trailing slash. '' if invalid. */
export function normalizePublicOrigin(value: string | null | undefined): string {
  const text = (value ?? '').trim().replace(/\/+$/, '')
  if (!text || !URL.canParse(text)) return ''
  const url = new URL(text)
  const isPlain = !url.username && !url.password && !url.search && !url.hash
  return /^https?:$/.test(url.protocol) && isPlain ? url.origin + url.pathname.replace(/\/+$/, '') : ''
}

export const addressKey = (address: string) => address.replace(/\/+$/, '').toLowerCase()

/** The host in lower case; IPv6 addresses without brackets. */
export function publicOriginHost(value: string | null | undefined): string {
  const origin = normalizePublicOrigin(value)
  return origin ? new URL(origin).hostname.toLowerCase().replace(/^\[|\]$/g, '') : ''
}
