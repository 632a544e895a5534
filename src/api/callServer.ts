import { t } from '@/i18n'
import { isServerOffline } from '@/lib/serverOffline'
import { wait } from '@/lib/wait'
import { takeIdempotencyKey } from './idempotencyKeys'
import { realtimeClient } from './realtime'
import { getAuthToken } from './session'
import { isMarkedUnconfirmed, markUnconfirmed, notifyUnconfirmedWrite } from './unconfirmedWrites'

/** Without an answer for so long, a question may lie on a dead connection. */
const longSilence = 5000
/** What comes as soon as the server is back need not be asked for again. */
const lastAnswersDelay = 1000
/** For a question to a server that is away: it may be back since the page last looked. */
const lastPatience = 3000
/** For what this device keeps anyway: its writer waits to see it. */
const keptPatience = 500
/** Between the tries of what got no answer, as the line had broken. */
const pausesOnBadLine = [0, 500, 1000, 2000]
/** A large file doesn't go out so often, and whoever sends until there is an answer has pauses of their own. */
const onceMore = [0]
/** What has no answer so far, and since when. */
const waiting = new Map<AbortController, number>()
let answeredAt = 0
const zoneAge = 60_000
let zone = ''
let zoneReadAt = Number.NEGATIVE_INFINITY

/** Everything but the headers, which are a plain record. */
export interface ServerRequest extends Omit<RequestInit, 'headers'> {
  headers?: Record<string, string>
}

export interface ServerCall extends ServerRequest {
  /** Whose rights count: the signed-in user's, unless another token is given. `null`: nobody's. */
  token?: string | null
  /** Milliseconds until the answer has to be read. A call that takes longer fails with an `AbortError`. */
  timeout?: number
  /**
   * Of a write: the device keeps it until an answer comes, and the server does it once, however often it is sent. It fails
   * like a question while the server is away. Any other may have arrived, and would be called failed and be done twice.
   */
  isKept?: boolean
  /** Of a write that is sent until an answer comes: this try ends nothing. */
  isSentAgain?: boolean
  /** For those who need more than the page's `fetch`. */
  send?(address: string, request: ServerRequest): Promise<Response>
}

/**
 * Every request to our server. The presets (`apiRequest`, `requestJson`, `directRequest` …) say what it carries, how long
 * it may take and what a failing answer means. `read` takes in the answer within the time limit, which it can start over.
 */
export async function callServer<T>(
  address: string,
  {
    token = getAuthToken(),
    timeout,
    isKept = false,
    isSentAgain = isKept,
    send = fetch,
    headers,
    signal,
    ...request
  }: ServerCall,
  read: (response: Response, startOver: () => void) => T | Promise<T>,
): Promise<T> {
  const controller = new AbortController()
  const abort = () => controller.abort()
  if (signal?.aborted) abort()
  else signal?.addEventListener('abort', abort, { once: true })
  let timer: ReturnType<typeof setTimeout> | undefined
  function startOver(): void {
    clearTimeout(timer)
    if (timeout) timer = setTimeout(abort, timeout)
  }
  startOver()
  const method = request.method?.toUpperCase() ?? 'GET'
  const isRead = ['GET', 'HEAD'].includes(method)
  const once = method === 'POST' ? takeIdempotencyKey(`${address} ${token}`, request.body) : undefined
  /** A refusal is an answer, but not a proxy's that gave up waiting: it says nothing of what the server has done. */
  let isAnswered = false
  try {
    const ownHeaders = {
      ...(token && { Authorization: `Bearer ${token}` }),
      ...(once && { 'X-Request-Key': once.key }),
      ...timeZoneHeader(),
      // They may bring a key of their own (`newIdempotencyKey`).
      ...headers,
    }
    const ask = (signal: AbortSignal) => send(address, { ...request, headers: ownHeaders, signal })
    const response = await (isRead || isKept
      ? askUntilAnswered(ask, controller.signal, isRead, request.body instanceof FormData)
      : once
        ? askByKey(ask, controller.signal, isText(request.body) && !isSentAgain ? pausesOnBadLine : onceMore)
        : ask(controller.signal))
    isAnswered = response.status >= 400 && response.status < 500
    const answer = await read(response, startOver)
    isAnswered ||= response.ok
    return answer
  } catch (error) {
    if (signal?.aborted) throw error
    const failure = isRead ? undefined : unclearFailure(error, isKept)
    if (!failure) throw toReadableError(error)
    if (!isSentAgain) notifyUnconfirmedWrite()
    throw failure
  } finally {
    once?.end(isAnswered)
    clearTimeout(timer)
    signal?.removeEventListener('abort', abort)
  }
}

