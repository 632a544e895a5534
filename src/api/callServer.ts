import { t } from '@/i18n'
import { isServerOffline } from '@/lib/serverOffline'
import { getTimeZone } from '@/lib/timeZone'
import { wait } from '@/lib/wait'
import { takeIdempotencyKey } from './idempotencyKeys'
import { realtimeClient } from './realtime'
import { apiServices } from './services'
import { getAuthToken } from './session'
import { isMarkedUnconfirmed, markUnconfirmed, notifyUnconfirmedWrite } from './unconfirmedWrites'

/** Milliseconds without a response after which a read may be stuck on a dead connection. */
const minStuckDuration = 5000
/** Milliseconds after a reconnect until stuck reads are sent again, unless their responses arrive by then. */
const resendDelay = 1000
/** Milliseconds that a read waits while the server counts as offline: it may be back already. */
const offlineReadTimeout = 3000
/** The same for writes that are stored on this device, where the user waits to see the result. */
const offlineWriteTimeout = 500
/** Milliseconds between the attempts of a POST whose connection broke. */
const networkRetryDelays = [0, 500, 1000, 2000]
/** For uploads, which are large, and for callers that retry by themselves. */
const singleRetry = [0]
/** Open requests, with the time when they were sent. */
const openRequests = new Map<AbortController, number>()
let lastResponseAt = 0

export interface ServerRequest extends Omit<RequestInit, 'headers'> {
  headers?: Record<string, string>
}

export interface ServerCall extends ServerRequest {
  /** Default: the signed-in user's. null: none. */
  token?: string | null
  /** Milliseconds until the response must have been read. Then the call fails with an `AbortError`. */
  timeout?: number
  /**
   * For writes that this device stores until they are confirmed: they fail soon while the server is offline. Others
   * wait: the server may have applied them, and after an error the user would repeat them.
   */
  isStoredLocally?: boolean
  /** The caller retries this write until it is confirmed. A failed attempt doesn't trigger `onUnconfirmedWrite`. */
  isRetriedByCaller?: boolean
  /** Sent by the offline queue, which other requests may wait for. */
  isFromQueue?: boolean
  /** Replaces `fetch`, for example to add a fallback. */
  send?(address: string, request: ServerRequest): Promise<Response>
}

/** Prefer `apiRequest`, `requestJson` or `directRequest`. `read` runs within the time limit and may restart it. */
export async function callServer<T>(
  address: string,
  {
    token = getAuthToken(),
    timeout,
    isStoredLocally = false,
    isRetriedByCaller = isStoredLocally,
    isFromQueue = false,
    send = fetch,
    headers,
    signal,
    ...request
  }: ServerCall,
  read: (response: Response, restartTimeout: () => void) => T | Promise<T>,
): Promise<T> {
  const newNotes = isFromQueue ? undefined : apiServices().sendNewNotes?.(address, request.body)
  if (newNotes) await newNotes
  const controller = new AbortController()
  const abort = () => controller.abort()
  if (signal?.aborted) abort()
  else signal?.addEventListener('abort', abort, { once: true })
  let timer: ReturnType<typeof setTimeout> | undefined
  function restartTimeout(): void {
    clearTimeout(timer)
    if (timeout) timer = setTimeout(abort, timeout)
  }
  restartTimeout()
  const method = request.method?.toUpperCase() ?? 'GET'
  const isRead = ['GET', 'HEAD'].includes(method)
  const keyLease = method === 'POST' ? takeIdempotencyKey(`${address} ${token}`, request.body) : undefined
  /** Whether the server has decided about the request. A gateway timeout doesn't tell what the server has done. */
  let isAnswered = false
  try {
    const ownHeaders = {
      ...(token && { Authorization: `Bearer ${token}` }),
      ...(keyLease && { 'X-Request-Key': keyLease.key }),
      ...timeZoneHeader(),
      // May replace the idempotency key (`newIdempotencyKey`).
      ...headers,
    }
    const sendRequest = (signal: AbortSignal) => send(address, { ...request, headers: ownHeaders, signal })
    const response = await (isRead || isStoredLocally
      ? sendUntilAnswered(sendRequest, controller.signal, isRead, request.body instanceof FormData)
      : keyLease
        ? sendWithKey(
            sendRequest,
            controller.signal,
            isText(request.body) && !isRetriedByCaller ? networkRetryDelays : singleRetry,
          )
        : sendRequest(controller.signal))
    isAnswered = response.status >= 400 && response.status < 500
    const answer = await read(response, restartTimeout)
    isAnswered ||= response.ok
    return answer
  } catch (error) {
    if (signal?.aborted) throw error
    const failure = isRead ? undefined : unconfirmedFailure(error, isStoredLocally)
    if (!failure) throw toReadableError(error)
    if (!isRetriedByCaller) notifyUnconfirmedWrite()
    throw failure
  } finally {
    keyLease?.end(isAnswered)
    clearTimeout(timer)
    signal?.removeEventListener('abort', abort)
  }
}

