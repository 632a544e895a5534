import { useEffect, useState } from 'react'
import { createObservableValue, useObservableValue } from '@/lib/observableValue'

/** The search query that a note was opened from, so that its editor can highlight the matches. */
const openedFromSearch = createObservableValue<{ noteId: string; query: string } | null>(null)

/** Call this before opening a note from search results. */
export function setNoteSearchQuery(noteId: string, query: string): void {
  openedFromSearch.set({ noteId, query })
}

/** '' for a moment after each search, so that an open editor shows the matches even if the query is the same again. */
export function useNoteSearchQuery(noteId: string): string {
  const opened = useObservableValue(openedFromSearch)
  const [shown, setShown] = useState(opened)
  useEffect(() => setShown(opened), [opened])
  useEffect(() => {
    if (openedFromSearch.get() && openedFromSearch.get()?.noteId !== noteId) openedFromSearch.set(null)
  }, [noteId])

  return opened === shown && opened?.noteId === noteId ? opened.query : ''
}
