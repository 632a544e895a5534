import { on, type SornaEvents } from '@/lib/events'

/** A block that somebody asked for, kept for the editor that is about to show its note. */
export type PendingBlockNavigation = SornaEvents['sorna:block-navigation']

const PENDING_BLOCK_NAVIGATION_KEY = 'sorna.pendingBlockNavigation'
export const BLOCK_NAVIGATION_EVENT = 'sorna:block-navigation'
const LIFETIME = 30_000

/** Takes the place of an earlier request; null leaves none. */
export function keepBlockNavigation(pending: PendingBlockNavigation | null): void {
  try {
    if (pending) sessionStorage.setItem(PENDING_BLOCK_NAVIGATION_KEY, JSON.stringify(pending))
    else sessionStorage.removeItem(PENDING_BLOCK_NAVIGATION_KEY)
  } catch {
    // The note opens all the same, at its beginning.
  }
}

/** The request for this note, once; nothing when it is older than half a minute. */
export function takePendingBlockNavigation(noteId: string): PendingBlockNavigation | null {
  try {
    const stored = sessionStorage.getItem(PENDING_BLOCK_NAVIGATION_KEY)
    const pending = stored ? (JSON.parse(stored) as PendingBlockNavigation) : null
    if (pending?.noteId !== noteId || Date.now() - pending.createdAt > LIFETIME) return null
    sessionStorage.removeItem(PENDING_BLOCK_NAVIGATION_KEY)
    return pending
  } catch {
    return null // Without storage nothing waits.
  }
}

export function onBlockNavigation(listener: (navigation: PendingBlockNavigation) => void): () => void {
  return on(BLOCK_NAVIGATION_EVENT, (navigation) => navigation && listener(navigation))
}
