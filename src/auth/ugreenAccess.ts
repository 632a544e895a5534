import { type FetchMiddleware, installFetchMiddleware } from '@/api/middleware'
import { normalizeServerUrl } from '@/api/serverAddress'
import { getDesktopBridge, openDesktopUgreenWorkspace } from '@/platform/desktopBridge'

/* Remote access to a NAS: the vendor's gateway has a sign-in of its own, for which the desktop shell opens a window. */

export const isUgreenAccessUrl = (url: string) => toUgreenAccessUrl(url) !== ''

/** The normalized URL. '' if it doesn't belong to the remote access. */
function toUgreenAccessUrl(url: string): string {
  const domain: string = import.meta.env.SORNA_NAS_DOMAIN ?? ''
  const containerDomain: string = import.meta.env.SORNA_NAS_CONTAINER_DOMAIN ?? ''
  const address = normalizeServerUrl(url)
  if (!address.startsWith('https:')) return ''
  const host = new URL(address).hostname.toLowerCase()
  const isBelow = (parent: string) => parent !== '' && host.endsWith(`.${parent}`)
  return (domain && host === domain) || isBelow(domain) || isBelow(containerDomain) ? address : ''
}

/** Sends the gateway's cookies with requests from the desktop shell. */
export function installUgreenCredentialedFetch(): void {
  if (getDesktopBridge()?.isDesktop) installFetchMiddleware('__sornaUgreenCredentialedFetchInstalled', withCookies)
}

const withCookies: FetchMiddleware = (next) => (input, init) => {
  const isRequest = input instanceof Request
  if (!isUgreenAccessUrl(isRequest ? input.url : String(input))) return next(input, init)
  const request = { ...init, credentials: 'include' } as const
  return isRequest ? next(new Request(input, request)) : next(input, request)
}

/** Resolves when the shell has opened the sign-in window. */
export async function openUgreenAccess(url: string): Promise<void> {
  const address = toUgreenAccessUrl(url)
  if (!address) throw new Error('Invalid UGREENlink address')
  const answer = await openDesktopUgreenWorkspace(address)
  if (!answer) throw new Error('Desktop UGREEN access is unavailable')
  if (answer.ok !== true) throw new Error(answer.error || 'Unable to open UGREEN workspace')
}
