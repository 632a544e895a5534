import type { SharedNoteUpdate } from '@/api/routes/sharing'
import { getAnonymousScope, getOfflineScope, openUnsentStore, type UnsentStore } from '@/offline'
import { emptyComment, type UnsentComment } from '../unsentComment'

/*
 * Unsent texts and comments of guests. Some guests sign in after they have started to write, so drafts without an
 * account are also offered to the signed-in user.
 */

export interface GuestDraft extends Omit<SharedNoteUpdate, 'guestName'> {
  writtenAt: number
}

interface GuestDrafts {
  pending: GuestDraft | null
  /** Drafts that are no longer sent: editing ended before they were saved, or another user's text replaced them. */
  aside: readonly GuestDraft[]
  /** The link has a password. Until the user has entered it, the drafts aren't shown. */
  isGuarded?: boolean
}

const textStore = openUnsentStore<GuestDrafts>('guest-texts')
const commentStore = openUnsentStore<UnsentComment & { publication?: string }>('guest-comments')

/**
 * Returns the drafts of this page, and moves orphaned ones to it. Pending drafts are among them, since nothing sends
 * them any more. `isOpen`: the note is readable, so its password is known.
 */
export function takeOverGuestDrafts(shareToken: string, { isOpen }: { isOpen: boolean }): readonly GuestDraft[] {
  const own = textStore.read(shareToken)
  const orphaned = readableStores(textStore, 'guest-texts').flatMap((store) =>
    store.listOrphaned(shareToken).flatMap((record) => (isOpen || !record.content.isGuarded ? { store, record } : [])),
  )
  const orphanedTexts = orphaned.map(({ record }) => record.content)
  const drafts = [...(own ? draftsOf(own) : []), ...orphanedTexts.flatMap(draftsOf)]
  if (orphanedTexts.length === 0) return drafts
  const isGuarded = [own, ...orphanedTexts].some((texts) => texts?.isGuarded)
  if (!textStore.save(shareToken, { pending: null, aside: drafts, isGuarded })) return drafts
  for (const { store, record } of orphaned) store.delete(shareToken, record)
  return drafts
}

/** The stores whose records may be offered to the current user: their own, and the one without an account. */
function readableStores<T>(own: UnsentStore<T>, name: string): UnsentStore<T>[] {
  const isSignedOut = getOfflineScope() === getAnonymousScope()
  return isSignedOut ? [own] : [own, openUnsentStore(name, getAnonymousScope)]
}

const draftsOf = ({ pending, aside }: GuestDrafts) => [...aside, ...(pending ? [pending] : [])]

/** Returns false if the device's storage is full. */
export function keepGuestDrafts(shareToken: string, texts: GuestDrafts): boolean {
  if (texts.pending || texts.aside.length > 0) return textStore.save(shareToken, texts)
  textStore.delete(shareToken)
  return true
}

export function takeOverGuestComment(shareToken: string): UnsentComment {
  const own = commentStore.read(shareToken)
  if (own) return own
  for (const store of readableStores(commentStore, 'guest-comments')) {
    const record = store.listOrphaned(shareToken).at(-1)
    if (!record) continue
    if (commentStore.save(shareToken, record.content)) store.delete(shareToken, record)
    return record.content
  }
  return emptyComment
}

/** `noteKey`: a share token or the id of a published note. `publication`: token of the publication with the note. */
export function keepGuestComment(noteKey: string, comment: UnsentComment, publication?: string): void {
  if (comment.text) commentStore.save(noteKey, { ...comment, publication })
  else commentStore.delete(noteKey)
}

/** Ids of the notes with unsent comments. Once a publication is closed, the server no longer lists its notes. */
export function listUnsentComments(publication: string): string[] {
  const found = readableStores(commentStore, 'guest-comments').flatMap((store) => store.list())
  return [...new Set(found.flatMap(({ id, content: draft }) => (draft.publication === publication ? id : [])))]
}
