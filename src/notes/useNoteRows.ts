import { useCallback, useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import { api } from '@/api'
import { isAbort } from '@/api/callServer'
import { classifyFailure } from '@/api/failures'
import { type RealtimeMessages, realtimeClient } from '@/api/realtime'
import type { NoteListItem } from '@/api/records'
import { readCurrentSpaceListing } from '@/api/routeHelpers'
import { getCurrentWorkspace } from '@/api/session'
import { createRetryBackoff } from '@/lib/retryBackoff'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { useLatest } from '@/lib/useLatest'
import { deleteNote, getNote, isOfflineDataMode, listItemsWithUnsentText, putNote, syncNow } from '@/offline'
import { type AppActions, useAppActions, useAppSnapshot, useAppValue } from '@/shell/store'
import { useCurrentWorkspace } from '@/workspace/workspaces'
import { withCurrentTitles } from './listedLinks'
import { countNotesByDay, getNoteListQuery, mayBelongToView, type NoteListView, requestNotes } from './listQuery'
import { useLockedNotebookIds } from './lockedNotebooks'
import { orderNoteListRows } from './noteSort'
import { refreshSource } from './refreshSpace'

interface NoteRows {
  rows: NoteListItem[]
  /** Changes only when other notes are requested. */
  query: string
  isLoading: boolean
  hasFailed: boolean
  reload(): Promise<void>
}

/** Milliseconds in which several changes by others cause only one reload. */
const reloadDelay = 300
const updateInterval = 400

const listedFields = [
  'title',
  'contentText',
  'updatedAt',
  'version',
  'isPinned',
  'isTrashed',
  'notebookId',
  'workspaceId',
] as const

/** Loads the notes of a view and keeps them up to date with realtime events. */
export function useNoteRows(view: NoteListView): NoteRows {
  const actions = useAppActions()
  const getState = useAppSnapshot()
  const notes = useAppValue(({ notes }) => notes)
  const refreshToken = useAppValue(({ notesRefreshToken }) => notesRefreshToken)
  const isRequesting = useAppValue(({ isLoading }) => isLoading)
  const [completedQuery, setCompletedQuery] = useState('')
  const [hasFailed, setFailed] = useState(false)
  const query = getNoteListQuery(view)
  const viewRef = useLatest({ view, query })
  const [beginRequest] = useState(trackLatestRequest)
  const [retryBackoff] = useState(createRetryBackoff)
  const requestedQuery = useRef('')

  const reload = useCallback(async () => {
    const { view, query } = viewRef.current
    const isLatest = beginRequest()
    actions.setLoading(true)
    setFailed(false)
    // Rows of the previous view must not appear in this one.
    if (query !== requestedQuery.current) actions.setNotes([])
    requestedQuery.current = query
    /** Search results show the text in which the server found the match, without unsent changes. */
    const show = (loaded: NoteListItem[]) =>
      actions.setNotes(view.viewMode === 'search' ? loaded : listItemsWithUnsentText(loaded))
    function fail(error: unknown): void {
      if (!isLatest() || isAbort(error)) return
      console.warn('[NoteList] fetch notes failed', error)
      setFailed(true)
    }
    /** Replaces the list of this device with the server's as soon as a slow response arrives. */
    function showWhenLoaded(serverRequest: Promise<NoteListItem[]>): void {
      if (!isLatest()) return
      retryBackoff.end()
      const { notes } = getState()
      serverRequest.then(
        (serverNotes) => {
          if (!isLatest()) return
          // The answer may not include changes made in the list in the meantime.
          if (getState().notes === notes) show(serverNotes)
          else void reload()
        },
        (error) => {
          if (!isLatest()) return
          if (classifyFailure(error) !== 'rejected') retryBackoff.tryLater(retryLoad)
          else {
            actions.setNotes([])
            fail(error)
          }
        },
      )
    }
    // Loads again as soon as the server responds. Until then, the list of this device is shown, or none.
    async function retryLoad(): Promise<void> {
      try {
        await readCurrentSpaceListing(getCurrentWorkspace())
        if (isLatest()) await Promise.all([reload(), actions.refreshNotebooks()])
      } catch {
        if (isLatest()) retryBackoff.tryLater(retryLoad)
      }
    }
    try {
      // Rows already received from the server are newer than the copy on this device.
      const loaded = await requestNotes(view, getState().notes.length > 0 ? undefined : showWhenLoaded)
      if (isLatest()) show(loaded)
    } catch (error) {
      fail(error)
    }
    if (!isLatest()) return
    setCompletedQuery(query)
    actions.setLoading(false)
    if (isOfflineDataMode()) retryBackoff.tryLater(retryLoad)
    else retryBackoff.end()
  }, [actions, beginRequest, getState, retryBackoff])

  // biome-ignore lint/correctness/useExhaustiveDependencies: reloads for another query or token
  useEffect(() => void reload(), [reload, query, refreshToken])
  useEffect(
    () => () => {
      beginRequest()
      retryBackoff.end()
      actions.setLoading(false)
    },
    [actions, beginRequest, retryBackoff],
  )

  useRealtimeChanges(viewRef, actions)
  const areNotebooksLoaded = useAreNotebooksLoaded()
  const locked = useLockedNotebookIds()
  const { viewMode, sort } = view
  const rows = useMemo(() => {
    if (!areNotebooksLoaded) return []
    const unlocked = locked.size > 0 ? notes.filter(({ notebookId }) => !locked.has(notebookId)) : notes
    return withCurrentTitles(orderNoteListRows(unlocked, sort, viewMode))
  }, [notes, locked, areNotebooksLoaded, sort, viewMode])

  const isLoading = isRequesting || completedQuery !== query || !areNotebooksLoaded
  return { rows, query, isLoading, hasFailed, reload }
}

/** Loads the notebooks if necessary. Returns whether they are loaded: before, it is unknown which notes are locked. */
export function useAreNotebooksLoaded(): boolean {
  const { refreshNotebooks } = useAppActions()
  const hasNotebooks = useAppValue((state) => state.notebooks.length > 0)
  const workspaceId = useCurrentWorkspace()
  /** The space whose notebooks were loaded, even if it has none. */
  const [loadedWorkspaceId, setLoadedWorkspaceId] = useState<string | null>(null)
  useEffect(() => {
    if (!hasNotebooks) void refreshNotebooks().then(() => setLoadedWorkspaceId(workspaceId))
  }, [refreshNotebooks, hasNotebooks, workspaceId])

  return hasNotebooks || loadedWorkspaceId === workspaceId
}

function useRealtimeChanges(viewRef: { readonly current: { view: NoteListView } }, actions: AppActions): void {
  const getState = useAppSnapshot()
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    const missingNoteIds = new Set<string>()
    /** With `missingNoteId`, reloads only if that note is still missing in the list after the delay. */
    const reloadSoon = (missingNoteId = '') => {
      missingNoteIds.add(missingNoteId)
      timer ??= setTimeout(() => {
        timer = undefined
        const shownIds = new Set(getState().notes.map(({ id }) => id))
        if ([...missingNoteIds].some((id) => !shownIds.has(id))) actions.refreshNotes()
        missingNoteIds.clear()
      }, reloadDelay)
    }
    // Changes are collected, so that the list isn't sorted several times a second while many people write.
    const pendingChanges = new Map<string, Partial<NoteListItem>>()
    let changeTimer: ReturnType<typeof setTimeout> | undefined
    const applyPendingChanges = () => {
      changeTimer = pendingChanges.size > 0 ? setTimeout(applyPendingChanges, updateInterval) : undefined
      for (const [id, change] of pendingChanges) {
        const row = getState().notes.find((one) => one.id === id)
        // The list may have been reloaded in the meantime.
        const isOlder = row && change.version !== undefined && change.version < row.version
        if (row && !isOlder) actions.updateNoteInList({ id, ...change })
      }
      pendingChanges.clear()
    }
    const onListUpdated = ({ note }: RealtimeMessages['note:list-updated']) => {
      // Cards update their icons themselves.
      if (!note?.id || note.icon !== undefined) return
      const row = getState().notes.find(({ id }) => id === note.id)
      if (!row) {
        if (mayBelongToView(note, viewRef.current.view)) reloadSoon(note.id)
        return
      }
      const changedFields = listedFields.filter((field) => note[field] !== undefined)
      const change = Object.fromEntries(changedFields.map((field) => [field, note[field]]))
      // The length of the new text is only known after the next reload.
      const shownChange = { ...change, ...('contentText' in change && { textLength: undefined }) }
      pendingChanges.set(note.id, { ...pendingChanges.get(note.id), ...shownChange })
      if (!changeTimer) applyPendingChanges()
      // The changed note may no longer belong to the view.
      if (!mayBelongToView(note, viewRef.current.view)) reloadSoon()
    }
    const unsubscribe = [
      realtimeClient.on('notes:imported', ({ source }) => {
        // A refresh by this page has updated its lists already.
        if (source === refreshSource) return
        reloadSoon()
        void actions.refreshNotebooks()
      }),
      realtimeClient.on('note:list-updated', onListUpdated),
      realtimeClient.on('note:deleted', (message) => removeDeletedNote(actions, message)),
    ]
    realtimeClient.connect()
    return () => {
      clearTimeout(timer)
      clearTimeout(changeTimer)
      for (const stop of unsubscribe) stop()
    }
  }, [actions, getState, viewRef])
}

