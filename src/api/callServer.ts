import { getAuthToken } from './session'

/** Everything but the headers, which are a plain record. */
export interface ServerRequest extends Omit<RequestInit, 'headers'> {
  headers?: Record<string, string>
}

export interface ServerCall extends ServerRequest {
  /** Whose rights count: the signed-in user's, unless another token is given. `null`: nobody's. */
  token?: string | null
  /** Milliseconds until the answer has to be read. A call that takes longer fails with an `AbortError`. */
  timeout?: number
  /** For those who need more than the page's `fetch`. */
  send?(address: string, request: ServerRequest): Promise<Response>
}

/**
 * Every request to our server. The presets (`apiRequest`, `requestJson`, `directRequest` …) say what it carries, how long
 * it may take and what a failing answer means. `read` takes in the answer within the time limit, which it can start over.
 */
export async function callServer<T>(
  address: string,
  { token = getAuthToken(), timeout, send = fetch, headers, signal, ...request }: ServerCall,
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
  try {
    const ownHeaders = { ...(token && { Authorization: `Bearer ${token}` }), ...timeZoneHeader(), ...headers }
    const response = await send(address, { ...request, headers: ownHeaders, signal: controller.signal })
    return await read(response, startOver)
  } finally {
    clearTimeout(timer)
    signal?.removeEventListener('abort', abort)
  }
}

/** Days and task times are the device's. Asked each time, since devices travel. */
function timeZoneHeader(): Record<string, string> {
  const zone = Intl.DateTimeFormat().resolvedOptions().timeZone
  return zone ? { 'X-Time-Zone': zone } : {}
}

export function isAbort(error: unknown): boolean {
  const { name, code } = (error ?? {}) as { name?: unknown; code?: unknown }
  return name === 'AbortError' || code === 'ABORT_ERR'
}
