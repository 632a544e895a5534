/*
 * Lets callers use the phone's native HTTP client as if it were `fetch`. `nativeHttpRequest` turns
 * the headers and body into plain values, sends them under a time limit, and builds a `Response`
 * from the answer. `shouldTryNativeHttpFallback` judges from an error and a method whether a
 * failed request may be repeated this way.
 */
import { type NativeHttpRequest, sendNativeHttp } from '@/platform/nativeHttp'

/** Whether the native HTTP client repeats a request that failed in the web view: only reads, never writes. */
export function shouldTryNativeHttpFallback(error: unknown, method = 'GET'): boolean {
  if (!['GET', 'HEAD'].includes(method.toUpperCase())) return false
  const { name, message } = (error ?? {}) as { name?: unknown; message?: unknown }
  // An abort counts as well, since the error doesn't tell who caused it.
  if (name === 'TypeError' || name === 'NetworkError' || name === 'AbortError') return true
  return /failed to fetch|network\s*error|load failed|timeout|cors|aborted/i.test(String(message || error))
}

/** Sends a request by the phone's native HTTP client and returns a `Response`, as `fetch` does. */
export async function nativeHttpRequest(
  url: string,
  { timeout, signal, ...options }: RequestInit & { timeout: number },
  responseType: NativeHttpRequest['responseType'] = 'json',
): Promise<Response> {
  const method = (options.method ?? 'GET').toUpperCase()
  const request = {
    url,
    method,
    headers: plainHeaders(options.headers),
    data: nativeBody(options.body),
    responseType,
  }
  const answer = await withTimeout(timeout, signal, () => sendNativeHttp(request))
  const status = Number(answer.status)
  // The negated range also refuses NaN, from a status that is no number. `Response` itself would
  // throw outside 200 to 599.
  if (!(status >= 200 && status <= 599)) throw new Error(`Native HTTP returned invalid status: ${answer.status}`)
  const headers = new Headers(plainHeaders(answer.headers))
  const text = bodyText(answer.data)
  if (text && !headers.has('content-type')) headers.set('content-type', 'application/json')
  // `Response` throws if one of these statuses comes with a body, even an empty string.
  const isBodyless = method === 'HEAD' || status === 204 || status === 205 || status === 304
  return new Response(isBodyless ? null : text, { status, headers, statusText: String(status) })
}

/** Adds a time limit and an abort signal, which the native client doesn't support. */
function withTimeout<T>(timeout: number, signal: AbortSignal | null | undefined, send: () => Promise<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    // A promise settles only once, so an answer after an abort or a timeout is ignored. The native
    // request itself isn't cancelled.
    const abort = () => reject(new DOMException('The request was aborted', 'AbortError'))
    if (signal?.aborted) {
      abort()
      return
    }
    const onTimeout = () => reject(new DOMException('Native HTTP request timed out', 'TimeoutError'))
    const timer = setTimeout(onTimeout, timeout)
    signal?.addEventListener('abort', abort, { once: true })
    function settle(): void {
      clearTimeout(timer)
      // Otherwise a signal shared by many requests would collect their listeners.
      signal?.removeEventListener('abort', abort)
    }
    send().then(resolve, reject).finally(settle)
  })
}

function plainHeaders(headers: HeadersInit | undefined): Record<string, string> {
  if (headers instanceof Headers) return Object.fromEntries(headers)
  const pairs: [string, unknown][] = Array.isArray(headers)
    ? headers.map(([name, value]) => [name ?? '', value])
    : Object.entries(headers ?? {})
  // Entries without a value are dropped, since `String` would send them as "null" or "undefined".
  return Object.fromEntries(pairs.filter(([, value]) => value != null).map(([name, value]) => [name, String(value)]))
}

/**
 * The client may have parsed JSON already. It is serialized again, so that the `json()` of the
 * response works.
 */
function bodyText(data: unknown): string {
  if (data === undefined || data === null) return ''
  return typeof data === 'string' ? data : JSON.stringify(data)
}

/**
 * Parses JSON text, so '{"a":1}' is passed as an object. Text that isn't JSON, and bodies of other
 * types, stay as they are.
 */
function nativeBody(body: unknown): unknown {
  if (typeof body !== 'string' || body === '') return body ?? undefined
  try {
    return JSON.parse(body)
  } catch {
    return body
  }
}
