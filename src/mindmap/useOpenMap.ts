/*
 * Holds the state of the map that is open and connects its editor with saving, the list and
 * realtime messages. Edits go from the editor to `saving`, whose listener passes stored versions,
 * merges and conflict copies back into the open map. Versions reported by others are collected per
 * map, and `reload` fetches the map once nothing unsaved stands in the way. Most callbacks outlive
 * several renders, so they read the open map through `latestState` and check after each wait that
 * it is still the same one.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import { api } from '@/api'
import { classifyFailure } from '@/api/failures'
import { followList } from '@/api/followList'
import { realtimeClient } from '@/api/realtime'
import type { MindMap } from '@/api/records'
import { t } from '@/i18n'
import { messageOf, statusOf } from '@/lib/errors'
import { on } from '@/lib/events'
import { createRetryBackoff } from '@/lib/retryBackoff'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { useLatest } from '@/lib/useLatest'
import { toast } from '@/shell/feedback'
import { type CanvasView, createCanvasView } from './canvas/canvasView'
import { parseMindMapData } from './document'
import { createMindMapEditor, type MindMapEditor, mayWriteIn } from './editor/createEditor'
import { isValidViewport } from './layout/layout'
import type { MindMapList } from './list/useMindMapList'
import { readMap } from './localCopies'
import { mindMapSaving as saving } from './saving'
import './texts'

export interface OpenMap {
  /** Identifies this opening. It doesn't change when the document is saved as a new map. */
  openingId: number
  map: MindMap
  /** The map that changes are saved to. A conflict copy replaces it. */
  target: { map: MindMap }
  editor: MindMapEditor
  view: CanvasView
}

/**
 * Milliseconds without movement before the viewport is written to the document.
 */
const viewDelay = 700

