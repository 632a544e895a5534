import { t } from '@/i18n'
import { callServer, isAbort, type ServerCall, type ServerRequest } from './callServer'
import { apiErrorFrom, internalNoteType } from './request'
import { getBaseUrl } from './serverAddress'
import { markUnconfirmed } from './unconfirmedWrites'

const confirmationTimeout = 30_000

/** undefined for an empty body. Text that isn't JSON is returned as it is. */
export function parseBody(text: string): unknown {
  if (!text) return undefined
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}

/** No offline queue, forced sign-out or time limit. Throws an `ApiError`, or without a response the browser's error. */
export function requestJson<T>(path: string, { headers, ...call }: ServerCall = {}): Promise<T> {
  const ownHeaders = { 'Content-Type': 'application/json', Accept: internalNoteType, ...headers }
  return callServer(getBaseUrl() + path, { ...call, headers: ownHeaders }, async (response) => {
    const body = parseBody(await response.text())
    if (!response.ok) throw apiErrorFrom(response.status, body, `HTTP ${response.status}`)
    return body as T
  })
}

/** `requestJson` for notes whose local copy is deleted once the server has stored them. Fails after 30 seconds. */
export async function confirmedRequest<T>(path: string, call: ServerRequest): Promise<T> {
  try {
    return await requestJson<T>(path, { ...call, timeout: confirmationTimeout, isRetriedByCaller: true })
  } catch (error) {
    throw isAbort(error) ? markUnconfirmed(new Error(t('api.notConfirmed'))) : error
  }
}
