import { t } from '@/i18n'
import {
  attachmentIdFromUrl,
  learnAttachmentOrigin,
  observeAttachments,
  parseAddress,
  registerSignedAttachmentUrls,
  rewriteAttachmentUrl,
  scheduleAttachmentRewrite,
} from './attachmentAccess'
import { type FetchMiddleware, installFetchMiddleware } from './middleware'
import { getBaseUrl } from './serverAddress'
import { apiServices } from './services'
import { getShareSessionId } from './shareSession'

const installFlag = '__SORNA_NOTE_ATTACHMENT_ACCESS_BRIDGE_V1__'
const forwardedHeaders = ['Authorization', 'X-Requested-With', 'X-Share-Session', 'X-Time-Zone']
const warningDelay = 2000
let lastWarning = 0

/** Lets attachments load everywhere on the page, and requests the signed URLs of a note together with the note. */
export function installAttachmentAccessBridge(): void {
  if (typeof window === 'undefined' || installFlag in window) return
  observeAttachments()
  installFetchMiddleware(installFlag, attachmentAccess)
}

const attachmentAccess: FetchMiddleware = (next) => async (input, init) => {
  const request = input instanceof Request ? input : null
  const url = parseAddress(request ? request.url : String(input))
  if (!url) return next(input, init)
  const isRead = (init?.method ?? request?.method ?? 'GET').toUpperCase() === 'GET'
  // Other servers with the same paths must neither serve our attachments nor receive our token.
  const isOwnServer = url.origin === parseAddress(getBaseUrl())?.origin
  if (isOwnServer) learnAttachmentOrigin(url)
  const isAttachment = attachmentIdFromUrl(url.href) !== null
  if (isRead && isAttachment) {
    const address = rewriteAttachmentUrl(url.href)
    if (address !== url.href) {
      const response = await (request ? next(new Request(address, new Request(request, init))) : next(address, init))
      void warnOfRefusal(response)
      return response
    }
  }
  const refresh = (path: string, headers: Headers) =>
    refreshSignedAddresses(next, new URL(getBaseUrl() + path, url.origin), {
      headers,
      credentials: request?.credentials ?? init?.credentials ?? 'same-origin',
      signal: init?.signal ?? request?.signal,
    })
  const noteId =
    isRead && isOwnServer && url.searchParams.get('slim') !== '1' ? matchSegment(url, /\/api\/notes\/([^/]+)$/) : null
  const shareToken = isRead && isOwnServer ? matchSegment(url, /\/api\/shared\/([^/]+)\/content$/) : null
  let refreshed: Promise<void> | undefined
  if (noteId) {
    refreshed = refresh(`/attachments/access/urls?noteId=${encodeURIComponent(noteId)}`, pickHeaders(request, init))
  } else if (shareToken) {
    const headers = pickHeaders(request, init)
    if (!headers.has('X-Share-Session')) headers.set('X-Share-Session', getShareSessionId())
    await refresh(`/attachments/share-access?token=${encodeURIComponent(shareToken)}`, headers)
  }
  const response = await next(input, init)
  await refreshed
  if (response.ok && (noteId || shareToken)) scheduleAttachmentRewrite()
  if (isAttachment) void warnOfRefusal(response)
  return response
}

function matchSegment(url: URL, pattern: RegExp): string | null {
  const found = pattern.exec(url.pathname)?.[1]
  try {
    return found ? decodeURIComponent(found) : null
  } catch {
    return null
  }
}

function pickHeaders(request: Request | null, init?: RequestInit): Headers {
  const requestHeaders = new Headers(request?.headers)
  for (const [name, value] of new Headers(init?.headers)) requestHeaders.set(name, value)
  const headers = new Headers()
  for (const name of forwardedHeaders) {
    const value = requestHeaders.get(name)
    if (value) headers.set(name, value)
  }
  return headers
}

/** Never throws: a note opens without signed URLs, too. */
async function refreshSignedAddresses(next: typeof fetch, address: URL, init: RequestInit): Promise<void> {
  try {
    learnAttachmentOrigin(address)
    const response = await next(address.href, { ...init, method: 'GET', cache: 'no-store' })
    if (!response.ok) return
    const { urls } = (await response.json()) as { urls?: Record<string, string> }
    registerSignedAttachmentUrls(urls, address)
  } catch (error) {
    console.warn('[attachment-access] failed to refresh signed URLs', error)
  }
}

/** Shows one message, even if many images are refused at once. */
async function warnOfRefusal(response: Response): Promise<void> {
  const now = Date.now()
  if (![401, 403, 410].includes(response.status) || now - lastWarning < warningDelay) return
  lastWarning = now
  const body: { error?: unknown } | null = await response
    .clone()
    .json()
    .catch(() => null)
  const message = typeof body?.error === 'string' && body.error
  apiServices().showError?.(message || t('api.attachmentExpired'))
}
