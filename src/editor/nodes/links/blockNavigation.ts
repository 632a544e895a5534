import { on, type SornaEvents } from '@/lib/events'

/** A request to scroll to a block, stored for the editor that will open the note. */
export type PendingBlockNavigation = SornaEvents['sorna:block-navigation']

const pendingBlockNavigationKey = 'sorna.pendingBlockNavigation'
const maxAge = 30_000

/** Stores the request and replaces an earlier one; null deletes it. */
export function storeBlockNavigation(pending: PendingBlockNavigation | null): void {
  try {
    if (pending) sessionStorage.setItem(pendingBlockNavigationKey, JSON.stringify(pending))
    else sessionStorage.removeItem(pendingBlockNavigationKey)
  } catch {
    // Without storage, the note opens at its start.
  }
}

/** Returns and deletes the request for this note; null if it is older than 30 s. */
export function takePendingBlockNavigation(noteId: string): PendingBlockNavigation | null {
  try {
    const stored = sessionStorage.getItem(pendingBlockNavigationKey)
    const pending = stored ? (JSON.parse(stored) as PendingBlockNavigation) : null
    if (pending?.noteId !== noteId || Date.now() - pending.createdAt > maxAge) return null
    sessionStorage.removeItem(pendingBlockNavigationKey)
    return pending
  } catch {
    return null // no access to the storage
  }
}

export function onBlockNavigation(listener: (navigation: PendingBlockNavigation) => void): () => void {
  return on('sorna:block-navigation', (navigation) => navigation && listener(navigation))
}
