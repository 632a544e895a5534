import { on, type SornaEvents } from '@/lib/events'

/** A block that somebody asked for, kept for the editor that is about to show its note. */
export type PendingBlockNavigation = SornaEvents['sorna:block-navigation']

const pendingBlockNavigationKey = 'sorna.pendingBlockNavigation'
const maxAge = 30_000

/** Takes the place of an earlier request; null leaves none. */
export function keepBlockNavigation(pending: PendingBlockNavigation | null): void {
  try {
    if (pending) sessionStorage.setItem(pendingBlockNavigationKey, JSON.stringify(pending))
    else sessionStorage.removeItem(pendingBlockNavigationKey)
  } catch {
    // The note opens all the same, at its beginning.
  }
}

/** The request for this note, once; nothing when it is older than half a minute. */
export function takePendingBlockNavigation(noteId: string): PendingBlockNavigation | null {
  try {
    const stored = sessionStorage.getItem(pendingBlockNavigationKey)
    const pending = stored ? (JSON.parse(stored) as PendingBlockNavigation) : null
    if (pending?.noteId !== noteId || Date.now() - pending.createdAt > maxAge) return null
    sessionStorage.removeItem(pendingBlockNavigationKey)
    return pending
  } catch {
    return null // Without storage nothing waits.
  }
}

export function onBlockNavigation(listener: (navigation: PendingBlockNavigation) => void): () => void {
  return on('sorna:block-navigation', (navigation) => navigation && listener(navigation))
}
