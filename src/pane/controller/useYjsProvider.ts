import { useLayoutEffect } from 'react'
import { createRetryBackoff } from '@/lib/retryBackoff'
import { hasUnsentSharedText } from '@/offline'
import type { NoteSession } from './state'

/**
 * Binds a Markdown note to the document that others write in, too, for as long as `isEnabled`. Its code comes on first use,
 * and is asked for until it is here: the server may be away just then.
 */
export function useYjsProvider(session: NoteSession | null, isEnabled: boolean, isWritable: boolean): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: with another right, the server is asked anew
  useLayoutEffect(() => {
    if (!session || !isEnabled) return
    let isCurrent = true
    let stop = () => {}
    const tries = createRetryBackoff()
    const begin = () =>
      import('./startCollaboration').then(
        ({ startCollaboration }) => {
          if (isCurrent) stop = startCollaboration(session)
        },
        (error) => {
          console.warn('[EditorPane] writing together is not available yet:', error)
          if (isCurrent) tries.tryLater(begin)
        },
      )
    // Nobody writes in the note before the words of an earlier visit stand in it. Only this code can read them.
    session.setFlags({ isReadingCopy: hasUnsentSharedText(session.noteId) })
    void begin()
    return () => {
      isCurrent = false
      tries.end()
      stop()
      session.setFlags({ isReadingCopy: false })
    }
  }, [session, isEnabled, isWritable])
}
