import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { api } from '@/api'
import { realtimeClient } from '@/api/realtime'
import type { MindMap } from '@/api/records'
import { t } from '@/i18n'
import { on } from '@/lib/events'
import { latest } from '@/lib/latest'
import { toast } from '@/shell/feedback'
import { failureText } from '@/shell/feedback/useSending'
import { createCanvasView } from './canvas/view'
import { createMindMapEditor, type MindMapEditor } from './editor/createEditor'
import { isValidViewport } from './layout/layout'
import type { MindMapList } from './list/useMindMapList'
import { createMindMapSaving } from './saving'

export interface OpenMap {
  /** Of this opening: it stays when the document goes on in another map. */
  turn: number
  map: MindMap
  editor: MindMapEditor
  view: ReturnType<typeof createCanvasView>
}

const viewPause = 700

/** The map on the screen, and the saving of all that were. */
export function useOpenMap(list: MindMapList) {
  const [open, setOpen] = useState<OpenMap | null>(null)
  const [, redraw] = useState(0)
  const [ask] = useState(latest)
  const now = useRef({ open, list })
  now.current = { open, list }

  const { saving, show } = useMemo(() => {
    const isOpen = (id: string) => now.current.open?.map.id === id
    const saving = createMindMapSaving({
      onState: () => redraw((count) => count + 1),
      onSaved(map) {
        const { id, title, updatedAt, version } = map
        now.current.list.change(id, { title, updatedAt, version })
        if (isOpen(id)) setOpen((last) => last && { ...last, map })
      },
      onTaken(map) {
        if (isOpen(map.id)) now.current.open?.editor.replace(map)
      },
      onMoved(oldId, copy, isGone) {
        now.current.list.add(copy)
        void now.current.list.load()
        // The window goes on in the copy; the editor keeps all that it knows.
        if (isOpen(oldId)) setOpen((last) => last && { ...last, map: copy })
        toast.info(t(isGone ? 'mindMap.goneCopy' : 'mindMap.conflictCopy', { title: copy.title }), 8000)
      },
      onRefused: (error) => toast.error(failureText(error, t('mindMap.unsaved'))),
    })

    function show(map: MindMap) {
      saving.opened(map)
      let timer = 0
      const current = () => (now.current.open?.editor === editor ? now.current.open.map : map)
      const editor = createMindMapEditor(map, (document, title) => {
        if (title !== undefined) now.current.list.change(current().id, { title })
        saving.schedule(current(), document, title)
      })
      const view = createCanvasView((viewport) => {
        clearTimeout(timer)
        timer = window.setTimeout(
          () => editor.run(({ document }) => ({ document: { ...document, viewport }, kind: 'quiet' })),
          viewPause,
        )
      })
      const { viewport } = editor.getState().document
      if (isValidViewport(viewport) && viewport.userSet) view.set(viewport)
      setOpen({ turn: Date.now(), map, editor, view })
    }
    return { saving, show }
  }, [])

  const leave = useCallback(() => now.current.open?.editor.commit(), [])
  const close = useCallback(() => {
    ask()
    leave()
    setOpen(null)
  }, [ask, leave])

  const openMindMap = useCallback(
    async (id: string) => {
      const isLatest = ask()
      leave()
      try {
        const map = await api.getMindMap(id)
        if (isLatest()) show(map)
      } catch (failure) {
        if (isLatest()) toast.error(failureText(failure, t('mindMap.loadFailed')))
      }
    },
    [ask, leave, show],
  )

  useEffect(() => {
    saving.resume()
    /** A window that comes to the front shows what others did meanwhile. */
    const readAgain = async () => {
      const shown = now.current.open
      if (document.hidden || !shown || shown.editor.getState().editingId || saving.hasUnsaved(shown.map.id)) return
      const map = await api.getMindMap(shown.map.id).catch(() => null)
      const isStill = now.current.open?.editor === shown.editor && !saving.hasUnsaved(shown.map.id)
      if (!map || !isStill || map.version <= shown.map.version) return
      saving.opened(map)
      shown.editor.replace(map)
      setOpen((last) => last && { ...last, map })
    }
    const flush = () => {
      leave()
      saving.flush()
    }
    const guard = (event: BeforeUnloadEvent) => {
      leave()
      saving.keepAll()
      if (saving.hasUnkept()) event.preventDefault()
    }
    const keep = () => saving.keepAll()
    document.addEventListener('visibilitychange', readAgain)
    window.addEventListener('focus', readAgain)
    window.addEventListener('online', flush)
    window.addEventListener('beforeunload', guard)
    window.addEventListener('pagehide', keep)
    const stops = [on('sorna:before-note-switch', flush), realtimeClient.on('open', () => saving.flush())]
    return () => {
      document.removeEventListener('visibilitychange', readAgain)
      window.removeEventListener('focus', readAgain)
      window.removeEventListener('online', flush)
      window.removeEventListener('beforeunload', guard)
      window.removeEventListener('pagehide', keep)
      for (const stop of stops) stop()
      ask()
      leave()
      saving.stop()
    }
  }, [saving, leave, ask])

  return { open, openMindMap, close, saveState: open ? saving.stateOf(open.map.id) : ('saved' as const) }
}
