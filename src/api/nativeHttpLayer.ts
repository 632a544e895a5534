import { isAndroidApp } from '@/platform/nativeApp'
import { parseAddress } from './attachmentAccess'
import { type FetchMiddleware, installFetchMiddleware, readFetchArguments } from './middleware'
import { nativeHttpRequest } from './nativeHttp'

const defaultTimeout = 6000
const minTimeout = 1000
/** Routes that return JSON, even if the request headers don't say so. */
const jsonPaths = /(^|\/)api\/(auth\/verify|settings|health|version)\/?$/
/** The native client only returns complete responses. After a timeout, it isn't used for this long, in milliseconds. */
const pauseAfterTimeout = 300_000
let pausedUntil = 0

/** Reads JSON by the phone's native HTTP client, which is faster than the web view. The web view repeats failures. */
export function installAndroidNativeHttp({ timeout = defaultTimeout } = {}): void {
  if (!isAndroidApp()) return
  installFetchMiddleware('__sornaAndroidNativeHttpBridgeInstalled', readNatively(Math.max(timeout, minTimeout)))
}

function readNatively(timeout: number): FetchMiddleware {
  return (next) => async (input, init) => {
    const { address, method, headers, signal } = readFetchArguments(input, init)
    const url = parseAddress(address)
    const canReadNatively = url && isAndroidApp() && Date.now() >= pausedUntil && isJsonRead(method, url, headers)
    if (!canReadNatively) return next(input, init)
    try {
      const response = await nativeHttpRequest(url.href, { method, headers, signal, timeout }, 'text')
      // Files would be corrupted by the conversion to text.
      const type = response.headers.get('content-type') ?? 'text'
      if (!/json|text/i.test(type)) throw new TypeError(`Native HTTP returned ${type}`)
      return response
    } catch (error) {
      if (signal?.aborted) throw error
      const { name: errorName, message: errorMessage } = error as Error
      if (errorName === 'TimeoutError') pausedUntil = Date.now() + pauseAfterTimeout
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
  return /json/i.test(`${headers.get('content-type')} ${headers.get('accept')}`) || jsonPaths.test(pathname)
}
