/*
 * Watches the page's sign-in responses and keeps the challenge that a server sends when it wants a
 * second factor. The observer classifies each request by its path, reads a copy of the answer, and
 * saves or clears the challenge. It is held in `pending` and in session storage, where the first
 * load after a reload finds it. Saving and clearing both announce the same event, after which
 * listeners can load the current state. A token, an invalid ticket or the end of its lifetime
 * finishes it.
 */
import { type FetchMiddleware, installFetchMiddleware } from '@/api/middleware'
import { clamp } from '@/lib/clamp'
import { announce } from '@/lib/events'

/* An overlay asks for the code, whichever page has sent the password. The challenge survives a reload of the tab. */

export interface TwoFactorLoginChallenge {
  ticket: string
  username: string
  /** The URL that the code is sent to. A path for the page's own server. */
  verifyUrl: string
  /**
   * Both times are in milliseconds. Their difference lets isValid check the lifetime of a stored
   * challenge.
   */
  createdAt: number
  expiresAt: number
}

const storageKey = 'sorna.twoFactorLoginChallenge'
const maxLifeSeconds = 300
const minLifeSeconds = 30
let pending: TwoFactorLoginChallenge | null = null

export function loadTwoFactorChallenge(now = Date.now()): TwoFactorLoginChallenge | null {
  const stored = readStored()
  // The copy in memory wins. The stored text is parsed only if there is none, as after a reload.
  const candidate = pending ?? parse(stored)
  if (isValid(candidate, now)) {
    pending = candidate
    return candidate
  }
  // Clears only if there is something to clear, since clearing announces an event. Otherwise a
  // listener that loads on this event would cause the next one, without end.
  if (candidate || stored) clearTwoFactorChallenge()
  return null
}

interface ChallengeInput {
  ticket: unknown
  username?: unknown
  verifyUrl: string
  expiresInSeconds?: unknown
}

function saveTwoFactorChallenge(input: ChallengeInput, now = Date.now()): TwoFactorLoginChallenge | null {
  const ticket = String(input.ticket ?? '').trim()
  const verifyUrl = input.verifyUrl.trim()
  // An unusable answer leaves a challenge that is already pending untouched.
  if (!ticket || !isValidVerifyUrl(verifyUrl)) return null
  // Set before the storage is tried, so it works even if that fails. A lifetime of 120 gives
  // `expiresAt` = now + 120000.
  pending = {
    ticket,
    username: String(input.username ?? '').trim(),
    verifyUrl,
    createdAt: now,
    expiresAt: now + clampChallengeLifetime(input.expiresInSeconds) * 1000,
  }
  try {
    sessionStorage.setItem(storageKey, JSON.stringify(pending))
  } catch {
    // Then it lasts as long as the page.
  }
  announce('sorna:two-factor-login-challenge')
  return pending
}

export function clearTwoFactorChallenge(): void {
  pending = null
  try {
    sessionStorage.removeItem(storageKey)
  } catch {
    // Storage is blocked, so nothing was stored.
  }
  announce('sorna:two-factor-login-challenge')
}

export const hasPendingTwoFactorChallenge = (now = Date.now()) => loadTwoFactorChallenge(now) !== null

function readStored(): string | null {
  try {
    return sessionStorage.getItem(storageKey)
  } catch {
    return null
  }
}

function parse(stored: string | null): unknown {
  try {
    // No entry and broken text both become null. For broken text, loadTwoFactorChallenge then
    // removes the entry.
    return JSON.parse(stored ?? 'null')
  } catch {
    return null
  }
}

function isValid(value: unknown, now: number): value is TwoFactorLoginChallenge {
  const { ticket, username, verifyUrl, createdAt, expiresAt } = (value ?? {}) as Partial<TwoFactorLoginChallenge>
  // Session storage can contain anything, so each field is checked. Number.isFinite doesn't
  // convert, so a time stored as text is refused. The last condition refuses a lifetime above 300
  // seconds, which saveTwoFactorChallenge never creates.
  return (
    typeof ticket === 'string' &&
    ticket !== '' &&
    typeof username === 'string' &&
    typeof verifyUrl === 'string' &&
    isValidVerifyUrl(verifyUrl) &&
    Number.isFinite(createdAt) &&
    Number.isFinite(expiresAt) &&
    Number(expiresAt) > now &&
    Number(expiresAt) - Number(createdAt) <= maxLifeSeconds * 1000
  )
}

