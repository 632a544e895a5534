import { useLayoutEffect } from 'react'
import { createRetryBackoff } from '@/lib/retryBackoff'
import { hasUnsentSharedText } from '@/offline'
import type { NoteSession } from './state'

/** Connects a Markdown note to its shared document. Loaded on first use, with retries if the server is unreachable. */
export function useYjsProvider(session: NoteSession | null, isEnabled: boolean, isWritable: boolean): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: reconnects when the permission changes
  useLayoutEffect(() => {
    if (!session || !isEnabled) return
    let isCurrent = true
    let stop = () => {}
    const retries = createRetryBackoff()
    const connect = () =>
      import('./startCollaboration').then(
        ({ startCollaboration }) => {
          if (isCurrent) stop = startCollaboration(session)
        },
        (error) => {
          console.warn('[EditorPane] writing together is not available yet:', error)
          if (isCurrent) retries.tryLater(connect)
        },
      )
    // The note stays read-only until unsent text of an earlier visit is merged, which only this code can read.
    session.setFlags({ isReadingCopy: hasUnsentSharedText(session.noteId) })
    void connect()
    return () => {
      isCurrent = false
      retries.end()
      stop()
      session.setFlags({ isReadingCopy: false })
    }
  }, [session, isEnabled, isWritable])
}
