import type { SharedNoteUpdate } from '@/api/routes/sharing'

/** What a guest has written and the server doesn't have. It lives as long as the browser's tab. */
export interface GuestDraft extends Omit<SharedNoteUpdate, 'guestName'> {
  writtenAt: number
}

export interface GuestDrafts {
  /** On its way to the server. */
  pending: GuestDraft | null
  /** Editing has ended before they were saved, or somebody else's text took their place. */
  aside: readonly GuestDraft[]
}

const keyOf = (shareToken: string) => `sorna-shared-draft:${shareToken}`

/** What was pending when the page went away has nobody left to send it. */
export function readGuestDrafts(shareToken: string): readonly GuestDraft[] {
  try {
    const stored = JSON.parse(sessionStorage.getItem(keyOf(shareToken)) ?? 'null') as Partial<GuestDrafts> | null
    return [...(stored?.aside ?? []), ...(stored?.pending ? [stored.pending] : [])]
  } catch {
    return []
  }
}

export function keepGuestDrafts(shareToken: string, { pending, aside }: GuestDrafts): void {
  try {
    if (!pending && aside.length === 0) sessionStorage.removeItem(keyOf(shareToken))
    else sessionStorage.setItem(keyOf(shareToken), JSON.stringify({ pending, aside }))
  } catch (error) {
    // The page still holds the text, and asks before it goes.
    console.warn('[SharedNoteView] text not kept in the tab:', error)
  }
}

const commentKeyOf = (shareToken: string) => `sorna-shared-comment:${shareToken}`

/** A comment that was begun and not sent: it outlives its panel, and a reload. */
export function readGuestComment(shareToken: string): string {
  try {
    return sessionStorage.getItem(commentKeyOf(shareToken)) ?? ''
  } catch {
    return ''
  }
}

export function keepGuestComment(shareToken: string, text: string): void {
  try {
    if (text) sessionStorage.setItem(commentKeyOf(shareToken), text)
    else sessionStorage.removeItem(commentKeyOf(shareToken))
  } catch {
    // It stands in its field all the same.
  }
}
