import { useEffect, useState } from 'react'
import { api } from '@/api'
import type { NoteListItem } from '@/api/records'
import { t } from '@/i18n'
import { useNoteContext } from '@/notes/commands'
import { tabOfNote } from '@/notes/commands/openNote'
import { applyLargeRichTextPolicy } from '@/notes/largeNotePolicy'
import { NoteLoadController, type NoteLoadSink } from '@/notes/noteLoadController'
import { loadNoteCachedFirst } from '@/notes/noteLoadSource'
import { applyRevalidated } from '@/notes/useNoteLoader'
import {
  type AppState,
  createInitialNoteLoadingState,
  type NoteLoadingState,
  type NoteTab,
  sidePlace,
} from '@/shell/store'

/** Loads the note of the second pane, unless it was moved there from the main editor. */
export function useSideNote(noteId: string, isMirror: boolean): { state: NoteLoadingState; retry(): void } {
  const context = useNoteContext()
  const [state, setState] = useState(createInitialNoteLoadingState)
  const [loads] = useState(() => new NoteLoadController())

  useEffect(() => {
    const { app, getState, hasTabs } = context
    if (isMirror || sidePlace.read(getState())) return
    const { title, notebookId = '', contentFormat } = findKnownNote(getState(), noteId) ?? {}
    void loads.run({
      noteId,
      summary: { title: title || t('editorTabs.noTitle'), notebookId, ...(contentFormat && { contentFormat }) },
      sink: sinkOf(setState),
      request: () =>
        loadNoteCachedFirst({
          noteId,
          fetchRemote: () => api.getNote(noteId),
          onRevalidated: (remote, cached) => applyRevalidated(app, getState, remote, cached),
        }),
      onSuccess: (note) => {
        app.putSplitNote(applyLargeRichTextPolicy(note, { isBeside: true }))
        if (hasTabs()) app.openNoteTab(tabOfNote(note))
      },
    })
    return () => loads.cancel()
  }, [context, loads, noteId, isMirror])

  return { state, retry: () => void loads.retry() }
}

/** Finds a note in the tabs or the list, to show its title while it is loading. */
export function findKnownNote({ openNoteTabs, notes }: AppState, noteId: string): NoteTab | NoteListItem | undefined {
  const isWanted = ({ id }: { id: string }) => id === noteId
  return openNoteTabs.find(isWanted) ?? notes.find(isWanted)
}

/** Applies loading progress to the state of this pane, like the store does for the main editor. */
function sinkOf(setState: (change: (state: NoteLoadingState) => NoteLoadingState) => void): NoteLoadSink {
  function change(requestId: number, fields: Partial<NoteLoadingState>): void {
    setState((state) => (state.requestId === requestId ? { ...state, ...fields } : state))
  }
  return {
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
    fail: (requestId, error) => change(requestId, { visible: true, slow: false, error }),
  }
}
