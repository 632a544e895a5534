import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { on } from '@/lib/events'
import { loadCode } from '@/shell/feedback'
import { type LazyComponent, lazyComponent } from '@/ui/lazyComponent'
import { focusOrigin, giveFocusBack } from '@/ui/returnFocus'
import type { NotePanelProps } from './notePanelProps'
import type { NotePanelName } from './openNotePanel'

type PanelOfPane = Exclude<NotePanelName, 'split'>

const panels: Record<PanelOfPane, LazyComponent<NotePanelProps>> = {
  history: lazyComponent(async () => (await import('./history/NoteHistory')).NoteHistory),
  attachments: lazyComponent(async () => (await import('./NoteAttachmentsPanel')).NoteAttachments),
  relations: lazyComponent(async () => (await import('./relations/NoteRelations')).NoteRelations),
  summary: lazyComponent(async () => (await import('./ai/AiSummary')).AiSummary),
  mindMap: lazyComponent(async () => (await import('./ai/AiMindMap')).AiMindMap),
}

/**
 * Dialogs about the note on screen, each opened by its command through `openNotePanel`. Where the server gives the note
 * another text, `controller.bringToServer()` comes before it, and `showRewritten()` after it.
 */
export function NotePanels({ note, controller }: Omit<NotePanelProps, 'onClose'>) {
  const [openName, setOpenName] = useState<PanelOfPane | null>(null)
  /** Whatever led here is gone, or out of reach, once the panel stands. */
  const origin = useRef<HTMLElement | null>(null)
  const open = useEffectEvent(async (noteId: string | undefined, name: string | undefined) => {
    if (noteId !== note.id || !name || !(name in panels)) return
    origin.current = focusOrigin()
    await loadCode(async () => {
      // What panels show comes from the server, which should know the last word.
      await Promise.all([panels[name as PanelOfPane].load(), controller.settle()])
      setOpenName(name as PanelOfPane)
    })
  })

  useEffect(() => on('sorna:open-note-panel', (request) => void open(request?.noteId, request?.panel)), [])
  useEffect(() => {
    if (openName) return
    // A dialog that goes gives the keyboard to the page a moment later.
    const timer = setTimeout(() => giveFocusBack(origin.current))
    return () => clearTimeout(timer)
  }, [openName])

  if (!openName) return null
  const Panel = panels[openName]
  return <Panel note={note} controller={controller} onClose={() => setOpenName(null)} />
}