/** Opens and closes a map, saves its changes, and shows changes by others. */
export function useOpenMap(list: MindMapList) {
  const [open, setOpen] = useState<OpenMap | null>(null)
  // The save state lives in `saving`, outside React, so its changes have to force a render.
  const [, redraw] = useState(0)
  const [beginRequest] = useState(trackLatestRequest)
  const [retries] = useState(createRetryBackoff)
  // Lets callbacks with a fixed identity see the current map and list instead of those from the
  // render that created them.
  const latestState = useLatest({ open, list })
  /** The newest version reported for each map. */
  const reported = useRef(new Map<string, number>())
  // Allows one read at a time. Calls made meanwhile return at once, and the check at the end of
  // `reload` makes up for them.
  const isReading = useRef(false)

  const showMap = useCallback((map: MindMap) => {
    // The previous map may have been edited while this one was loading.
    latestState.current.open?.editor.commit()
    saving.recordLoadedMap(map)
    const unsentDocument = saving.getUnsentDocument(map.id)
    // The editor's callback keeps this object, not the map in it. When `updateMap` replaces
    // `target.map`, later changes are therefore saved to the new map without creating another
    // editor.
    const target = { map }
    let timer: ReturnType<typeof setTimeout> | undefined
    // Unsent changes are shown in place of the loaded data, while `target` keeps the map as it was
    // loaded.
    const shown = unsentDocument ? { ...map, data: JSON.stringify(unsentDocument) } : map
    const editor = createMindMapEditor(shown, (document, title) => {
      if (title !== undefined) latestState.current.list.update(target.map.id, { title })
      saving.schedule(target.map, document, title)
    })
    const view = createCanvasView((viewport) => {
      // Each movement restarts the timer, so a long pan leads to one document change, not
      // hundreds.
      clearTimeout(timer)
      timer = setTimeout(
        () => editor.run(({ document }) => ({ document: { ...document, viewport }, kind: 'quiet' })),
        viewDelay,
      )
    })
    const { viewport } = editor.getState().document
    // Only a viewport that the user chose is restored.
    if (isValidViewport(viewport) && viewport.userSet) view.set(viewport)
    setOpen({ openingId: Date.now(), target, map, editor, view })
  }, [])

  const updateMap = useCallback((id: string, map: MindMap) => {
    // Results can arrive after another map was opened, and must not replace that one.
    const shown = latestState.current.open
    if (shown?.map.id !== id) return
    // Mutated on purpose: the spread below copies the reference, so the editor's callback and the
    // new state share this target.
    shown.target.map = map
    setOpen({ ...shown, map })
  }, [])

  const isOutdated = useCallback(() => {
    const map = latestState.current.open?.target.map
    return !!map && (reported.current.get(map.id) ?? 0) > map.version
  }, [])

  /** Shows changes by others. If there are unsaved changes, the next save merges them instead. */
  const reload = useCallback(async (): Promise<void> => {
    const shown = latestState.current.open
    if (!shown || isReading.current || isReloadBlocked(shown)) return
    const { id } = shown.target.map
    const reportedVersion = reported.current.get(id)
    // Removes the report only if no other arrived during the read. If 7 was reported before the
    // read and 8 during it, the entry stays, and the last line of `reload` reads again.
    const clearReportedVersion = () => reported.current.get(id) === reportedVersion && reported.current.delete(id)
    isReading.current = true
    const map = await api.getMindMap(id).catch((error) => {
      // A rejected request would fail again, so its report is dropped and stops triggering reads.
      // Other failures are tried again later.
      if (classifyFailure(error) !== 'rejected') retries.tryLater(reload)
      else clearReportedVersion()
      return null
    })
    isReading.current = false
    if (!map) return
    retries.end()
    // During the request the user may have opened another map, or a conflict copy may have become
    // the target. The response is then ignored.
    if (latestState.current.open?.editor === shown.editor && shown.target.map.id === id) {
      // Typing may have begun during the request. The report is kept, so a later change of the
      // editor state tries again.
      if (isReloadBlocked(shown)) return
      clearReportedVersion()
      // An equal or older version changes nothing here.
      const newer = map.version > shown.target.map.version && parseMindMapData(map.data)
      if (newer) {
        saving.recordLoadedMap(map)
        shown.editor.mergeRemote(newer)
        updateMap(id, map)
      }
    }
    // Also serves a map opened during the read, whose own reload was turned away by `isReading`.
    if (isOutdated()) void reload()
  }, [retries, updateMap, isOutdated])

  const reloadIfOutdated = useCallback(() => {
    if (isOutdated()) void reload()
  }, [isOutdated, reload])

  const onVersionReported = useCallback(
    ({ id, version }: Pick<MindMap, 'id' | 'version'>) => {
      // Reports may arrive out of order: after 5, a late 4 leaves 5 in place.
      reported.current.set(id, Math.max(version, reported.current.get(id) ?? 0))
      reloadIfOutdated()
    },
    [reloadIfOutdated],
  )

  const editor = open?.editor
  useEffect(() => {
    reloadIfOutdated()
    // A reload that was blocked by editing gets another chance with each change of the editor
    // state.
    return editor?.subscribe(reloadIfOutdated)
  }, [editor, reloadIfOutdated])

  useEffect(() => {
    const stop = realtimeClient.on('mindmap:updated', ({ mindMapId, version, actorConnectionId }) => {
      // Skips the echo of this connection's own saves. A message without a connection id counts as
      // a change by others.
      if (actorConnectionId && actorConnectionId === realtimeClient.getConnectionId()) return
      onVersionReported({ id: mindMapId, version })
    })
    return () => {
      stop()
      retries.end()
    }
  }, [onVersionReported, retries])

  useEffect(() => {
    return saving.setListener({
      onStateChange: () => redraw((count) => count + 1),
      onSaved: (map) => {
        const { id, title, updatedAt, version } = map
        latestState.current.list.update(id, { title, updatedAt, version })
        updateMap(id, map)
        // While changes were unsaved, reloads were blocked, so a version reported in that time is
        // fetched now.
        reloadIfOutdated()
      },
      onMerged: (id, document) => {
        if (latestState.current.open?.map.id === id) latestState.current.open.editor.mergeRemote(document)
      },
      // The window continues with the copy, and the editor keeps its state.
      onSavedAsCopy: (oldId, copy) => {
        latestState.current.list.addToList(copy)
        void latestState.current.list.load()
        // The open map is still found by its old id. From here on, changes are saved to the copy.
        updateMap(oldId, copy)
      },
    })
  }, [updateMap, reloadIfOutdated])

  const commitEditing = useCallback(() => latestState.current.open?.editor.commit(), [])
  const close = useCallback(() => {
    beginRequest() // drops pending responses
    commitEditing()
    setOpen(null)
  }, [beginRequest, commitEditing])

  /** Updates title and rights, and closes a deleted map unless it has unsaved changes. */
  const refreshTitleAndRights = useCallback(async (): Promise<boolean> => {
    const shown = latestState.current.open
    if (!shown) return true
    const { id } = shown.target.map
    // Evaluated after the response, in the success and the failure case. Unsaved text also makes
    // it obsolete, which keeps a deleted map open until that text is saved.
    const isResponseObsolete = () =>
      latestState.current.open?.editor !== shown.editor || shown.target.map.id !== id || hasUnsavedText(shown)
    try {
      const map = await api.getMindMap(id)
      if (isResponseObsolete()) return true
      // Changed rights need a new editor. For a new title, the old version and data are kept, so
      // that `reload` still recognizes a newer document.
      if (mayWriteIn(map) !== shown.editor.canWrite) showMap(map)
      else if (map.title !== shown.target.map.title) updateMap(id, { ...shown.target.map, title: map.title })
      return true
    } catch (error) {
      if (statusOf(error) === 404 && !isResponseObsolete()) {
        close()
        toast.info(t('mindMap.deletedByOthers'))
      }
      // False is returned only for failures that aren't rejections. Having no open map or an
      // obsolete response counts as success.
      return classifyFailure(error) === 'rejected'
    }
  }, [updateMap, showMap, close])

  useEffect(() => followList('mindmaps', refreshTitleAndRights), [refreshTitleAndRights])
  const { mayWrite } = list
  // biome-ignore lint/correctness/useExhaustiveDependencies: checks again after changes of the role
  useEffect(() => void refreshTitleAndRights(), [refreshTitleAndRights, mayWrite])

  const openMindMap = useCallback(
    async (id: string) => {
      // If two maps are opened quickly, only the later one is shown. `close` begins a request too,
      // so a response after closing doesn't open the map again.
      const isLatest = beginRequest()
      commitEditing()
      try {
        // A late response is used only for its version, which leads to a reload if it is newer
        // than what is shown.
        const map = await readMap(id, (lateResponse) => lateResponse.then(onVersionReported, () => {}))
        if (isLatest()) showMap(map)
      } catch (error) {
        if (isLatest()) toast.error(messageOf(error, t('mindMap.loadFailed')))
      }
    },
    [beginRequest, commitEditing, showMap, onVersionReported],
  )

  useEffect(() => {
    saving.resume()
    const flush = () => saving.flush()
    const onBeforeUnload = (event: BeforeUnloadEvent) => {
      // Stores first, then asks: the browser's warning is requested only if something couldn't be
      // stored.
      saving.storeAllLocally()
      if (saving.hasUnstored()) event.preventDefault()
    }
    const storeChanges = () => saving.storeAllLocally()
    const controller = new AbortController()
    const { signal } = controller
    // This event also fires when the page gets hidden, and `reload` returns early in that case.
    document.addEventListener('visibilitychange', reload, { signal })
    window.addEventListener('focus', reload, { signal })
    window.addEventListener('online', flush, { signal })
    window.addEventListener('beforeunload', onBeforeUnload, { signal })
    window.addEventListener('pagehide', storeChanges, { signal })
    /** Changes made while offline aren't reported later, so the map is loaded again. */
    const onReconnect = () => {
      saving.flush()
      void reload()
    }
    const unsubscribers = [on('sorna:before-note-switch', flush), realtimeClient.on('open', onReconnect)]
    // The order matters: committing turns the text being edited into a change, which the flush can
    // then send.
    return () => {
      controller.abort()
      for (const stop of unsubscribers) stop()
      beginRequest()
      commitEditing()
      flush()
    }
  }, [commitEditing, beginRequest, reload])

  return { open, openMindMap, close, saveState: open ? saving.getSaveState(open.map.id) : ('saved' as const) }
}

/**
 * Text in an open edit field isn't part of the document yet, so it is checked separately from the
 * changes known to `saving`.
 */
const hasUnsavedText = ({ editor, target }: OpenMap) =>
  editor.getState().editingId !== null || saving.hasUnsaved(target.map.id)

const isReloadBlocked = (shown: OpenMap) => document.hidden || hasUnsavedText(shown)
