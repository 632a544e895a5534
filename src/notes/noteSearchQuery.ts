import { useEffect, useState } from 'react'
import { createObservableValue, useObservableValue } from '@/lib/observableValue'

/** A search result that is being opened, with its query. */
const openedResult = createObservableValue<{ noteId: string; query: string } | null>(null)

/** Call this before opening a note from search results. */
export function setNoteSearchQuery(noteId: string, query: string): void {
  openedResult.set({ noteId, query })
}

/**
 * The search query that the note was opened from, so that its editor can highlight the matches. It is '' for a moment
 * after each search, so that an open editor shows the matches even if the query is the same again.
 */
export function useNoteSearchQuery(noteId: string): string {
  const opened = useObservableValue(openedResult)
  const [shown, setShown] = useState({ noteId, query: '' })
  if (shown.noteId !== noteId) setShown({ noteId, query: '' })
  useEffect(() => {
    if (opened?.noteId !== noteId) return
    setShown(opened)
    openedResult.set(null)
  }, [opened, noteId])

  return opened?.noteId === noteId ? '' : shown.query
}
