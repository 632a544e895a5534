import { useCallback } from 'react'
import { api } from '@/api'
import type { Note } from '@/api/records'
import { t } from '@/i18n'
import { announce } from '@/lib/events'
import { useNoteLoader } from '@/notes/useNoteLoader'
import { type NoteTab, useAppActions, useAppSnapshot } from '@/shell/store'

interface OpenTabOptions {
  /** The note before has handed over its text already. */
  hasLeft?: boolean
  /** A note already at hand, so that nothing is fetched. */
  note?: Note
}

/** Opens the note of a tab. Always the same function. */
export function useOpenTab() {
  const app = useAppActions()
  const getState = useAppSnapshot()
  const { loadNote, cancelNoteLoad } = useNoteLoader()

  return useCallback(
    (tab: NoteTab, { hasLeft = false, note }: OpenTabOptions = {}) => {
      const { activeNote, noteLoadingState } = getState()
      if (activeNote?.id === tab.id) {
        const { pendingNoteId } = noteLoadingState
        if (pendingNoteId && pendingNoteId !== tab.id) cancelNoteLoad()
        return
      }
      if (!hasLeft) announce('sorna:before-note-switch')
      const { id, title, notebookId = '', contentFormat } = tab
      void loadNote({
        noteId: id,
        summary: { title: title || t('editorTabs.noTitle'), notebookId, ...(contentFormat && { contentFormat }) },
        request: async () => note ?? (await api.getNote(id)),
        onSuccess(opened: Note) {
          app.setActiveNote(opened)
          app.setMobileView('editor')
          app.openNoteTab(tabOfNote(opened))
        },
      })
    },
    [app, getState, loadNote, cancelNoteLoad],
  )
}

export function tabOfNote(note: Note): NoteTab {
  const { id, title, notebookId, workspaceId, isLocked, isTrashed, updatedAt } = note
  return {
    ...{ id, title, notebookId, workspaceId, isLocked, isTrashed, updatedAt },
    contentFormat: note.contentFormat,
  }
}
