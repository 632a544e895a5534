import { useEffect } from 'react'
import { createObservableValue, useObservableValue } from '@/lib/observableValue'

/** The search query that a note was opened from, so that its editor can highlight the matches. */
const found = createObservableValue<{ noteId: string; query: string } | null>(null)

/** Call this before opening a note from search results. */
export function setFoundWords(noteId: string, query: string): void {
  found.set({ noteId, query })
}

/** Returns the query for a note, until another note is opened. */
export function useFoundWords(noteId: string): string {
  const words = useObservableValue(found)
  useEffect(() => {
    if (found.get() && found.get()?.noteId !== noteId) found.set(null)
  }, [noteId])

  return words?.noteId === noteId ? words.query : ''
}
