import { useEffect } from 'react'
import { createObservableValue, useObservableValue } from '@/lib/observableValue'

/** What a note was found by, so that its editor can show where that stands. */
const found = createObservableValue<{ noteId: string; query: string } | null>(null)

/** For whoever opens a note from the results of a search, before opening it. */
export function setFoundWords(noteId: string, query: string): void {
  found.set({ noteId, query })
}

/** It counts until another note takes its place. */
export function useFoundWords(noteId: string): string {
  const words = useObservableValue(found)
  useEffect(() => {
    if (found.get() && found.get()?.noteId !== noteId) found.set(null)
  }, [noteId])

  return words?.noteId === noteId ? words.query : ''
}
