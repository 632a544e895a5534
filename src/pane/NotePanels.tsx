import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { on } from '@/lib/events'
import { loadCode } from '@/shell/feedback'
import { type LazyComponent, lazyComponent } from '@/ui/lazyComponent'
import { captureFocus, returnFocus } from '@/ui/returnFocus'
import type { NotePanelProps } from './notePanelProps'
import type { NotePanelName } from './openNotePanel'

type PanelName = Exclude<NotePanelName, 'split'>

const panels: Record<PanelName, LazyComponent<NotePanelProps>> = {
  history: lazyComponent(async () => (await import('./history/NoteHistory')).NoteHistory),
  attachments: lazyComponent(async () => (await import('./NoteAttachmentsPanel')).NoteAttachments),
  relations: lazyComponent(async () => (await import('./relations/NoteRelations')).NoteRelations),
  summary: lazyComponent(async () => (await import('./ai/AiSummary')).AiSummary),
  mindMap: lazyComponent(async () => (await import('./ai/AiMindMap')).AiMindMap),
}

/**
 * Renders the panel that `openNotePanel` has requested for this note. A panel that lets the server replace the note's
 * text calls `controller.saveAllToServer()` before the request, and `controller.showReplacedText()` with the response.
 */
export function NotePanels({ note, controller }: Omit<NotePanelProps, 'onClose'>) {
  const [openPanelName, setOpenPanelName] = useState<PanelName | null>(null)
  /** The element to focus after closing. Read early: a menu entry no longer exists once the panel is open. */
  const previousFocus = useRef<HTMLElement | null>(null)
  const open = useEffectEvent(async (noteId: string | undefined, name: string | undefined) => {
    if (noteId !== note.id || !name || !(name in panels)) return
    previousFocus.current = captureFocus()
    await loadCode(async () => {
      // Panels show data from the server, so pending edits are saved first.
      await Promise.all([panels[name as PanelName].load(), controller.flushEdits()])
      setOpenPanelName(name as PanelName)
    })
  })

  useEffect(() => on('sorna:open-note-panel', (request) => void open(request?.noteId, request?.panel)), [])
  useEffect(() => {
    if (openPanelName) return
    // A closing dialog moves the focus to the page a moment later.
    const timer = setTimeout(() => returnFocus(previousFocus.current))
    return () => clearTimeout(timer)
  }, [openPanelName])

  if (!openPanelName) return null
  const Panel = panels[openPanelName]
  return <Panel note={note} controller={controller} onClose={() => setOpenPanelName(null)} />
}
