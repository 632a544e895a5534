import { t } from '@/i18n'
import { callServer, isAbort, type ServerRequest, toReadableError } from './callServer'
import { classifyFailure } from './failures'
import { broadcastLogout } from './logout'
import { nativeHttpRequest, shouldTryNativeHttpFallback } from './nativeHttp'
import { optimisticOfflineWrite, pruneQueueAfterWrite } from './offlineWrites'
import { watchResponseProgress } from './responseProgress'
import { getBaseUrl, isNativeMobileShell } from './serverAddress'
import { apiServices } from './services'
import { getAuthToken, getCurrentWorkspace, isSessionOver, isTokenLost } from './session'

export const internalNoteType = 'application/vnd.sorna.internal-note+json'
/** Bodies with an own idempotency key or write stamp. Typed text can't match, since its quotes are escaped. */
const idempotencyKeyPattern = /"(clientKey|\w*[sS]tep)":"/
/** The server that has accepted the `X-Connection-Id` header: later failures with this header are network failures. */
let connectionIdServer: string | null = null

export class ApiError extends Error {
  override readonly name = 'ApiError'
  status: number
  code?: string
  /** The server's version of a note, on a version conflict. */
  currentVersion?: number
  /** The server's sub-documents, if those of the client are outdated. */
  manifest?: Record<string, unknown>

  constructor(message: string, fields: Pick<ApiError, 'status' | 'code' | 'currentVersion' | 'manifest'>) {
    super(message)
    this.status = fields.status
    this.code = fields.code
    this.currentVersion = fields.currentVersion
    this.manifest = fields.manifest
  }
}

/** Builds the error from the body of a failed response. `fallback` is the message if the body has no `error`. */
export function apiErrorFrom(status: number, body: unknown, fallback = `Request failed: ${status}`): ApiError {
  const { error, code, currentVersion, manifest } = asRecord(body)
  // Our server always gives a reason: a bare 413 comes from a proxy.
  const defaultMessage = status === 413 ? t('api.proxyLimit') : fallback
  return new ApiError(typeof error === 'string' && error ? error : defaultMessage, {
    status,
    code: typeof code === 'string' ? code : undefined,
    currentVersion: typeof currentVersion === 'number' ? currentVersion : undefined,
    manifest: manifest && typeof manifest === 'object' ? asRecord(manifest) : undefined,
  })
}

function asRecord(value: unknown): Record<string, unknown> {
  return value && typeof value === 'object' && !Array.isArray(value) ? (value as Record<string, unknown>) : {}
}

declare global {
  interface Window {
    /** The id of the open realtime connection. The server sends it back with every change made under it. */
    __sornaGetConnectionId?(): string | null | undefined
  }
}

interface ApiRequestOptions extends Omit<RequestInit, 'body' | 'headers'> {
  /** JSON text. */
  body?: string
  headers?: Record<string, string>
  /** Token from `withSudo`, for actions that require the password. */
  sudoToken?: string
  /** Never queue this request while the server is offline. */
  _skipOfflineQueue?: boolean
  /** See `ServerCall`. */
  isRetriedByCaller?: boolean
}

/** Sends a JSON request and returns the parsed response. Note writes are queued while the server is offline. */
export async function apiRequest<T>(
  path: string,
  { headers: ownHeaders, sudoToken, _skipOfflineQueue, ...init }: ApiRequestOptions = {},
): Promise<T> {
  const token = getAuthToken()
  const workspaceId = getCurrentWorkspace()
  const url = getBaseUrl() + path
  const method = (init.method ?? 'GET').toUpperCase()

  const mayQueue = (error: unknown) => !_skipOfflineQueue && !!apiServices().shouldQueueOffline?.(path, method, error)

  function queueOrThrow(error: unknown, reason = error): T {
    const answer = mayQueue(reason) ? optimisticOfflineWrite(path, method, init.body, workspaceId, error) : null
    if (!answer) throw toReadableError(error)
    return answer as T
  }

  // The queue recognizes network failures by their type, not by these messages.
  const offline = new TypeError('offline')
  if (navigator.onLine === false && mayQueue(offline)) return queueOrThrow(offline)

  const headers: Record<string, string> = {
    'Content-Type': 'application/json',
    Accept: internalNoteType,
    ...(sudoToken && { 'X-Sudo-Token': sudoToken }),
    ...ownHeaders,
  }

  async function send(address: string, { signal, ...request }: ServerRequest): Promise<Response> {
    try {
      return await sendWithConnectionId(address, { ...request, signal })
    } catch (error) {
      if (init.signal?.aborted) throw error
      // The native HTTP client gets the full time limit again.
      return sendNatively(address, path, { ...request, method, signal: init.signal }, error)
    }
  }

  const canQueue = mayQueue(offline)
  const isStoredLocally = canQueue || idempotencyKeyPattern.test(init.body ?? '')
  let answer: T
  try {
    answer = await callServer(
      url,
      { ...init, headers, token, timeout: timeoutOf(method), isStoredLocally, send },
      async (response, restartTimeout) => {
        // Every received chunk restarts the time limit: long responses may take longer, stalled ones are aborted.
        restartTimeout()
        const watchedResponse = watchResponseProgress(response, restartTimeout)
        if (response.status === 401 || response.status === 403) await endSessionWhenRefused(watchedResponse, token)
        if (!response.ok) throw apiErrorFrom(response.status, await readJson(watchedResponse))
        return (await parseJsonStrict(watchedResponse, url)) as T
      },
    )
  } catch (error) {
    if (isAbort(error) && init.signal?.aborted) throw error
    if (!(error instanceof ApiError)) {
      // A network failure, a connection lost within the response, or a response from something other than our server.
      return queueOrThrow(error, new TypeError('no answer'))
    }
    // Only changes of a new note are queued after a refusal, because the server doesn't know the note yet.
    if (classifyFailure(error) === 'rejected' && !mayQueue(error)) throw error
    return queueOrThrow(error)
  }
  pruneQueueAfterWrite(path, method, answer)
  return answer
}

