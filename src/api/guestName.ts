import { t } from '@/i18n'
import { codeOf } from '@/lib/errors'
import { createListeners } from '@/lib/listeners'
import { getAuthToken } from './session'

/* The name under which users without an account comment and edit. Asked for once, and stored in this browser. */

type AskForName = () => Promise<string | null>

const storageKey = 'sorna-guest-name'
export const GUEST_NAME_MAX_LENGTH = 32
export const GUEST_NAME_REQUIRED = 'GUEST_NAME_REQUIRED'
export const COMMENT_CANCELLED = 'COMMENT_CANCELLED'
/** The name for this page, if storage is unavailable. */
let nameInMemory = ''
let askForName: AskForName | null = null
const listeners = createListeners()

export function getStoredGuestName(): string {
  try {
    return localStorage.getItem(storageKey)?.trim() || nameInMemory
  } catch {
    return nameInMemory
  }
}

export function storeGuestName(name: string): void {
  nameInMemory = name
  try {
    localStorage.setItem(storageKey, name)
  } catch {
    // The name is kept for this page only.
  }
  listeners.notify()
}

export const subscribeGuestName = listeners.add

export function provideGuestNamePrompt(ask: AskForName): () => void {
  askForName = ask
  return () => {
    if (askForName === ask) askForName = null
  }
}

/** Sends a guest's comment or edit with a name: the given one, the stored one, or one entered in the prompt. */
export async function sendWithGuestName<Payload extends { guestName?: string }, Answer>(
  payload: Payload,
  send: (named: Payload) => Promise<Answer>,
): Promise<Answer> {
  let guestName = payload.guestName?.trim() ? payload.guestName : getStoredGuestName()
  if (!guestName && !hasStoredSessionToken() && askForName) {
    guestName = (await askForName()) ?? ''
    if (!guestName) throw createCommentCancelledError()
  }
  const { guestName: _, ...rest } = payload
  try {
    return await send((guestName ? { ...rest, guestName } : rest) as Payload)
  } catch (error) {
    const name = !guestName && isGuestNameRequiredError(error) && (await askForName?.())
    if (!name) throw error
    return send({ ...rest, guestName: name } as Payload)
  }
}

function createCommentCancelledError(): Error {
  return Object.assign(new Error(t('guestName.commentCancelled')), { code: COMMENT_CANCELLED })
}

const isGuestNameRequiredError = (error: unknown) => codeOf(error) === GUEST_NAME_REQUIRED

function hasStoredSessionToken(): boolean {
  try {
    return !!getAuthToken()
  } catch {
    return false
  }
}

interface CommentAuthor {
  username: string
  displayName?: string | null
  guestName?: string | null
}

/** Sets `username` and `displayName` to the name to show. */
export function normalizeSharedCommentName<T extends CommentAuthor>(comment: T): T {
  const { displayName, guestName, username } = comment
  const found = [displayName, guestName, username].find((name) => typeof name === 'string' && name.trim())
  const name = found?.trim() || t('guestName.anonymous')
  return username === name && displayName === name ? comment : { ...comment, username: name, displayName: name }
}
