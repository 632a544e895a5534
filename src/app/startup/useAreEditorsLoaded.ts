import { useEffect, useState } from 'react'
import { NoteScreen } from '@/pane/EditorPane'
import { MarkdownEditor, RichTextEditor } from '@/pane/editors'

/** Milliseconds. On slow lines, other screens can be used before, and a new note says that it is loading. */
const maxWait = 700

/** The application is shown once notes can be written in: nothing would receive what users type into a new one. */
export function useAreEditorsLoaded(): boolean {
  const [areLoaded, setLoaded] = useState(false)
  useEffect(() => {
    const show = () => setLoaded(true)
    const timer = setTimeout(show, maxWait)
    // After a failure, the note offers to try again.
    Promise.all([NoteScreen, RichTextEditor, MarkdownEditor].map(({ load }) => load())).then(show, show)
    return () => clearTimeout(timer)
  }, [])
  return areLoaded
}
