import { useEffect, useMemo, useRef } from 'react'
import { api } from '@/api'
import type { Flag, Note } from '@/api/records'
import type { NoteChange } from '@/api/routes/notes'
import { useUserPreferences } from '@/auth/UserPreferencesProvider'
import { t } from '@/i18n'
import { isQueuedWrite, messageOf } from '@/notes/commands/writeNotes'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { findShownNote, useAppActions, useAppSnapshot } from '@/shell/store'
import type { NoteController } from './controller'
import { findNeighborTab } from './tabs/tabList'
import { useOpenTab } from './tabs/useOpenTab'

export interface NoteActions {
  toggleFavorite(): Promise<void>
  togglePinned(): Promise<void>
  toggleLock(): Promise<void>
  moveTo(notebookId: string): Promise<void>
  moveToTrash(): Promise<void>
  /** Asks first. */
  askToTrash(): Promise<void>
  /** Out of the trash; the note stays open. */
  restore(): Promise<void>
}

type NoteFields = Parameters<NoteController['applyFields']>[0]

/** What the controls around an open note do with it. Always the same functions. */
export function useNoteActions(currentController: NoteController): NoteActions {
  const app = useAppActions()
  const getState = useAppSnapshot()
  const { prefs } = useUserPreferences()
  const openTab = useOpenTab()
  const latest = useRef({ controller: currentController, prefs })
  useEffect(() => {
    latest.current = { controller: currentController, prefs }
  })

  return useMemo(() => {
    /** Only the changed fields reach the open note: by the time of the answer its text may be another. */
    async function change(note: Note, fields: NoteChange & NoteFields): Promise<void> {
      const saved = await sendChange(note.id, fields)
      if (findShownNote(getState(), note.id)) latest.current.controller.applyFields(fields)
      app.updateNoteInList({ id: note.id, ...fields })
      const { isLocked, notebookId } = fields
      const inTab = { ...(isLocked !== undefined && { isLocked }), ...(notebookId !== undefined && { notebookId }) }
      app.updateNoteTab({ id: note.id, ...inTab, ...(saved?.updatedAt && { updatedAt: saved.updatedAt }) })
    }

    async function toggle(flag: 'isFavorite' | 'isPinned' | 'isLocked'): Promise<void> {
      const { note, settle } = latest.current.controller
      if (!note || note.isTrashed) return
      const value: Flag = note[flag] ? 0 : 1
      try {
        // A locked note takes no more text, so what was typed goes first.
        if (flag === 'isLocked' && value) await settle()
        await change(note, { [flag]: value })
      } catch (error) {
        console.warn(`[EditorPane] ${flag} not changed:`, error)
        toast.error(t('fixed.notes.actionFailed'))
      }
    }

    async function moveToTrash(): Promise<void> {
      const { controller, prefs } = latest.current
      const { note, isOpenLocked } = controller
      if (!note || note.isLocked || note.isTrashed || isOpenLocked) return
      const neighbor = prefs.enableNoteTabs ? findNeighborTab(getState().openNoteTabs, note.id) : undefined
      const saved = controller.settle()
      app.setActiveNote(null)
      app.removeNoteFromList(note.id)
      app.removeNoteTab(note.id)
      if (neighbor) openTab(neighbor, { hasLeft: true })
      else app.setMobileView('list')
      try {
        await saved
        // This device's lists still hold the note until the server has the change.
        if (!(await sendChange(note.id, { isTrashed: 1 }))) return
      } catch (error) {
        console.error('[EditorPane] move to trash failed:', error)
        toast.error(t('fixed.pane.trashFailed'))
      }
      void app.refreshNotebooks()
      app.refreshNotes()
    }

    return {
      toggleFavorite: () => toggle('isFavorite'),
      togglePinned: () => toggle('isPinned'),
      async toggleLock() {
        const { note, isOpenLocked, unlockHere } = latest.current.controller
        if (isOpenLocked && !note?.isLocked) return unlockHere()
        await toggle('isLocked')
        if (note?.isLocked && !findShownNote(getState(), note.id)?.isLocked) unlockHere()
      },
      async moveTo(notebookId) {
        const { note } = latest.current.controller
        if (!note || note.isTrashed || note.notebookId === notebookId) return
        try {
          await change(note, { notebookId })
          void app.refreshNotebooks()
        } catch (error) {
          const message = messageOf(error)
          const isOtherSpace = message.includes('CROSS_WORKSPACE_MOVE_FORBIDDEN')
          toast.error(isOtherSpace ? t('fixed.pane.moveAcrossSpaces') : message || t('fixed.pane.moveFailed'))
        }
      },
      moveToTrash,
      async restore() {
        const { note } = latest.current.controller
        if (!note?.isTrashed) return
        try {
          await change(note, { isTrashed: 0 })
          void app.refreshNotebooks()
          app.refreshNotes()
        } catch (error) {
          toast.error(messageOf(error) || t('fixed.pane.restoreFailed'))
        }
      },
      async askToTrash() {
        const agreed = await showConfirmDialog({
          title: t('sidebar.deleteNoteTitle'),
          description: t('sidebar.deleteNoteConfirm'),
          confirmText: t('sidebar.confirmDeleteNote'),
          cancelText: t('common.cancel'),
          danger: true,
        })
        if (agreed) await moveToTrash()
      },
    }
  }, [app, getState, openTab])
}

/** null: the change waits on this device for the server, which counts as done. */
async function sendChange(noteId: string, change: NoteChange): Promise<Note | null> {
  try {
    return await api.updateNote(noteId, change)
  } catch (error) {
    if (isQueuedWrite(error)) return null
    throw error
  }
}

const ownKeys =
  'input, textarea, select, [contenteditable=""], [contenteditable="true"], [role="dialog"], [role="menu"]'

/** The Delete key asks whether to trash the open note, unless something that takes keys itself has the focus. */
export function useDeleteKey(isOn: boolean, ask: () => void): void {
  useEffect(() => {
    if (!isOn) return
    const answer = (event: KeyboardEvent) => {
      if (event.key !== 'Delete' || event.defaultPrevented || event.repeat) return
      if (event.target instanceof Element && event.target.closest(ownKeys)) return
      event.preventDefault()
      ask()
    }
    window.addEventListener('keydown', answer)
    return () => window.removeEventListener('keydown', answer)
  }, [isOn, ask])
}
