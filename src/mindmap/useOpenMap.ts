import { useCallback, useEffect, useRef, useState } from 'react'
import { api } from '@/api'
import { classifyFailure } from '@/api/failures'
import { followList } from '@/api/followList'
import { realtimeClient } from '@/api/realtime'
import type { MindMap } from '@/api/records'
import { t } from '@/i18n'
import { messageOf, statusOf } from '@/lib/errors'
import { on } from '@/lib/events'
import { latest } from '@/lib/latest'
import { createRetryBackoff } from '@/lib/retryBackoff'
import { useLatest } from '@/lib/useLatest'
import { toast } from '@/shell/feedback'
import { type CanvasView, createCanvasView } from './canvas/view'
import { readMap } from './copies'
import { parseMindMapData } from './document'
import { createMindMapEditor, type MindMapEditor, mayWriteIn } from './editor/createEditor'
import { isValidViewport } from './layout/layout'
import type { MindMapList } from './list/useMindMapList'
import { mindMapSaving as saving } from './saving'
import './texts'

export interface OpenMap {
  /** Identifies this opening. It doesn't change when the document is saved as a new map. */
  turn: number
  map: MindMap
  /** The map that changes are saved to. A conflict copy replaces it. */
  home: { map: MindMap }
  editor: MindMapEditor
  view: CanvasView
}

const viewDelay = 700