function removeDeletedNote(actions: AppActions, message: RealtimeMessages['note:deleted']): void {
  const noteId = message.noteId ?? message.id
  const connectionId = realtimeClient.getConnectionId()
  // A note deleted in this window is removed already.
  if (!noteId || (connectionId && message.actorConnectionId === connectionId)) return
  console.info('[NoteList] note:deleted received', { noteId, trashed: message.trashed, connectionId })
  actions.removeNoteFromList(noteId)
  actions.removeNoteTab(noteId)
  // If this fails, the next synchronization updates the local copy.
  updateLocalCopy(noteId, !!message.trashed).catch(() => {})
  syncNow().catch(() => {})
}

async function updateLocalCopy(noteId: string, isTrashed: boolean): Promise<void> {
  if (!isTrashed) return deleteNote(noteId)
  const note = await getNote(noteId)
  if (note) await putNote({ ...note, isTrashed: 1, trashedAt: new Date().toISOString() })
}

export function useDayCounts(view: NoteListView, isOpen: boolean): ReadonlyMap<string, number> {
  const [notes, setNotes] = useState<readonly NoteListItem[]>([])
  const locked = useLockedNotebookIds()
  const refreshToken = useAppValue(({ notesRefreshToken }) => notesRefreshToken)
  const viewOfAllDays = { ...view, day: null }
  const request = useEffectEvent(() => requestNotes(viewOfAllDays))
  const query = getNoteListQuery(viewOfAllDays)
  // biome-ignore lint/correctness/useExhaustiveDependencies: counts again for another query or token
  useEffect(() => {
    if (!isOpen) return
    let isCurrent = true
    request().then(
      (loaded) => isCurrent && setNotes(loaded),
      (error) => console.warn('[calendar] fetch failed:', error),
    )
    return () => {
      isCurrent = false
    }
  }, [isOpen, query, refreshToken])

  return useMemo(() => countNotesByDay(notes.filter(({ notebookId }) => !locked.has(notebookId))), [notes, locked])
}

export async function reloadTags(actions: AppActions): Promise<void> {
  try {
    actions.setTags(await api.getTags())
  } catch {
    // The previous tags remain usable.
  }
}
