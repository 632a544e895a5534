import { t } from '@/i18n'
import { onTick } from '@/lib/clock'
import {
  attachmentIdFromUrl,
  learnAttachmentOrigin,
  observeAttachments,
  parseAddress,
  registerSignedAttachmentUrls,
  rewriteAttachmentUrl,
  scheduleAttachmentRewrite,
} from './attachmentAccess'
import { classifyFailure } from './failures'
import { loadSignedAttachmentUrls } from './fetchFile'
import { type FetchMiddleware, installFetchMiddleware } from './middleware'
import { getBaseUrl } from './serverAddress'
import { apiServices } from './services'
import { getShareSessionId } from './shareSession'

interface RecentNote {
  loadedAt: number
  loadUrls(): Promise<void>
}

const installFlag = '__SORNA_NOTE_ATTACHMENT_ACCESS_BRIDGE_V1__'
const forwardedHeaders = ['Authorization', 'X-Requested-With', 'X-Share-Session', 'X-Time-Zone']
const warningDelay = 2000
let lastWarning = 0
/** Milliseconds. Signed URLs are valid for at least a day. */
const renewalAge = 22 * 3_600_000
/** Upper bound of the notes that the page may still show. */
const maxRenewedNotes = 10
/** The notes that were read last, by note id or share token, with how to load their signed URLs again. */
const recentNotes = new Map<string, RecentNote>()
let renewal: Promise<void> | null = null

/** Lets attachments load everywhere on the page, and requests the signed URLs of a note together with the note. */
export function installAttachmentAccessBridge(): void {
  if (typeof window === 'undefined' || installFlag in window) return
  observeAttachments()
  onTick(renewSignedUrls)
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
    await renewSignedUrls()
    const address = rewriteAttachmentUrl(url.href)
    if (address !== url.href) {
      const response = await (request ? next(new Request(address, new Request(request, init))) : next(address, init))
      void warnOfRefusal(response)
      return response
    }
  }
  const loadUrls = (path: string, headers: Headers, signal?: AbortSignal | null) =>
    loadSignedUrls(next, new URL(getBaseUrl() + path, url.origin), {
      headers,
      credentials: request?.credentials ?? init?.credentials ?? 'same-origin',
      signal,
    })
  const signal = init?.signal ?? request?.signal
  const noteId =
    isRead && isOwnServer && url.searchParams.get('slim') !== '1' ? matchSegment(url, /\/api\/notes\/([^/]+)$/) : null
  const shareToken = isRead && isOwnServer ? matchSegment(url, /\/api\/shared\/([^/]+)\/content$/) : null
  let refreshed: Promise<void> | undefined
  if (noteId) {
    const path = `/attachments/access/urls?noteId=${encodeURIComponent(noteId)}`
    refreshed = loadUrls(path, pickHeaders(request, init), signal).catch(logFailure)
    // By then, the user may have signed in again.
    keepRenewed(noteId, () => loadSignedAttachmentUrls(noteId))
  } else if (shareToken) {
    const headers = pickHeaders(request, init)
    if (!headers.has('X-Share-Session')) headers.set('X-Share-Session', getShareSessionId())
    const path = `/attachments/share-access?token=${encodeURIComponent(shareToken)}`
    await loadUrls(path, headers, signal).catch(logFailure)
    keepRenewed(shareToken, () => loadUrls(path, headers))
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

async function loadSignedUrls(next: typeof fetch, address: URL, init: RequestInit): Promise<void> {
  learnAttachmentOrigin(address)
  const response = await next(address.href, { ...init, method: 'GET', cache: 'no-store' })
  if (!response.ok) return
  const { urls } = (await response.json()) as { urls?: Record<string, string> }
  registerSignedAttachmentUrls(urls, address)
}

/** A note opens without signed URLs, too. */
const logFailure = (error: unknown) => console.warn('[attachment-access] failed to refresh signed URLs', error)

function keepRenewed(key: string, loadUrls: () => Promise<void>): void {
  recentNotes.delete(key)
  recentNotes.set(key, { loadedAt: Date.now(), loadUrls })
  const [oldest] = recentNotes.keys()
  if (recentNotes.size > maxRenewedNotes && oldest) recentNotes.delete(oldest)
}

/** Notes may stay open for days: images that the user scrolls to then need new URLs. */
function renewSignedUrls(): Promise<void> | null {
  const expiring = [...recentNotes].filter(([, { loadedAt }]) => Date.now() - loadedAt > renewalAge)
  if (expiring.length > 0) {
    renewal ??= reloadUrls(expiring.reverse()).finally(() => {
      renewal = null
    })
  }
  return renewal
}

async function reloadUrls(notes: readonly [key: string, note: RecentNote][]): Promise<void> {
  for (const [key, note] of notes) {
    try {
      await note.loadUrls()
      note.loadedAt = Date.now()
    } catch (error) {
      logFailure(error)
      // The others are tried again at the next tick, too.
      if (classifyFailure(error) !== 'rejected') return
      recentNotes.delete(key)
    }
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
