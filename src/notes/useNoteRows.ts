import { useCallback, useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import { api } from '@/api'
import { isAbort } from '@/api/callServer'
import { classifyFailure } from '@/api/failures'
import { type RealtimeMessages, realtimeClient } from '@/api/realtime'
import type { NoteListItem } from '@/api/records'
import { readCurrentSpaceListing } from '@/api/routeHelpers'
import { getCurrentWorkspace } from '@/api/session'
import { latest } from '@/lib/latest'
import { createRetryBackoff } from '@/lib/retryBackoff'
import { useLatest } from '@/lib/useLatest'
import { deleteNote, getNote, isOfflineDataMode, listItemsWithUnsentText, putNote, syncNow } from '@/offline'
import { type AppActions, useAppActions, useAppSnapshot, useAppValue } from '@/shell/store'
import { useCurrentWorkspace } from '@/workspace/workspaces'
import { withTitlesOfNow } from './listedLinks'
import { countNotesByDay, mayBelongToView, type NoteListView, noteListQuery, requestNotes } from './listQuery'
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
const changeDelay = 400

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
  const isAsking = useAppValue(({ isLoading }) => isLoading)
  const [answeredQuery, setAnsweredQuery] = useState('')
  const [hasFailed, setFailed] = useState(false)
  const query = noteListQuery(view)
  const shown = useLatest({ view, query })
  const [ask] = useState(latest)
  const [tries] = useState(createRetryBackoff)
  const loadedQuery = useRef('')

  const reload = useCallback(async () => {
    const { view, query } = shown.current
    const isLatest = ask()
    actions.setLoading(true)
    setFailed(false)
    // Rows of the previous view must not appear in this one.
    if (query !== loadedQuery.current) actions.setNotes([])
    loadedQuery.current = query
    /** Search results show the text in which the server found the match, without unsent changes. */
    const show = (loaded: NoteListItem[]) =>
      actions.setNotes(view.viewMode === 'search' ? loaded : listItemsWithUnsentText(loaded))
    function fail(error: unknown): void {
      if (!isLatest() || isAbort(error)) return
      console.warn('[NoteList] fetch notes failed', error)
      setFailed(true)
    }
    /** Replaces the list of this device with the server's as soon as a slow response arrives. */
    function follow(coming: Promise<NoteListItem[]>): void {
      if (!isLatest()) return
      tries.end()
      const { notes } = getState()
      coming.then(
        (late) => {
          if (!isLatest()) return
          // The answer may not include changes made in the list in the meantime.
          if (getState().notes === notes) show(late)
          else void reload()
        },
        (error) => {
          if (!isLatest()) return
          if (classifyFailure(error) !== 'rejected') tries.tryLater(askAgain)
          else {
            actions.setNotes([])
            fail(error)
          }
        },
      )
    }
    // Loads again as soon as the server responds. Until then, the list of this device is shown, or none.
    async function askAgain(): Promise<void> {
      try {
        await readCurrentSpaceListing(getCurrentWorkspace())
        if (isLatest()) await Promise.all([reload(), actions.refreshNotebooks()])
      } catch {
        if (isLatest()) tries.tryLater(askAgain)
      }
    }
    try {
      // Rows already received from the server are newer than the copy on this device.
      const loaded = await requestNotes(view, getState().notes.length > 0 ? undefined : follow)
      if (isLatest()) show(loaded)
    } catch (error) {
      fail(error)
    }
    if (!isLatest()) return
    setAnsweredQuery(query)
    actions.setLoading(false)
    if (isOfflineDataMode()) tries.tryLater(askAgain)
    else tries.end()
  }, [actions, ask, getState, tries])

  // biome-ignore lint/correctness/useExhaustiveDependencies: reloads for another query or token
  useEffect(() => void reload(), [reload, query, refreshToken])
  useEffect(
    () => () => {
      ask()
      tries.end()
      actions.setLoading(false)
    },
    [actions, ask, tries],
  )

  useServerNews(shown, actions)
  const areNotebooksKnown = useAreNotebooksLoaded()
  const locked = useLockedNotebookIds()
  const { viewMode, sort } = view
  const rows = useMemo(() => {
    if (!areNotebooksKnown) return []
    const open = locked.size > 0 ? notes.filter(({ notebookId }) => !locked.has(notebookId)) : notes
    return withTitlesOfNow(orderNoteListRows(open, sort, viewMode))
  }, [notes, locked, areNotebooksKnown, sort, viewMode])

  const isLoading = isAsking || answeredQuery !== query || !areNotebooksKnown
  return { rows, query, isLoading, hasFailed, reload }
}

