import { useEffect } from 'react'
import { hasWaitingWords } from '@/offline'
import type { NoteSession } from './state'

/** Binds a Markdown note to the document that others write in, too, for as long as `isEnabled`. Its code comes on first use. */
export function useYjsProvider(session: NoteSession | null, isEnabled: boolean, isWritable: boolean): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: with another right, the server is asked anew
  useEffect(() => {
    if (!session || !isEnabled) return
    let isCurrent = true
    let stop = () => {}
    const showNote = () => session.setFlags({ isReadingCopy: false })
    // Nobody writes in the note before the words of an earlier visit stand in it.
    session.setFlags({ isReadingCopy: hasWaitingWords(session.noteId) })
    import('./sharedText').then(
      ({ shareText }) => {
        if (isCurrent) stop = shareText(session)
      },
      (error) => {
        console.warn('[EditorPane] writing together is not available:', error)
        showNote()
      },
    )
    return () => {
      isCurrent = false
      stop()
      showNote()
    }
  }, [session, isEnabled, isWritable])
}
