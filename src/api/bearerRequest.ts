import { callServer } from './callServer'
import { getBaseUrl } from './serverAddress'

interface BearerAnswer {
  ok: boolean
  status: number
  /** The parsed body; absent when it is no JSON. */
  data?: unknown
}

const requestTimeout = 30_000

/**
 * A write that has waited, sent as it was kept: one plain request with the session's token, no offline queue, no forced
 * sign-out. Fails only when no answer comes, with an `AbortError` when the time runs out.
 */
export function bearerRequest(path: string, method = 'GET', body?: unknown): Promise<BearerAnswer> {
  const call = {
    method,
    headers: { 'Content-Type': 'application/json' },
    body: body == null ? undefined : JSON.stringify(body),
    timeout: requestTimeout,
    isSentAgain: true,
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
