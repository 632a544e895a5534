import { bearerHeaders } from '@/api/routeHelpers'
import { getBaseUrl } from '@/api/serverAddress'

export interface BearerAnswer {
  ok: boolean
  status: number
  /** The parsed body; absent when it is no JSON. */
  data?: unknown
}

const TIME_LIMIT_MS = 30_000

/**
 * One plain request with the session's token: no offline queue, no forced sign-out. Fails only when no answer comes, with
 * an `AbortError` when the time runs out.
 */
export async function bearerRequest(path: string, method = 'GET', body?: unknown): Promise<BearerAnswer> {
  const controller = new AbortController()
  const timer = setTimeout(() => controller.abort(), TIME_LIMIT_MS)
  try {
    const response = await fetch(getBaseUrl() + path, {
      method,
      headers: { 'Content-Type': 'application/json', ...bearerHeaders() },
      body: body == null ? undefined : JSON.stringify(body),
      signal: controller.signal,
    })
    const text = await response.text()
    return { ok: response.ok, status: response.status, data: parse(text) }
  } finally {
    clearTimeout(timer)
  }
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
