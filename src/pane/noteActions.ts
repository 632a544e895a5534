/*
 * Builds the operations a user can run on the open note: flags, moving, trashing and restoring.
 * Each function reads the newest controller through `latest` when it is called, checks whether the
 * action applies, and then runs a note command or `changeNotes`. Trashing changes the screen first
 * and stores the change afterwards, so `reloadLists` has to bring the lists back in line at the
 * end. Failed moves, trashings and restorations are reported as toasts.
 */
import { useMemo } from 'react'
import { useUserPreferences } from '@/auth/UserPreferencesProvider'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { useLatest } from '@/lib/useLatest'
import { type NoteCommand, useNoteContext } from '@/notes/commands'
import { changeNotes } from '@/notes/commands/changeNotes'
import { favorite, lock, pin } from '@/notes/commands/flags'
import { confirmTrash } from '@/notes/deleteKey'
import { preserveListFocus } from '@/notes/noteListFocus'
import { reloadTags } from '@/notes/useNoteRows'
import { toast } from '@/shell/feedback'
import { findShownNote, useAppActions, useAppSnapshot } from '@/shell/store'
import type { NoteController } from './controller'
import { findNeighborTab } from './tabs/tabList'
import { useOpenTab } from './tabs/useOpenTab'
import './texts'

export interface NoteActions {
  toggleFavorite(): Promise<void>
  togglePinned(): Promise<void>
  toggleLock(): Promise<void>
  moveTo(notebookId: string): Promise<void>
  moveToTrash(): Promise<void>
  confirmAndTrash(): Promise<void>
  restore(): Promise<void>
}

/** Actions for the open note. The functions keep their identity between renders. */
export function useNoteActions(currentController: NoteController): NoteActions {
  const app = useAppActions()
  const getState = useAppSnapshot()
  const { prefs } = useUserPreferences()
  const openTab = useOpenTab()
  const context = useNoteContext()
  // Controller and preferences are read through this holder, so they may change without rebuilding
  // the memoized functions. Using `currentController` inside them would tie them to the note of an
  // old render.
  const latest = useLatest({ controller: currentController, prefs })

  return useMemo(() => {
    const toggle = async (flag: NoteCommand) => {
      const { note } = latest.current.controller
      // Anything but an exact `true` from `isOffered` makes the toggle do nothing.
      if (note && flag.isOffered([note]) === true) await flag.run(context, [note])
    }
    const reloadLists = () => {
      void app.refreshNotebooks()
      app.refreshNotes()
      void reloadTags(app) // Their numbers leave out the trash.
    }
    const moveToTrash = async () => {
      const { controller, prefs } = latest.current
      const { note, isOpenLocked } = controller
      if (!note || note.isLocked || note.isTrashed || isOpenLocked) return
      // Must run before `removeNoteTab`, while this note still has its place among the tabs. With
      // tabs a, b and c, trashing c continues with b.
      const neighbor = prefs.enableNoteTabs ? findNeighborTab(getState().openNoteTabs, note.id) : undefined
      // Started while the note is still active, but awaited only after the screen has changed, so
      // a slow save does not hold up the interface.
      const pendingSave = controller.flushEdits()
      // Called before the note leaves the list; the function it returns runs once the list and the
      // tabs are updated.
      const restoreListFocus = preserveListFocus(note.id)
      app.setActiveNote(null)
      app.removeNoteFromList(note.id)
      app.removeNoteTab(note.id)
      if (neighbor) openTab(neighbor, { isPreviousSaved: true })
      else app.setMobileView('list')
      restoreListFocus()
      try {
        // The last edits must be stored before the note is trashed. If saving rejects, the change
        // is not sent and the catch block reports it.
        await pendingSave
        const { errors, hasQueued } = await changeNotes(context, [note.id], { isTrashed: 1 })
        // On a phone, the list was opened in the meantime, and has loaded the note again.
        if (hasQueued) return app.removeNoteFromList(note.id)
        if (errors[0]) throw errors[0]
      } catch (error) {
        console.error('[EditorPane] move to trash failed:', error)
        toast.error(t('pane.trashFailed'))
      }
      // Runs after success and failure alike: after a failure, the note removed above can return
      // to the list.
      reloadLists()
    }
    return {
      toggleFavorite: () => toggle(favorite),
      togglePinned: () => toggle(pin),
      toggleLock: async () => {
        const { note, isOpenLocked, unlockHere } = latest.current.controller
        // Only the pane is locked here, not the note, so opening it needs no command.
        if (isOpenLocked && !note?.isLocked) {
          unlockHere()
          return
        }
        await toggle(lock)
        // `note` still holds the state from before the toggle. The pane is unlocked only if the
        // note was locked then and the store no longer says so; a failed unlock leaves it closed.
        if (note?.isLocked && !findShownNote(getState(), note.id)?.isLocked) unlockHere()
      },
      moveTo: async (notebookId) => {
        const { note } = latest.current.controller
        if (!note || note.isTrashed || note.notebookId === notebookId) return
        const { errors } = await changeNotes(context, [note.id], { notebookId })
        void app.refreshNotebooks()
        if (errors.length === 0) return
        const message = messageOf(errors[0], '')
        // This error code gets a translated text. Other errors show their own message, or a
        // general one if that is empty.
        const isOtherSpace = message.includes('CROSS_WORKSPACE_MOVE_FORBIDDEN')
        toast.error(isOtherSpace ? t('pane.moveAcrossSpaces') : message || t('pane.moveFailed'))
      },
      moveToTrash,
      restore: async () => {
        const { note } = latest.current.controller
        if (!note?.isTrashed) return
        const restoreListFocus = preserveListFocus(note.id)
        const { errors } = await changeNotes(context, [note.id], { isTrashed: 0 })
        if (errors.length > 0) toast.error(messageOf(errors[0], '') || t('pane.restoreFailed'))
        else if (getState().viewMode === 'trash') {
          // In the trash list, continue with the next note.
          app.removeNoteFromList(note.id)
          restoreListFocus()
        }
        reloadLists()
      },
      confirmAndTrash: async () => {
        // Kept from before the dialog, to compare with the note open afterwards. `moveToTrash`
        // repeats its own checks, so a note locked in the meantime stays.
        const { note } = latest.current.controller
        const isConfirmed = note && (await confirmTrash([note]))
        // Another note may have opened in the meantime.
        if (isConfirmed && latest.current.controller.note?.id === note.id) await moveToTrash()
      },
    }
  }, [app, getState, openTab, context])
}
