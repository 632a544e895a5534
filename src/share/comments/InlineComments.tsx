/*
 * Keeps the code of the comment panel out of the initial load and mounts the panel once that code
 * is there. Either an open note or an open request triggers loading; a request is kept in state,
 * so one that comes before the panel is mounted reaches it as a prop.
 */
import { useEffect, useState } from 'react'
import { on } from '@/lib/events'
import { loadCode } from '@/shell/feedback'
import { useAppValue } from '@/shell/store'
import { lazyComponent } from '@/ui/lazyComponent'
import type { InlineCommentOpenRequest } from './openComments'

const Panel = lazyComponent(async () => (await import('./InlineCommentPanel')).InlineCommentPanel, {
  Waiting: () => null,
})

/** Loads the comment panel with the first open note, which may have passages to highlight. */
export function InlineComments() {
  const hasNote = useAppValue((state) => state.activeNote !== null)
  const [isLoaded, setLoaded] = useState(false)
  const [request, setRequest] = useState<InlineCommentOpenRequest | null>(null)
  useEffect(() => {
    if (hasNote) {
      Panel.load().then(
        () => setLoaded(true),
        () => {}, // loaded again when the panel opens
      )
    }
  }, [hasNote])

  useEffect(
    () =>
      on('sorna:inline-comments:open', (detail) => {
        if (!detail?.noteId) return
        // The copy gives each event its own identity, which the panel's effect relies on to react
        // to a repeated request.
        setRequest({ ...detail })
        void loadCode(async () => {
          await Panel.load()
          setLoaded(true)
        })
      }),
    [],
  )
  return isLoaded && <Panel request={request} />
}
