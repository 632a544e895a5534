import { t } from '@/i18n'
import { apiErrorFrom, INTERNAL_NOTE_TYPE } from './request'
import { getBaseUrl } from './serverAddress'
import { getAuthToken } from './session'

const CONFIRMATION_LIMIT = 30_000

export const isAbort = (error: unknown) => {
  const { name, code } = (error ?? {}) as { name?: unknown; code?: unknown }
  return name === 'AbortError' || code === 'ABORT_ERR'
}

/** Nothing for an empty body; text that is not JSON stays text. */
export function parseBody(text: string): unknown {
  if (!text) return undefined
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}

export interface PlainRequestInit extends Omit<RequestInit, 'headers'> {
  headers?: Record<string, string>
}

/**
 * A JSON request that reaches the server or fails: never queued, never answered for it, no time limit, no sign-out.
 * A failing answer throws an `ApiError`, a failed network the platform's own error.
 */
export async function requestJson<T>(path: string, init: PlainRequestInit = {}): Promise<T> {
  const token = getAuthToken()
  const headers = {
    'Content-Type': 'application/json',
    Accept: INTERNAL_NOTE_TYPE,
    ...(token && { Authorization: `Bearer ${token}` }),
    ...init.headers,
  }
  const response = await fetch(getBaseUrl() + path, { ...init, headers })
  const body = parseBody(await response.text())
  if (!response.ok) throw apiErrorFrom(response.status, body, `HTTP ${response.status}`)
  return body as T
}

/** `requestJson` for writes that must be known to have arrived, within 30 seconds. */
export async function confirmedRequest<T>(path: string, init: PlainRequestInit = {}): Promise<T> {
  const controller = new AbortController()
  const timer = setTimeout(() => controller.abort(), CONFIRMATION_LIMIT)
  try {
    return await requestJson<T>(path, { ...init, signal: controller.signal })
  } catch (error) {
    throw isAbort(error) ? new Error(t('fixed.api.notConfirmed')) : error
  } finally {
    clearTimeout(timer)
  }
}
