const sessionKey = 'sorna-share-session-v1'

let unstoredId: string | null = null

/** Tells the guests of a share link apart: one random id per tab. */
export function getShareSessionId(): string {
  try {
    const stored = sessionStorage.getItem(sessionKey)
    if (stored) return stored
    const id = newSessionId()
    sessionStorage.setItem(sessionKey, id)
    return id
  } catch {
    unstoredId ??= newSessionId()
    return unstoredId
  }
}

function newSessionId(): string {
  if (typeof crypto.randomUUID === 'function') return crypto.randomUUID()
  const digits = () => Math.random().toString(36).slice(2)
  return `${Date.now().toString(36)}-${digits()}-${digits()}`
}

export function shareSessionHeaders(headers?: HeadersInit): Headers {
  const result = new Headers(headers)
  result.set('X-Share-Session', getShareSessionId())
  return result
}
