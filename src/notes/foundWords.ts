import { useEffect } from 'react'
import { createValue, useValue } from '@/lib/value'

/** What a note was found by, so that its editor can show where that stands. */
const found = createValue<{ noteId: string; query: string } | null>(null)

/** For whoever opens a note from the results of a search, before opening it. */
export function setFoundWords(noteId: string, query: string): void {
  found.set({ noteId, query })
}

/** It counts until another note takes its place. */
export function useFoundWords(noteId: string): string {
  const words = useValue(found)
  useEffect(() => {
    if (found.get() && found.get()?.noteId !== noteId) found.set(null)
  }, [noteId])

  return words?.noteId === noteId ? words.query : ''
}
