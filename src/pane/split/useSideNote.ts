/*
 * Supplies the second pane with its note: the loaded note goes to the app store, while progress
 * and errors stay in the local state of the hook. An effect starts the run on a controller that is
 * created once per component, and the controller reports back through the sink. Progress reports
 * carry a request id, so that late ones from an earlier run are dropped.
 */
import { useEffect, useState } from 'react'
import { api } from '@/api'
import type { NoteListItem } from '@/api/records'
import { t } from '@/i18n'
import { useNoteContext } from '@/notes/commands'
import { toNoteTab } from '@/notes/commands/openNote'
import { applyLargeRichTextPolicy } from '@/notes/largeNotePolicy'
import { NoteLoadController, type NoteLoadSink } from '@/notes/noteLoadController'
import { loadNoteCachedFirst } from '@/notes/noteLoadSource'
import { applyRevalidated } from '@/notes/useNoteLoader'
import {
  type AppState,
  createInitialNoteLoadingState,
  type NoteLoadingState,
  type NoteTab,
  sidePane,
} from '@/shell/store'

/** Loads the note of the second pane, unless it was moved there from the main editor. */
export function useSideNote(noteId: string, isMirror: boolean): { state: NoteLoadingState; retry(): void } {
  const context = useNoteContext()
  const [state, setState] = useState(createInitialNoteLoadingState)
  const [loadController] = useState(() => new NoteLoadController())

  useEffect(() => {
    const { app, getState, hasTabs } = context
    // The store is read once per run of the effect and isn't a dependency, so a later change of
    // the pane's note doesn't start another load.
    if (isMirror || sidePane.getNote(getState())) return
    // A tab or list entry gives the title to show while loading. For an unknown note, the untitled
    // label and an empty notebook id take its place.
    const { title, notebookId = '', contentFormat } = findKnownNote(getState(), noteId) ?? {}
    void loadController.run({
      noteId,
      summary: { title: title || t('editorTabs.noTitle'), notebookId, ...(contentFormat && { contentFormat }) },
      sink: createLoadSink(setState),
      request: () =>
        loadNoteCachedFirst({
          noteId,
          fetchRemote: () => api.getNote(noteId),
          onRevalidated: (remote, cached) => applyRevalidated(app, getState, remote, cached),
        }),
      onSuccess: (note) => {
        app.putSplitNote(applyLargeRichTextPolicy(note, { isInSecondPane: true }))
        // Whether tabs are in use is asked when the load succeeds, not when it starts.
        if (hasTabs()) app.openNoteTab(toNoteTab(note))
      },
    })
    // Runs on unmount and before the effect starts a load for another note.
    return () => loadController.cancel()
  }, [context, loadController, noteId, isMirror])

  return { state, retry: () => void loadController.retry() }
}

export function findKnownNote({ openNoteTabs, notes }: AppState, noteId: string): NoteTab | NoteListItem | undefined {
  const hasNoteId = ({ id }: { id: string }) => id === noteId
  // An open tab wins over a list entry with the same id.
  return openNoteTabs.find(hasNoteId) ?? notes.find(hasNoteId)
}

/** Applies loading progress to the state of this pane, like the store does for the main editor. */
function createLoadSink(setState: (change: (state: NoteLoadingState) => NoteLoadingState) => void): NoteLoadSink {
  function change(requestId: number, fields: Partial<NoteLoadingState>): void {
    // If request 2 is current, a report for request 1 returns the same state object, so nothing
    // changes.
    setState((state) => (state.requestId === requestId ? { ...state, ...fields } : state))
  }
  return {
    // Replaces the state without comparing ids, because it brings in the id that later reports are
    // checked against.
    begin: ({ requestId, noteId, summary, startedAt }) =>
      setState(() => ({
        ...createInitialNoteLoadingState(),
        requestId,
        startedAt,
        pendingNoteId: noteId,
        pendingSummary: summary,
      })),
    show: (requestId) => change(requestId, { visible: true }),
    markSlow: (requestId) => change(requestId, { slow: true }),
    finish: (requestId) => change(requestId, createInitialNoteLoadingState()),
    // Also sets visible, so an error appears even if the load failed before show was called.
    fail: (requestId, error) => change(requestId, { visible: true, slow: false, error }),
  }
}
