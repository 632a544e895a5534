import { t } from '@/i18n'
import { codeOf } from '@/lib/errors'
import { createListeners } from '@/lib/listeners'
import { getAuthToken } from './session'

/* The nickname of somebody who has no account: asked for once, then kept in this browser for comments and edits. */

type AskForName = () => Promise<string | null>

const storageKey = 'sorna-guest-name'
export const GUEST_NAME_MAX_LENGTH = 32
export const GUEST_NAME_REQUIRED = 'GUEST_NAME_REQUIRED'
export const COMMENT_CANCELLED = 'COMMENT_CANCELLED'
/** For browsers that store nothing. */
let unstored = ''
let askForName: AskForName | null = null
const listeners = createListeners()

export function getStoredGuestName(): string {
  try {
    return localStorage.getItem(storageKey)?.trim() || unstored
  } catch {
    return unstored
  }
}

export function storeGuestName(name: string): void {
  unstored = name
  try {
    localStorage.setItem(storageKey, name)
  } catch {
    // It still serves this page.
  }
  listeners.tell()
}

export const subscribeGuestName = listeners.add

/** The page that guests write on lends its prompt; the answer takes it back. */
export function lendGuestNamePrompt(ask: AskForName): () => void {
  askForName = ask
  return () => {
    if (askForName === ask) askForName = null
  }
}

/** Sends what a guest says under a name: the given one, the stored one, or the one they are asked for. */
export async function sendWithGuestName<Said extends { guestName?: string }, Answer>(
  said: Said,
  send: (named: Said) => Promise<Answer>,
): Promise<Answer> {
  let guestName = said.guestName?.trim() ? said.guestName : getStoredGuestName()
  if (!guestName && !hasStoredSessionToken() && askForName) {
    guestName = (await askForName()) ?? ''
    if (!guestName) throw createCommentCancelledError()
  }
  const { guestName: _, ...rest } = said
  try {
    return await send((guestName ? { ...rest, guestName } : rest) as Said)
  } catch (error) {
    const name = !guestName && isGuestNameRequiredError(error) && (await askForName?.())
    if (!name) throw error
    return send({ ...rest, guestName: name } as Said)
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

interface Named {
  username: string
  displayName?: string | null
  guestName?: string | null
}

/** `username` and `displayName` both hold the name to show. */
export function normalizeSharedCommentName<T extends Named>(comment: T): T {
  const { displayName, guestName, username } = comment
  const known = [displayName, guestName, username].find((name) => typeof name === 'string' && name.trim())
  const name = known?.trim() || t('guestName.anonymous')
  return username === name && displayName === name ? comment : { ...comment, username: name, displayName: name }
}