const isText = (body: unknown) => typeof (body ?? '') === 'string'

/** Repeats a POST after network failures. The idempotency key makes sure that the server runs it once. */
async function sendWithKey(
  sendRequest: (signal: AbortSignal) => Promise<Response>,
  signal: AbortSignal,
  retryDelays: readonly number[],
): Promise<Response> {
  for (const retryDelay of retryDelays) {
    try {
      return await sendRequest(signal)
    } catch (error) {
      if (signal.aborted || isServerOffline.get() || navigator.onLine === false) throw error
    }
    if (retryDelay > 0) await wait(retryDelay)
  }
  return sendRequest(signal)
}

/** The error for a write that the server may have applied although no response came. undefined for other failures. */
function unconfirmedFailure(error: unknown, isStoredLocally: boolean): Error | undefined {
  if (isAbort(error)) return markUnconfirmed(new DOMException(t('api.notConfirmed'), 'AbortError'))
  const wasSent = error instanceof TypeError && !isStoredLocally && navigator.onLine !== false
  return wasSent ? markUnconfirmed(new TypeError(t('api.lineBroke'), { cause: error })) : undefined
}

/**
 * Browsers open few connections to a server: if all are dead, only the WebSocket notices that the server is back, and
 * stuck reads are repeated. While the server counts as offline, open requests fail after a few seconds.
 */
async function sendUntilAnswered(
  sendRequest: (signal: AbortSignal) => Promise<Response>,
  signal: AbortSignal,
  isRead: boolean,
  isUpload: boolean,
): Promise<Response> {
  const attempt = new AbortController()
  const abort = () => attempt.abort()
  signal.addEventListener('abort', abort, { once: true })
  if (signal.aborted) abort()
  const sentAt = Date.now()
  openRequests.set(attempt, sentAt)
  let isStuck = false
  let hasGivenUp = false
  let timer: ReturnType<typeof setTimeout> | undefined
  const stop = realtimeClient.on('open', () => {
    if (!isRead || Date.now() - sentAt < minStuckDuration) return
    isStuck = true
    timer = setTimeout(abort, resendDelay)
  })
  // Uploads never give up: on a slow connection, they may themselves make the server appear offline.
  const delay = isRead ? offlineReadTimeout : isUpload ? null : offlineWriteTimeout
  const stopGivingUp = onServerOffline(() => {
    hasGivenUp = true
    abort()
  }, delay)
  try {
    const response = await sendRequest(attempt.signal)
    lastResponseAt = Date.now()
    return response
  } catch (error) {
    if (hasGivenUp && !signal.aborted) throw new TypeError('no answer')
    if (!isStuck || signal.aborted) throw error
  } finally {
    openRequests.delete(attempt)
    clearTimeout(timer)
    stop()
    stopGivingUp()
  }
  return sendUntilAnswered(sendRequest, signal, isRead, isUpload)
}

/** Calls `giveUp` if the server counts as offline after `delay` milliseconds. null: never. Returns a canceller. */
function onServerOffline(giveUp: () => void, delay: number | null): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const startedAt = Date.now()
  function updateTimer(): void {
    clearTimeout(timer)
    if (isServerOffline.get() && delay !== null) timer = setTimeout(giveUp, startedAt + delay - Date.now())
  }
  const stop = isServerOffline.subscribe(updateTimer)
  updateTimer()
  return () => {
    clearTimeout(timer)
    stop()
  }
}

/** Milliseconds without any response, while requests are open. Otherwise 0. */
export function getUnansweredDuration(): number {
  const now = Date.now()
  return now - Math.max(lastResponseAt, Math.min(now, ...openRequests.values()))
}

/** The server uses the device's time zone for days and task times. */
function timeZoneHeader(): Record<string, string> {
  const zone = getTimeZone()
  return zone ? { 'X-Time-Zone': zone } : {}
}

/** Replaces the browser's messages ("Failed to fetch") by readable ones. The error keeps its type. */
export function toReadableError(error: unknown): unknown {
  if (isMarkedUnconfirmed(error)) return error
  const message = t('api.noNetwork')
  if (isAbort(error)) return new DOMException(message, 'AbortError')
  if (error instanceof SyntaxError) return new SyntaxError(t('api.foreignAnswer'), { cause: error })
  return error instanceof TypeError ? new TypeError(message, { cause: error }) : error
}

export function isAbort(error: unknown): boolean {
  const { name, code } = (error ?? {}) as { name?: unknown; code?: unknown }
  return name === 'AbortError' || code === 'ABORT_ERR'
}
