import { randomUuid } from '@/lib/randomUuid'

const sessionKey = 'sorna-share-session-v1'
let idInMemory: string | null = null

/** A random id per tab, by which the server distinguishes the guests of a share link. */
export function getShareSessionId(): string {
  try {
    const stored = sessionStorage.getItem(sessionKey)
    if (stored) return stored
    const id = randomUuid()
    sessionStorage.setItem(sessionKey, id)
    return id
  } catch {
    idInMemory ??= randomUuid()
    return idInMemory
  }
}

export function shareSessionHeaders(headers?: HeadersInit): Headers {
  const result = new Headers(headers)
  result.set('X-Share-Session', getShareSessionId())
  return result
}
