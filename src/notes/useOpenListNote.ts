/*
 * Returns a function that brings a note onto the screen. If the note is already the active one,
 * only its tab and the mobile view change and a pending load is cancelled. Otherwise the note is
 * requested through the loader, with a summary from its list row, and becomes active and gets its
 * tab only in `onSuccess`.
 */
import { useCallback, useRef } from 'react'
import { api } from '@/api'
import type { Note } from '@/api/records'
import { useUserPreferences } from '@/auth/UserPreferencesProvider'
import { t } from '@/i18n'
import { announce } from '@/lib/events'
import { useAppActions, useAppSnapshot } from '@/shell/store'
import { useNoteLoader } from './useNoteLoader'

/** Opens a note of the list in the editor. Always the same function. */
export function useOpenListNote(): (noteId: string) => void {
  const actions = useAppActions()
  const getState = useAppSnapshot()
  const { loadNote, cancelNoteLoad } = useNoteLoader()
  const { prefs } = useUserPreferences()
  // The ref lets the callback read the current preference, even when a load ends after the setting
  // changed, without depending on it and so becoming a new function.
  const hasTabs = useRef(prefs.enableNoteTabs)
  hasTabs.current = prefs.enableNoteTabs

  return useCallback(
    (noteId) => {
      const openTab = (note: Note) => {
        if (!hasTabs.current) return
        const { id, title, notebookId, workspaceId, isLocked, isTrashed, updatedAt } = note
        const contentFormat = note.contentFormat
        actions.openNoteTab({ id, title, notebookId, workspaceId, contentFormat, isLocked, isTrashed, updatedAt })
      }
      const { activeNote, notes, noteLoadingState } = getState()
      if (activeNote?.id === noteId) {
        // It is on the screen with whatever was typed into it, so nothing is loaded over it.
        if (noteLoadingState.pendingNoteId) cancelNoteLoad()
        openTab(activeNote)
        actions.setMobileView('editor')
        return
      }
      announce('sorna:before-note-switch')
      actions.setMobileView('editor')
      // The note may not be in the loaded list. The summary then has the untitled label and an
      // empty notebook id.
      const row = notes.find((note) => note.id === noteId)
      void loadNote({
        noteId,
        summary: {
          title: row?.title || t('common.untitledNote'),
          notebookId: row?.notebookId ?? '',
          contentFormat: row?.contentFormat,
        },
        request: () => api.getNote(noteId),
        onSuccess(note) {
          actions.setActiveNote(note)
          openTab(note)
        },
      })
    },
    [actions, getState, loadNote, cancelNoteLoad],
  )
}
