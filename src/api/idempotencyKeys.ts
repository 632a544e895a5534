import { randomUuid } from '@/lib/randomUuid'

/*
 * A response may get lost after the server has done the work. Each POST therefore carries an idempotency key, and the
 * server runs each key once (exceptions: `server/requests/idempotency.ts`). An equal request after an unanswered one
 * reuses its key, whether the page or the user repeats it. After a response, it gets a new key.
 */

interface SentRequest {
  /** Address and token. */
  target: string
  body: unknown
  key: string
  sentAt: number
  /** An equal request with the same key got the response. */
  isAnswered?: boolean
}

const maxAge = 10 * 60_000
const maxUnanswered = 100
let unanswered: SentRequest[] = []
/** An equal request that starts meanwhile shares the key: the user has pressed again because nothing happened. */
let pending: SentRequest[] = []

/** The key for a request that is about to be sent. Call `end` when it has ended. */
export function takeIdempotencyKey(target: string, content: unknown): { key: string; end(isAnswered: boolean): void } {
  const body = toComparable(content)
  unanswered = unanswered.filter(({ sentAt }) => Date.now() - sentAt < maxAge)
  const isSame = (request: SentRequest) => request.target === target && request.body === body
  const repeated = unanswered.find(isSame)
  if (repeated) unanswered.splice(unanswered.indexOf(repeated), 1)
  // Forms are uploads: a photo that is dropped twice should appear twice.
  const equalPending = content instanceof FormData ? undefined : pending.find(isSame)
  const key = (repeated ?? equalPending)?.key ?? randomUuid()
  const current: SentRequest = { target, body, key, sentAt: Date.now() }
  pending.push(current)
  function end(isAnswered: boolean): void {
    pending = pending.filter((request) => request !== current)
    if (isAnswered) {
      for (const request of pending) request.isAnswered ||= request.key === key
    } else if (!current.isAnswered) {
      unanswered = [...unanswered.filter((request) => request.key !== key), { ...current, sentAt: Date.now() }].slice(
        -maxUnanswered,
      )
    }
  }
  return { key, end }
}

/**
 * Headers for a POST that acts on the current state, such as a backup. Only the resends of this one call share the key:
 * the next call runs again, even if this one got no response.
 */
export const newIdempotencyKey = () => ({ 'X-Request-Key': randomUuid() })

/** Forms are compared by their fields and files, since each attempt creates a new one. */
function toComparable(body: unknown): unknown {
  if (!(body instanceof FormData)) return body ?? ''
  return JSON.stringify(
    [...body].map(([name, value]) =>
      typeof value === 'string' ? [name, value] : [name, value.name, value.size, value.type, value.lastModified],
    ),
  )
}
