import type { SharedNoteUpdate } from '@/api/routes/sharing'
import { getAnonymousScope, getOfflineScope, openUnsentStore, type UnsentStore } from '@/offline'
import { emptyComment, type UnsentComment } from '../unsentComment'

/*
 * What guests have written and the server doesn't have. Some sign in only after they have begun, so that words of nobody
 * in particular are also offered to whoever is signed in now.
 */

export interface GuestDraft extends Omit<SharedNoteUpdate, 'guestName'> {
  writtenAt: number
}

interface GuestDrafts {
  /** On its way to the server. */
  pending: GuestDraft | null
  /** Editing has ended before they were saved, or somebody else's text took their place. */
  aside: readonly GuestDraft[]
  /** The note lies behind a password: whoever else opens the link here has to know it, too. */
  isGuarded?: boolean
}

const ownTexts = openUnsentStore<GuestDrafts>('guest-texts')
const ownComments = openUnsentStore<UnsentComment & { publication?: string }>('guest-comments')

/**
 * This page's own texts, and those that closed ones have left: from now on they are this page's. What was pending has nobody
 * left to send it. `isOpen`: the reader has the note before them.
 */
export function takeOverGuestDrafts(shareToken: string, { isOpen }: { isOpen: boolean }): readonly GuestDraft[] {
  const own = ownTexts.read(shareToken)
  const left = shelvesWith(ownTexts, 'guest-texts').flatMap((shelf) =>
    shelf.listLeft(shareToken).flatMap((record) => (isOpen || !record.words.isGuarded ? { shelf, record } : [])),
  )
  const found = left.map(({ record }) => record.words)
  const drafts = [...(own ? draftsOf(own) : []), ...found.flatMap(draftsOf)]
  if (found.length === 0) return drafts
  const isGuarded = [own, ...found].some((texts) => texts?.isGuarded)
  if (!ownTexts.keep(shareToken, { pending: null, aside: drafts, isGuarded })) return drafts
  for (const { shelf, record } of left) shelf.drop(shareToken, record)
  return drafts
}

/** All that whoever is here may be offered. */
function shelvesWith<T>(own: UnsentStore<T>, name: string): UnsentStore<T>[] {
  const isNobody = getOfflineScope() === getAnonymousScope()
  return isNobody ? [own] : [own, openUnsentStore(name, getAnonymousScope)]
}

const draftsOf = ({ pending, aside }: GuestDrafts) => [...aside, ...(pending ? [pending] : [])]

/** false: the device is full. The page still holds the text, and asks before it goes. */
export function keepGuestDrafts(shareToken: string, texts: GuestDrafts): boolean {
  if (texts.pending || texts.aside.length > 0) return ownTexts.keep(shareToken, texts)
  ownTexts.drop(shareToken)
  return true
}

/** A comment that was begun and not sent: it outlives its panel, and the page. */
export function takeOverGuestComment(shareToken: string): UnsentComment {
  const own = ownComments.read(shareToken)
  if (own) return own
  for (const shelf of shelvesWith(ownComments, 'guest-comments')) {
    const record = shelf.listLeft(shareToken).at(-1)
    if (!record) continue
    if (ownComments.keep(shareToken, record.words)) shelf.drop(shareToken, record)
    return record.words
  }
  return emptyComment
}

/** `publication`: of whose notes this place is one. */
export function keepGuestComment(place: string, comment: UnsentComment, publication?: string): void {
  if (comment.text) ownComments.keep(place, { ...comment, publication })
  else ownComments.drop(place)
}

/** Where comments were begun in a publication: once it is closed, nothing else tells which notes were in it. */
export function listUnsentComments(publication: string): string[] {
  const found = shelvesWith(ownComments, 'guest-comments').flatMap((shelf) => shelf.list())
  return [...new Set(found.flatMap(({ id, words }) => (words.publication === publication ? id : [])))]
}