const isText = (body: unknown) => typeof (body ?? '') === 'string'

/** The line broke, and with it perhaps an answer: the server knows the request by its key. */
async function askByKey(
  ask: (signal: AbortSignal) => Promise<Response>,
  signal: AbortSignal,
  pauses: readonly number[],
): Promise<Response> {
  for (const pause of pauses) {
    try {
      return await ask(signal)
    } catch (error) {
      if (signal.aborted || isServerOffline.get() || navigator.onLine === false) throw error
    }
    if (pause > 0) await wait(pause)
  }
  return ask(signal)
}

/** Of a write that may have arrived all the same. */
function unclearFailure(error: unknown, isKept: boolean): Error | undefined {
  if (isAbort(error)) return markUnconfirmed(new DOMException(t('api.notConfirmed'), 'AbortError'))
  const hasLeft = error instanceof TypeError && !isKept && navigator.onLine !== false
  return hasLeft ? markUnconfirmed(new TypeError(t('api.lineBroke'), { cause: error })) : undefined
}

/**
 * Browsers hold few connections to a server. If it falls silent on all of them, nobody hears of its return but the live line,
 * which has one of its own: then what still waits is asked again. Once the page says that the server is away, questions
 * that it leaves open fail like those that it refuses, and the next page finds a connection for its code.
 */
async function askUntilAnswered(
  ask: (signal: AbortSignal) => Promise<Response>,
  signal: AbortSignal,
  isRead: boolean,
  isUpload: boolean,
): Promise<Response> {
  const attempt = new AbortController()
  const abort = () => attempt.abort()
  signal.addEventListener('abort', abort, { once: true })
  if (signal.aborted) abort()
  const askedAt = Date.now()
  waiting.set(attempt, askedAt)
  let isOld = false
  let isInVain = false
  let timer: ReturnType<typeof setTimeout> | undefined
  const stop = realtimeClient.on('open', () => {
    if (!isRead || Date.now() - askedAt < longSilence) return
    isOld = true
    timer = setTimeout(abort, lastAnswersDelay)
  })
  // On a slow line, an upload itself may keep the page from hearing the server.
  const patience = isRead ? lastPatience : isUpload ? null : keptPatience
  const stopHoping = whileServerGone(() => {
    isInVain = true
    abort()
  }, patience)
  try {
    const response = await ask(attempt.signal)
    answeredAt = Date.now()
    return response
  } catch (error) {
    if (isInVain && !signal.aborted) throw new TypeError('no answer')
    if (!isOld || signal.aborted) throw error
  } finally {
    waiting.delete(attempt)
    clearTimeout(timer)
    stop()
    stopHoping()
  }
  return askUntilAnswered(ask, signal, isRead, isUpload)
}

/** Calls `giveUp` after a while during which the page says that the server is away, unless it is ended before. */
function whileServerGone(giveUp: () => void, patience: number | null): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const askedAt = Date.now()
  function follow(): void {
    clearTimeout(timer)
    if (isServerOffline.get() && patience !== null) timer = setTimeout(giveUp, askedAt + patience - Date.now())
  }
  const stop = isServerOffline.subscribe(follow)
  follow()
  return () => {
    clearTimeout(timer)
    stop()
  }
}

/** For how long the server has left unanswered whatever it was asked, in milliseconds. */
export function getUnansweredDuration(): number {
  const now = Date.now()
  return now - Math.max(answeredAt, Math.min(now, ...waiting.values()))
}

/** Days and task times are the device's. Devices travel, but asking them takes as long as all else that a request needs. */
function timeZoneHeader(): Record<string, string> {
  const now = Date.now()
  if (Math.abs(now - zoneReadAt) > zoneAge) {
    zone = Intl.DateTimeFormat().resolvedOptions().timeZone
    zoneReadAt = now
  }
  return zone ? { 'X-Time-Zone': zone } : {}
}

/**
 * What browsers say of a broken line ("Failed to fetch"), or of a web page in place of an answer, tells people nothing. The
 * type stays: callers go by it.
 */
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
