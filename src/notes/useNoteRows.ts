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
  /** What the list shows, in its order. */
  rows: NoteListItem[]
  /** Changes when other notes are asked for, and only then. */
  query: string
  /** What the rows say isn't the truth yet. */
  isLoading: boolean
  hasFailed: boolean
  reload(): Promise<void>
}

/** Other people's saves arrive one by one; the list loads once for all of them. */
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

/** The notes of the view, loaded whenever it changes and kept right by what the server tells. */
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
    // No row of the view before may pass for one of this.
    if (query !== loadedQuery.current) actions.setNotes([])
    loadedQuery.current = query
    /** What is found in a note is shown as it was found. */
    const show = (loaded: NoteListItem[]) =>
      actions.setNotes(view.viewMode === 'search' ? loaded : listItemsWithUnsentText(loaded))
    function fail(error: unknown): void {
      if (!isLatest() || isAbort(error)) return
      console.warn('[NoteList] fetch notes failed', error)
      setFailed(true)
    }
    /** The server keeps silent, and the device's own list is shown. */
    function follow(coming: Promise<NoteListItem[]>): void {
      if (!isLatest()) return
      tries.end()
      const { notes } = getState()
      coming.then(
        (late) => {
          if (!isLatest()) return
          // What was done in the list meanwhile may be news to this answer.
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
    // This was the device's own list, or none. The next one comes once the server answers.
    async function askAgain(): Promise<void> {
      try {
        await readCurrentSpaceListing(getCurrentWorkspace())
        if (isLatest()) await Promise.all([reload(), actions.refreshNotebooks()])
      } catch {
        if (isLatest()) tries.tryLater(askAgain)
      }
    }
    try {
      // Rows that the server has sent are newer than this device's copy.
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

  // biome-ignore lint/correctness/useExhaustiveDependencies: another query or a raised token is what loads again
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

/** Only the notebooks tell which notes a password hides, so there are no rows before them. A space may have none. */
export function useAreNotebooksLoaded(): boolean {
  const { refreshNotebooks } = useAppActions()
  const hasNotebooks = useAppValue((state) => state.notebooks.length > 0)
  const workspaceId = useCurrentWorkspace()
  /** The space that may have none: it was asked. */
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
    /** `lacking`: a note that the list doesn't show. One that was made here is on its way there. */
    const reloadSoon = (lacking = '') => {
      reasons.add(lacking)
      timer ??= setTimeout(() => {
        timer = undefined
        const shownIds = new Set(getState().notes.map(({ id }) => id))
        if ([...reasons].some((id) => !shownIds.has(id))) actions.refreshNotes()
        reasons.clear()
      }, reloadDelay)
    }
    // Ten people who write would have a long list sorted anew ten times a second.
    const waiting = new Map<string, Partial<NoteListItem>>()
    let changeTimer: ReturnType<typeof setTimeout> | undefined
    const showWaiting = () => {
      changeTimer = waiting.size > 0 ? setTimeout(showWaiting, changeDelay) : undefined
      for (const [id, change] of waiting) {
        const row = getState().notes.find((one) => one.id === id)
        // The list may have come anew meanwhile.
        const isOlder = row && change.version !== undefined && change.version < row.version
        if (row && !isOlder) actions.updateNoteInList({ id, ...change })
      }
      waiting.clear()
    }
    const showChange = ({ note }: RealtimeMessages['note:list-updated']) => {
      // Icons are the cards' own business.
      if (!note?.id || note.icon !== undefined) return
      const row = getState().notes.find(({ id }) => id === note.id)
      if (!row) {
        if (mayBelongToView(note, shown.current.view)) reloadSoon(note.id)
        return
      }
      const known = listedFields.filter((field) => note[field] !== undefined)
      const change = Object.fromEntries(known.map((field) => [field, note[field]]))
      // Only the next list says how long a new text is.
      const shownChange = { ...change, ...('contentText' in change && { textLength: undefined }) }
      waiting.set(note.id, { ...waiting.get(note.id), ...shownChange })
      if (!changeTimer) showWaiting()
      // It may have left the view.
      if (!mayBelongToView(note, shown.current.view)) reloadSoon()
    }
    const unsubscribe = [
      realtimeClient.on('notes:imported', ({ source }) => {
        // A refresh of this page has brought its lists already.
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
  // Whoever deleted it in this window has taken it away already.
  if (!noteId || (connectionId && message.actorConnectionId === connectionId)) return
  console.info('[NoteList] note:deleted received', { noteId, trashed: message.trashed, connectionId })
  actions.removeNoteFromList(noteId)
  actions.removeNoteTab(noteId)
  // The next sync run mends the device's copy in any case.
  updateLocalCopy(noteId, !!message.trashed).catch(() => {})
  syncNow().catch(() => {})
}

async function updateLocalCopy(noteId: string, isTrashed: boolean): Promise<void> {
  if (!isTrashed) {
    await deleteNote(noteId)
    return
  }
  const note = await getNote(noteId)
  if (note) await putNote({ ...note, isTrashed: 1, trashedAt: new Date().toISOString() })
}

/** How many notes of the view changed on which day; asked for while the calendar is open. */
export function useDayCounts(view: NoteListView, isOpen: boolean): ReadonlyMap<string, number> {
  const [notes, setNotes] = useState<readonly NoteListItem[]>([])
  const locked = useLockedNotebookIds()
  const refreshToken = useAppValue(({ notesRefreshToken }) => notesRefreshToken)
  const whole = { ...view, day: null }
  const request = useEffectEvent(() => requestNotes(whole))
  const query = noteListQuery(whole)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another query or a raised token is what counts again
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

/** The tags with their counts; the list's filter can do without them. */
export async function reloadTags(actions: AppActions): Promise<void> {
  try {
    actions.setTags(await api.getTags())
  } catch {
    // The old ones stay.
  }
}