export function clampChallengeLifetime(value: unknown): number {
  const seconds = Number(value)
  // null converts to 0 and missing values to NaN, so both get the maximum. Text such as '120'
  // counts as its number.
  if (!Number.isFinite(seconds) || seconds <= 0) return maxLifeSeconds
  return clamp(Math.floor(seconds), minLifeSeconds, maxLifeSeconds)
}

export function isValidVerifyUrl(text: string): boolean {
  // Browsers read // and /\ at the start as the beginning of another host, so neither passes as a
  // path of this server.
  if (text.startsWith('/')) return !/^\/[/\\]/.test(text) && text.includes('/api/auth/2fa/verify')
  if (!URL.canParse(text)) return false
  const { protocol, pathname } = new URL(text)
  return /^https?:$/.test(protocol) && pathname.endsWith('/api/auth/2fa/verify')
}

// ---- the observer ----

/** Watches all sign-in requests of the page. Callers get the unchanged response after the challenge was stored. */
export function installTwoFactorChallengeObserver(): void {
  installFetchMiddleware('__SORNA_TWO_FACTOR_CHALLENGE_OBSERVER__', observeSignIns)
}

const observeSignIns: FetchMiddleware = (next) => async (input, init) => {
  const response = await next(input, init)
  const kind = classifyAuthRequest(input)
  if (kind) {
    try {
      // A body can be read only once, so this reads a clone and leaves the original to the caller.
      observeTwoFactorAuthResponse(kind, input, response.ok, await response.clone().json())
    } catch {
      // Not a JSON response: the caller handles it.
    }
  }
  return response
}

function classifyAuthRequest(input: RequestInfo | URL): 'login' | 'verify' | null {
  const address = addressOf(input)
  if (!address || !URL.canParse(address, location.href)) return null
  // Slashes at the end don't matter, and endsWith below also accepts servers under a path:
  // /notes/api/auth/login/ is a 'login'.
  const path = new URL(address, location.href).pathname.replace(/\/+$/, '')
  if (path.endsWith('/api/auth/login')) return 'login'
  return path.endsWith('/api/auth/2fa/verify') ? 'verify' : null
}

const addressOf = (input: RequestInfo | URL) => (input instanceof Request ? input.url : String(input ?? ''))

interface AuthAnswer {
  ticket?: unknown
  username?: unknown
  token?: unknown
  code?: unknown
  expiresIn?: unknown
  expiresInSeconds?: unknown
  requires2FA?: unknown
  requiresTwoFactor?: unknown
  twoFactorRequired?: unknown
}

/**
 * A request for a code is tested first, then a token from either kind of request ends the
 * challenge. A failed verification ends it only if the ticket itself is useless, so after a
 * mistyped code the user can try again.
 */
export function observeTwoFactorAuthResponse(
  kind: 'login' | 'verify',
  input: RequestInfo | URL,
  ok: boolean,
  body: AuthAnswer,
): void {
  if (kind === 'login' && ok && isTwoFactorRequired(body) && typeof body.ticket === 'string') {
    const { ticket, username } = body
    const expiresInSeconds = body.expiresIn ?? body.expiresInSeconds
    saveTwoFactorChallenge({ ticket, username, verifyUrl: deriveVerifyUrl(input), expiresInSeconds })
  } else if (ok && body.token) clearTwoFactorChallenge()
  else if (kind === 'verify' && isTicketInvalid(body.code)) clearTwoFactorChallenge()
}

export const isTicketInvalid = (code: unknown) => code === 'TFA_TICKET_EXPIRED' || code === 'TFA_NOT_ENABLED'

function isTwoFactorRequired({ requires2FA, requiresTwoFactor, twoFactorRequired }: AuthAnswer): boolean {
  // Only a real true counts, not 1 or 'yes'.
  return [requires2FA, requiresTwoFactor, twoFactorRequired].includes(true)
}

/** The code must go to the server that issued the ticket. */
export function deriveVerifyUrl(input: RequestInfo | URL): string {
  const address = addressOf(input)
  const url = new URL(address, location.href)
  const path = url.pathname.replace(/\/auth\/login\/?$/, '/auth/2fa/verify')
  // A path stays a path, and a full address keeps its origin. The query is dropped in both cases.
  return address.startsWith('/') ? path : url.origin + path
}
