import { callServer } from './callServer'
import { getBaseUrl } from './serverAddress'

interface BearerAnswer {
  ok: boolean
  status: number
  /** The parsed body. undefined if it isn't JSON. */
  data?: unknown
}

const requestTimeout = 30_000

/** For the offline queue: no forced sign-out. Throws only without a response; after a timeout, an `AbortError`. */
export function bearerRequest(path: string, method = 'GET', body?: unknown): Promise<BearerAnswer> {
  const call = {
    method,
    headers: { 'Content-Type': 'application/json' },
    body: body == null ? undefined : JSON.stringify(body),
    timeout: requestTimeout,
    isRetriedByCaller: true,
    isFromQueue: true,
  }
  return callServer(getBaseUrl() + path, call, async (response) => {
    const { ok, status } = response
    return { ok, status, data: parse(await response.text()) }
  })
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
