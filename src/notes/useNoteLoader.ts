import { useMemo } from 'react'
import type { Note } from '@/api/records'
import { announce } from '@/lib/events'
import { hasUnsentSharedText, isEditedInDocument, loadDraft, loadOfflineQueue, traceStep } from '@/offline'
import { type AppActions, type AppState, findPane, mainPane, useAppActions, useAppSnapshot } from '@/shell/store'
import { applyLargeRichTextPolicy } from './largeNotePolicy'
import {
  type NoteLoadOptions,
  type NoteLoadResult,
  type NoteLoadSink,
  sharedNoteLoadController,
} from './noteLoadController'
import { loadNoteCachedFirst, shouldApplyRevalidatedNote } from './noteLoadSource'
import { markPerformance, measurePerformance } from './performanceMarks'

export interface NoteLoader {
  /** `onSuccess` puts the note into the store. The caller fires `sorna:before-note-switch` once before. */
  loadNote(options: Omit<NoteLoadOptions, 'sink'>): Promise<NoteLoadResult>
  retryNoteLoad(): Promise<NoteLoadResult> | null
  /** Cancels the current load and clears the error of a failed one. */
  cancelNoteLoad(): void
}

/** Returns the same functions on every render. */
export function useNoteLoader(): NoteLoader {
  const actions = useAppActions()
  const getState = useAppSnapshot()
  return useMemo(() => createNoteLoader(actions, getState), [actions, getState])
}

function createNoteLoader(actions: AppActions, getState: () => AppState): NoteLoader {
  const sink: NoteLoadSink = {
    begin: actions.beginNoteLoad,
    show: actions.showNoteLoad,
    markSlow: actions.markNoteLoadSlow,
    finish: actions.finishNoteLoad,
    fail: actions.failNoteLoad,
  }

  const onRevalidated = (remote: Note, cached: Note) => applyRevalidated(actions, getState, remote, cached)
  return {
    loadNote: (options) =>
      sharedNoteLoadController.run({
        ...options,
        sink,
        async request() {
          const { noteId, request: fetchRemote } = options
          markPerformance(`sorna:note-fetch:start:${noteId}`)
          const note = await loadNoteCachedFirst({ noteId, fetchRemote, onRevalidated })
          markPerformance(`sorna:note-fetch:end:${noteId}`)
          measurePerformance('sorna:note-fetch', `sorna:note-fetch:start:${noteId}`, `sorna:note-fetch:end:${noteId}`)
          // The policy sets the editor's runtime mode, which an outdated load must not do.
          const { pendingNoteId, error } = getState().noteLoadingState
          return pendingNoteId === noteId && error === null ? applyPolicyMeasured(note) : note
        },
      }),
    retryNoteLoad: () => sharedNoteLoadController.retry(),
    cancelNoteLoad() {
      sharedNoteLoadController.cancel()
      const { requestId, error } = getState().noteLoadingState
      if (error !== null) actions.finishNoteLoad(requestId)
    },
  }
}

/** Shows the server's copy of a note that was opened from this device, unless the note was changed here. */
export function applyRevalidated(actions: AppActions, getState: () => AppState, remote: Note, cached: Note): void {
  if (remote.version <= cached.version) return
  const place = findPane(getState(), cached.id)
  if (!place) return
  // Text may only be in the editor so far. This event saves it as a draft, and the server's copy isn't applied.
  announce('sorna:before-note-switch')
  const isInSecondPane = place !== mainPane
  const current = place.getNote(getState())
  const pendingNoteId = isInSecondPane ? null : getState().noteLoadingState.pendingNoteId
  const hasDraft = hasUnsentText(cached.id)
  if (hasDraft) traceStep(cached.id, 'open.keepsOwn', { shown: current, server: remote })
  if (!shouldApplyRevalidatedNote({ current, cached, remote, hasDraft, pendingNoteId })) return
  const opened = isInSecondPane ? applyLargeRichTextPolicy(remote, { isInSecondPane }) : applyPolicyMeasured(remote)
  const { id, title, contentText, version, updatedAt, isLocked, isTrashed } = remote
  const contentFormat = opened.contentFormat
  // For notes edited together, the shared document has the latest text and version.
  const shared = current?.contentFormat === contentFormat && isEditedInDocument(id) ? current : null
  place.setNote(actions, shared ? { ...opened, ...textOf(shared) } : opened)
  actions.updateNoteInList({ id, title, contentText, version, updatedAt })
  actions.updateNoteTab({ id, title, contentFormat, isLocked, isTrashed, updatedAt })
}

const textOf = ({ title, content, contentText, version, updatedAt }: Note) => ({
  title,
  content,
  contentText,
  version,
  updatedAt,
})

function applyPolicyMeasured(note: Note): Note {
  const [start, end] = [`sorna:editor-policy:start:${note.id}`, `sorna:editor-policy:end:${note.id}`]
  markPerformance(start)
  const opened = applyLargeRichTextPolicy(note)
  markPerformance(end)
  measurePerformance('sorna:editor-policy', start, end)
  return opened
}

/** Whether this device has text that the server hasn't confirmed, which takes precedence over the server's copy. */
function hasUnsentText(noteId: string): boolean {
  const isQueued = () => loadOfflineQueue().some((item) => item.noteId === noteId)
  return loadDraft(noteId) !== null || hasUnsentSharedText(noteId) || isQueued()
}