/** Loads the notebooks if necessary. Returns whether they are loaded: before, it is unknown which notes are locked. */
export function useAreNotebooksLoaded(): boolean {
  const { refreshNotebooks } = useAppActions()
  const hasNotebooks = useAppValue((state) => state.notebooks.length > 0)
  const workspaceId = useCurrentWorkspace()
  /** The space whose notebooks were loaded, even if it has none. */
  const [asked, setAsked] = useState<string | null>(null)
  useEffect(() => {
    if (!hasNotebooks) void refreshNotebooks().then(() => setAsked(workspaceId))
  }, [refreshNotebooks, hasNotebooks, workspaceId])

  return hasNotebooks || asked === workspaceId
}

function useServerNews(shown: { readonly current: { view: NoteListView } }, actions: AppActions): void {
  const getState = useAppSnapshot()
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    const reasons = new Set<string>()
    /** `lacking` is a note missing in the list, unless it was just created here. */
    const reloadSoon = (lacking = '') => {
      reasons.add(lacking)
      timer ??= setTimeout(() => {
        timer = undefined
        const shownIds = new Set(getState().notes.map(({ id }) => id))
        if ([...reasons].some((id) => !shownIds.has(id))) actions.refreshNotes()
        reasons.clear()
      }, reloadDelay)
    }
    // Changes are collected, so that the list isn't sorted several times a second while many people write.
    const waiting = new Map<string, Partial<NoteListItem>>()
    let changeTimer: ReturnType<typeof setTimeout> | undefined
    const showWaiting = () => {
      changeTimer = waiting.size > 0 ? setTimeout(showWaiting, changeDelay) : undefined
      for (const [id, change] of waiting) {
        const row = getState().notes.find((one) => one.id === id)
        // The list may have been reloaded in the meantime.
        const isOlder = row && change.version !== undefined && change.version < row.version
        if (row && !isOlder) actions.updateNoteInList({ id, ...change })
      }
      waiting.clear()
    }
    const showChange = ({ note }: RealtimeMessages['note:list-updated']) => {
      // Cards update their icons themselves.
      if (!note?.id || note.icon !== undefined) return
      const row = getState().notes.find(({ id }) => id === note.id)
      if (!row) {
        if (mayBelongToView(note, shown.current.view)) reloadSoon(note.id)
        return
      }
      const known = listedFields.filter((field) => note[field] !== undefined)
      const change = Object.fromEntries(known.map((field) => [field, note[field]]))
      // The length of the new text is only known after the next reload.
      const shownChange = { ...change, ...('contentText' in change && { textLength: undefined }) }
      waiting.set(note.id, { ...waiting.get(note.id), ...shownChange })
      if (!changeTimer) showWaiting()
      // The changed note may no longer belong to the view.
      if (!mayBelongToView(note, shown.current.view)) reloadSoon()
    }
    const unsubscribe = [
      realtimeClient.on('notes:imported', ({ source }) => {
        // A refresh by this page has updated its lists already.
        if (source === refreshSource) return
        reloadSoon()
        void actions.refreshNotebooks()
      }),
      realtimeClient.on('note:list-updated', showChange),
      realtimeClient.on('note:deleted', (message) => forgetDeletedNote(actions, message)),
    ]
    realtimeClient.connect()
    return () => {
      clearTimeout(timer)
      clearTimeout(changeTimer)
      for (const stop of unsubscribe) stop()
    }
  }, [actions, getState, shown])
}

function forgetDeletedNote(actions: AppActions, message: RealtimeMessages['note:deleted']): void {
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

/** Number of changed notes per day in the view. Loaded only while the calendar is open. */
export function useDayCounts(view: NoteListView, isOpen: boolean): ReadonlyMap<string, number> {
  const [notes, setNotes] = useState<readonly NoteListItem[]>([])
  const locked = useLockedNotebookIds()
  const refreshToken = useAppValue(({ notesRefreshToken }) => notesRefreshToken)
  const whole = { ...view, day: null }
  const request = useEffectEvent(() => requestNotes(whole))
  const query = noteListQuery(whole)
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

/** Reloads the tags with their counts. Errors are ignored, because the previous tags remain usable. */
export async function reloadTags(actions: AppActions): Promise<void> {
  try {
    actions.setTags(await api.getTags())
  } catch {
    // The old ones stay.
  }
}
