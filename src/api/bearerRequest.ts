import { callServer } from './callServer'
import { getBaseUrl } from './serverAddress'

interface BearerAnswer {
  ok: boolean
  status: number
  /** The parsed body. undefined if it isn't JSON. */
  data?: unknown
}

const requestTimeout = 30_000

/**
 * Sends a queued write with the session's token, without the offline queue or a forced sign-out. Throws only if no
 * response comes; after a timeout, an `AbortError`.
 */
export function bearerRequest(path: string, method = 'GET', body?: unknown): Promise<BearerAnswer> {
  const call = {
    method,
    headers: { 'Content-Type': 'application/json' },
    body: body == null ? undefined : JSON.stringify(body),
    timeout: requestTimeout,
    isRetriedByCaller: true,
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
