import { useEffect, useSyncExternalStore } from 'react'

/** What a note was found by, so that its editor can show where that stands. */
let found: { noteId: string; query: string } | null = null
const listeners = new Set<() => void>()

function change(next: typeof found): void {
  found = next
  for (const listener of [...listeners]) listener()
}

/** For whoever opens a note from the results of a search, before opening it. */
export function setFoundWords(noteId: string, query: string): void {
  change({ noteId, query })
}

const subscribe = (listener: () => void) => {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

/** It counts until another note takes its place. */
export function useFoundWords(noteId: string): string {
  useEffect(() => {
    if (found && found.noteId !== noteId) change(null)
  }, [noteId])
  return useSyncExternalStore(subscribe, () => (found?.noteId === noteId ? found.query : ''))
}