function timeoutOf(method = 'GET'): number {
  if (method !== 'GET' && method !== 'HEAD') return 30_000
  return isNativeMobileShell() ? 20_000 : 60_000
}

/** Older proxies refuse the connection id. If a request only succeeds without it, it is left out until a reload. */
async function sendWithConnectionId(url: string, request: ServerRequest): Promise<Response> {
  const connectionId = readConnectionId()
  if (!connectionId) return fetch(url, request)
  const send = () => fetch(url, { ...request, headers: { 'X-Connection-Id': connectionId, ...request.headers } })
  const server = getBaseUrl()
  try {
    const response = await send()
    connectionIdServer = server
    return response
  } catch (error) {
    if (request.signal?.aborted) throw error
    if (server === connectionIdServer) {
      // The server may have received the first attempt: POST and PATCH must not run twice.
      if (['POST', 'PATCH'].includes(request.method?.toUpperCase() ?? '')) throw error
      return send()
    }
  }
  const response = await fetch(url, request)
  console.warn(
    '[api] retry without X-Connection-Id succeeded — backend CORS likely missing this header in allowHeaders. Disabling injection for this session.',
  )
  window.__sornaGetConnectionId = () => null
  return response
}

export function readConnectionId(): string | null {
  try {
    return window.__sornaGetConnectionId?.() || null
  } catch {
    return null // the server then only treats this page's change as a remote one
  }
}

/** Repeats a failed request by the phone's native HTTP client. Throws `cause` if that isn't possible or fails, too. */
async function sendNatively(url: string, path: string, init: ServerRequest, cause: unknown): Promise<Response> {
  const { method } = init
  if (!isNativeMobileShell() || !shouldTryNativeHttpFallback(cause, method)) throw cause
  const failed = cause as Error
  try {
    const response = await nativeHttpRequest(url, { ...init, timeout: timeoutOf(method) })
    const details = { method, url: path, errorName: failed.name, errorMessage: failed.message }
    console.warn('[api] fetch failed; the native HTTP fallback serves this Android request', details)
    return response
  } catch (error) {
    const { name: nativeErrorName, message: nativeErrorMessage } = error as Error
    const details = { method, url: path, fetchErrorName: failed.name, nativeErrorName, nativeErrorMessage }
    console.warn('[api] the native HTTP fallback failed', details)
    throw cause
  }
}

/** Signs out if the server has ended the session. Throws for every 401. */
async function endSessionWhenRefused(response: Response, sentToken: string | null): Promise<void> {
  const body = await readJson(response.clone())
  // Captive portals and proxies may refuse every request: only our server can end the session.
  if (!body) throw new Error(`Refused by something else than the server (status=${response.status})`)
  const error = apiErrorFrom(response.status, body, t('api.unauthorized'))
  // The response may belong to an earlier token, while the user has signed in again.
  const isCurrent = sentToken ? sentToken === getAuthToken() : isTokenLost()
  if (isSessionOver(error) && isCurrent && !isSharePage()) {
    await broadcastLogout('session_revoked')
    location.reload()
    throw error
  }
  if (error.status === 401) throw error
}

/** On share pages, a refusal concerns the guest's access, not the session of the signed-in user. */
const isSharePage = () => /^\/(notebook-)?share\//.test(location.pathname)

async function readJson(response: Response): Promise<unknown> {
  try {
    return await response.json()
  } catch {
    return null
  }
}

/** Throws if a successful response isn't JSON, such as a proxy's web page with status 200. */
async function parseJsonStrict(response: Response, url: string): Promise<unknown> {
  const type = response.headers.get('content-type') ?? ''
  const text = await response.text()
  const preview = text.slice(0, 200).replace(/\s+/g, ' ').trim()
  if (!/json/i.test(type) && !/^\s*[[{]/.test(text)) {
    throw new Error(
      `Expected JSON from ${url} but got ${type || 'unknown'} (status=${response.status}). Body[0..200]: ${preview}`,
    )
  }
  try {
    return JSON.parse(text)
  } catch {
    throw new Error(`Invalid JSON from ${url} (status=${response.status}, ct=${type}). Body[0..200]: ${preview}`)
  }
}
