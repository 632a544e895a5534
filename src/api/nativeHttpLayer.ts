import { isAndroidApp } from '@/platform/nativeApp'
import { parseAddress } from './attachmentAccess'
import { type FetchMiddleware, installFetchMiddleware, readFetchArguments } from './middleware'
import { nativeHttpRequest } from './nativeHttp'

const usualTimeout = 6000
const minTimeout = 1000
/** JSON under `/api`, whatever the headers say. */
const knownPaths = /(^|\/)api\/(auth\/verify|settings|health|version)\/?$/
/** The phone's layer hands over whole answers only. On a slow line, where they come too late, it rests this long. */
const restDelay = 300_000
let restsUntil = 0

/**
 * In the Android app, JSON is read through the phone's own network layer, which web views and their rules don't slow
 * down. Whatever fails there goes the usual way.
 */
export function installAndroidNativeHttp({ timeout = usualTimeout } = {}): void {
  if (!isAndroidApp()) return
  installFetchMiddleware('__sornaAndroidNativeHttpBridgeInstalled', nativeReads(Math.max(timeout, minTimeout)))
}

function nativeReads(timeout: number): FetchMiddleware {
  return (next) => async (input, init) => {
    const { address, method, headers, signal } = readFetchArguments(input, init)
    const url = parseAddress(address)
    const isForPhone = url && isAndroidApp() && Date.now() >= restsUntil && isJsonRead(method, url, headers)
    if (!isForPhone) return next(input, init)
    try {
      const response = await nativeHttpRequest(url.href, { method, headers, signal, timeout }, 'text')
      // A file would not survive its way as text.
      const type = response.headers.get('content-type') ?? 'text'
      if (!/json|text/i.test(type)) throw new TypeError(`Native HTTP returned ${type}`)
      return response
    } catch (error) {
      if (signal?.aborted) throw error
      const { name: errorName, message: errorMessage } = error as Error
      if (errorName === 'TimeoutError') restsUntil = Date.now() + restDelay
      console.warn('[android-http] native request failed; falling back to WebView fetch', {
        method,
        url: url.href,
        errorName,
        errorMessage,
      })
      return next(input, init)
    }
  }
}

function isJsonRead(method: string, { protocol, pathname }: URL, headers: Headers): boolean {
  if (!['GET', 'HEAD'].includes(method) || !/^https?:$/.test(protocol)) return false
  if (!/(^|\/)api(\/|$)/.test(pathname) || pathname.includes('/api/attachments/')) return false
  return /json/i.test(`${headers.get('content-type')} ${headers.get('accept')}`) || knownPaths.test(pathname)
}