/** Opens and closes a map, saves its changes, and shows changes by others. */
export function useOpenMap(list: MindMapList) {
  const [open, setOpen] = useState<OpenMap | null>(null)
  const [, redraw] = useState(0)
  const [ask] = useState(latest)
  const [tries] = useState(createRetryBackoff)
  const now = useLatest({ open, list })
  /** The newest version reported for each map. */
  const told = useRef(new Map<string, number>())
  const isReading = useRef(false)

  const show = useCallback((map: MindMap) => {
    // The previous map may have been edited while this one was loading.
    now.current.open?.editor.commit()
    saving.opened(map)
    const waiting = saving.waiting(map.id)
    const home = { map }
    let timer: ReturnType<typeof setTimeout> | undefined
    const shown = waiting ? { ...map, data: JSON.stringify(waiting) } : map
    const editor = createMindMapEditor(shown, (document, title) => {
      if (title !== undefined) now.current.list.change(home.map.id, { title })
      saving.schedule(home.map, document, title)
    })
    const view = createCanvasView((viewport) => {
      clearTimeout(timer)
      timer = setTimeout(
        () => editor.run(({ document }) => ({ document: { ...document, viewport }, kind: 'quiet' })),
        viewDelay,
      )
    })
    const { viewport } = editor.getState().document
    if (isValidViewport(viewport) && viewport.userSet) view.set(viewport)
    setOpen({ turn: Date.now(), home, map, editor, view })
  }, [])

  const follow = useCallback((id: string, map: MindMap) => {
    const shown = now.current.open
    if (shown?.map.id !== id) return
    shown.home.map = map
    setOpen({ ...shown, map })
  }, [])

  const isBehind = useCallback(() => {
    const map = now.current.open?.home.map
    return !!map && (told.current.get(map.id) ?? 0) > map.version
  }, [])

  /** Shows changes by others. If there are unsaved changes, the next save merges them instead. */
  const readAgain = useCallback(async (): Promise<void> => {
    const shown = now.current.open
    if (!shown || isReading.current || isBusy(shown)) return
    const { id } = shown.home.map
    const heard = told.current.get(id)
    const forget = () => told.current.get(id) === heard && told.current.delete(id)
    isReading.current = true
    const map = await api.getMindMap(id).catch((error) => {
      if (classifyFailure(error) !== 'rejected') tries.tryLater(readAgain)
      else forget()
      return null
    })
    isReading.current = false
    if (!map) return
    tries.end()
    if (now.current.open?.editor === shown.editor && shown.home.map.id === id) {
      if (isBusy(shown)) return
      forget()
      const newer = map.version > shown.home.map.version && parseMindMapData(map.data)
      if (newer) {
        saving.opened(map)
        shown.editor.join(newer)
        follow(id, map)
      }
    }
    if (isBehind()) void readAgain()
  }, [tries, follow, isBehind])

  const catchUp = useCallback(() => {
    if (isBehind()) void readAgain()
  }, [isBehind, readAgain])

  const hear = useCallback(
    ({ id, version }: Pick<MindMap, 'id' | 'version'>) => {
      told.current.set(id, Math.max(version, told.current.get(id) ?? 0))
      catchUp()
    },
    [catchUp],
  )

  const editor = open?.editor
  useEffect(() => {
    catchUp()
    return editor?.subscribe(catchUp)
  }, [editor, catchUp])

  useEffect(() => {
    const stop = realtimeClient.on('mindmap:updated', ({ mindMapId, version, actorConnectionId }) => {
      if (actorConnectionId && actorConnectionId === realtimeClient.getConnectionId()) return
      hear({ id: mindMapId, version })
    })
    return () => {
      stop()
      tries.end()
    }
  }, [hear, tries])

  useEffect(() => {
    return saving.tell({
      onState: () => redraw((count) => count + 1),
      onSaved: (map) => {
        const { id, title, updatedAt, version } = map
        now.current.list.change(id, { title, updatedAt, version })
        follow(id, map)
        catchUp()
      },
      onJoined: (id, document) => {
        if (now.current.open?.map.id === id) now.current.open.editor.join(document)
      },
      // The window continues with the copy, and the editor keeps its state.
      onMoved: (oldId, copy) => {
        now.current.list.add(copy)
        void now.current.list.load()
        follow(oldId, copy)
      },
    })
  }, [follow, catchUp])

  const leave = useCallback(() => now.current.open?.editor.commit(), [])
  const close = useCallback(() => {
    ask()
    leave()
    setOpen(null)
  }, [ask, leave])

  /** Updates title and rights, and closes a deleted map unless it has unsaved changes. */
  const lookAfter = useCallback(async (): Promise<boolean> => {
    const shown = now.current.open
    if (!shown) return true
    const { id } = shown.home.map
    const isLeft = () => now.current.open?.editor !== shown.editor || shown.home.map.id !== id || isWrittenIn(shown)
    try {
      const map = await api.getMindMap(id)
      if (isLeft()) return true
      if (mayWriteIn(map) !== shown.editor.canWrite) show(map)
      else if (map.title !== shown.home.map.title) follow(id, { ...shown.home.map, title: map.title })
      return true
    } catch (error) {
      if (statusOf(error) === 404 && !isLeft()) {
        close()
        toast.info(t('mindMap.deletedByOthers'))
      }
      return classifyFailure(error) === 'rejected'
    }
  }, [follow, show, close])

  useEffect(() => followList('mindmaps', lookAfter), [lookAfter])
  const { mayWrite } = list
  // biome-ignore lint/correctness/useExhaustiveDependencies: checks again after changes of the role
  useEffect(() => void lookAfter(), [lookAfter, mayWrite])

  const openMindMap = useCallback(
    async (id: string) => {
      const isLatest = ask()
      leave()
      try {
        const map = await readMap(id, (coming) => coming.then(hear, () => {}))
        if (isLatest()) show(map)
      } catch (error) {
        if (isLatest()) toast.error(messageOf(error, t('mindMap.loadFailed')))
      }
    },
    [ask, leave, show, hear],
  )

  useEffect(() => {
    saving.resume()
    const flush = () => saving.flush()
    const guard = (event: BeforeUnloadEvent) => {
      saving.keepAll()
      if (saving.hasUnkept()) event.preventDefault()
    }
    const keep = () => saving.keepAll()
    const listening = new AbortController()
    const { signal } = listening
    document.addEventListener('visibilitychange', readAgain, { signal })
    window.addEventListener('focus', readAgain, { signal })
    window.addEventListener('online', flush, { signal })
    window.addEventListener('beforeunload', guard, { signal })
    window.addEventListener('pagehide', keep, { signal })
    /** Changes made while offline aren't reported later, so the map is loaded again. */
    const comeBack = () => {
      saving.flush()
      void readAgain()
    }
    const stops = [on('sorna:before-note-switch', flush), realtimeClient.on('open', comeBack)]
    return () => {
      listening.abort()
      for (const stop of stops) stop()
      ask()
      leave()
      flush()
    }
  }, [leave, ask, readAgain])

  return { open, openMindMap, close, saveState: open ? saving.stateOf(open.map.id) : ('saved' as const) }
}

const isWrittenIn = ({ editor, home }: OpenMap) =>
  editor.getState().editingId !== null || saving.hasUnsaved(home.map.id)

const isBusy = (shown: OpenMap) => document.hidden || isWrittenIn(shown)
