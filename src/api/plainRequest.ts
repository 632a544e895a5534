import { t } from '@/i18n'
import { callServer, isAbort, type ServerCall, type ServerRequest } from './callServer'
import { apiErrorFrom, internalNoteType } from './request'
import { getBaseUrl } from './serverAddress'
import { markUnconfirmed } from './unconfirmedWrites'

const maxConfirmation = 30_000

/** Nothing for an empty body; text that is not JSON stays text. */
export function parseBody(text: string): unknown {
  if (!text) return undefined
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}

/**
 * A JSON request that reaches the server or fails: never queued, never answered for it, no sign-out, and no time limit
 * unless one is given. A failing answer throws an `ApiError`, a failed network the platform's own error.
 */
export function requestJson<T>(path: string, { headers, ...call }: ServerCall = {}): Promise<T> {
  const ownHeaders = { 'Content-Type': 'application/json', Accept: internalNoteType, ...headers }
  return callServer(getBaseUrl() + path, { ...call, headers: ownHeaders }, async (response) => {
    const body = parseBody(await response.text())
    if (!response.ok) throw apiErrorFrom(response.status, body, `HTTP ${response.status}`)
    return body as T
  })
}

/** `requestJson` for notes that must be known to have arrived, within 30 seconds: their words are kept until then. */
export async function confirmedRequest<T>(path: string, call: ServerRequest): Promise<T> {
  try {
    return await requestJson<T>(path, { ...call, timeout: maxConfirmation, isSentAgain: true })
  } catch (error) {
    throw isAbort(error) ? markUnconfirmed(new Error(t('api.notConfirmed'))) : error
  }
}
