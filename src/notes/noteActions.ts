/*
 * Carries out what the user can do with listed notes: trash, restore, delete for good, move, and
 * empty the trash. Trashing, restoring and deleting change the view first and write afterwards;
 * after a failure, reloading the lists corrects the view. A write that still waits for the server
 * skips this reload, so the local change stays visible. State is read through `getState()` when it
 * is needed, because it can change while a dialog or a request is awaited.
 */
import { api } from '@/api'
import { isWritableNote, type Notebook, type NoteListItem } from '@/api/records'
import { t } from '@/i18n'
import { codeOf, messageOf } from '@/lib/errors'
import { announce } from '@/lib/events'
import { showConfirmDialog, toast } from '@/shell/feedback'
import type { AppActions, AppState } from '@/shell/store'
import { changeNotes } from './commands/changeNotes'
import { closeNote } from './commands/openNote'
import { type WriteOutcome, writeNotes } from './commands/writeNotes'
import { listUnlockedNotebooks } from './lockedNotebooks'
import { reloadTags } from './useNoteRows'

export interface MoveNotesRequest {
  noteIds: string[]
  /**
   * Title of a single note, by default the first, even when several are moved.
   */
  noteTitle: string
  notebookId: string
  /** `null` for the personal space. */
  sourceWorkspaceId: string | null
  notebooks: Notebook[]
}

export type NoteListActions = ReturnType<typeof createNoteListActions>

/**
 * 10 MiB, or 10,485,760 bytes. An estimate of exactly this size already shows the hint.
 */
const minBytesForVacuumHint = 10 * 2 ** 20

/**
 * `reload` is called directly by `move` and `emptyTrash`; `trash`, `restore` and
 * `deletePermanently` refresh through `reloadAfterWrite` instead.
 */
export function createNoteListActions(actions: AppActions, getState: () => AppState, reload: () => Promise<void>) {
  function closeIfOpen(noteIds: readonly string[]): void {
    const { activeNote, editorSplit } = getState()
    // The split and the main editor can show different notes, so each is checked on its own.
    if (editorSplit && noteIds.includes(editorSplit.noteId)) actions.closeEditorSplit()
    if (activeNote && noteIds.includes(activeNote.id)) closeNote({ app: actions, getState })
  }

  function removeFromView(noteIds: readonly string[]): void {
    closeIfOpen(noteIds)
    for (const id of noteIds) {
      actions.removeNoteFromList(id)
      actions.removeNoteTab(id)
    }
  }

  function reportFailure(action: string, error: unknown): void {
    console.error(`[NoteList] ${action} failed:`, error)
    toast.error(messageOf(error, t('notes.actionFailed')))
  }

  /** Reloads lists after a change, except when it waits for the server: lists on this device don't contain it yet. */
  async function reloadAfterWrite(outcome: WriteOutcome): Promise<void> {
    if (outcome.hasQueued) return
    void actions.refreshNotebooks()
    actions.refreshNotes()
    // Must be awaited: the next step compares the filter with the tags in the store, and would
    // otherwise see the old ones.
    await reloadTags(actions)
    removeDeletedTagsFromFilter()
  }

  /** Removes tags from the filter that disappeared with their last note. */
  function removeDeletedTagsFromFilter(): void {
    const { tags, selectedTagIds, viewMode, selectedNotebookId } = getState()
    // With tags a and c left, a filter of a and b becomes just a. Ids are only ever removed here,
    // so an equal length below means that nothing changed.
    const remainingIds = selectedTagIds.filter((id) => tags.some((tag) => tag.id === id))
    if (remainingIds.length === selectedTagIds.length) return
    actions.setSelectedTags(remainingIds)
    // A tag view without a selected tag has nothing to show, so the view returns to the selected
    // folder, or to all notes if there is none.
    if (remainingIds.length === 0 && viewMode === 'tag') actions.setViewMode(selectedNotebookId ? 'notebook' : 'all')
  }

  return {
    removeFromView,

    async trash(notes: readonly Pick<NoteListItem, 'id'>[]): Promise<void> {
      const noteIds = notes.map(({ id }) => id)
      removeFromView(noteIds)
      const outcome = await writeNotes(noteIds, { isTrashed: 1 })
      // Only the first error is shown, so a failed bulk action gives one toast instead of one for
      // each note. Trashing a single note successfully shows no toast here.
      if (outcome.errors.length > 0) reportFailure('trash', outcome.errors[0])
      else if (notes.length > 1) toast.success(t('noteList.bulkTrashSuccess', { count: notes.length }))
      await reloadAfterWrite(outcome)
    },

    async restore(note: NoteListItem): Promise<void> {
      actions.removeNoteFromList(note.id)
      const outcome = await writeNotes([note.id], { isTrashed: 0 })
      const [error] = outcome.errors
      // This code gets a warning with its own fallback text and isn't logged; other errors go
      // through `reportFailure`.
      if (codeOf(error) === 'NOTEBOOK_TRASHED') toast.warning(messageOf(error, t('noteList.restoreNotebookTrashed')))
      else if (error) reportFailure('restore', error)
      await reloadAfterWrite(outcome)
    },

    async deletePermanently(note: NoteListItem): Promise<void> {
      const isConfirmed = await showConfirmDialog({
        title: t('notes.deleteForGoodTitle', { title: note.title || t('common.untitledNote') }),
        description: t('notes.deleteForGood'),
        confirmText: t('notes.deleteForGoodConfirm'),
        danger: true,
      })
      if (!isConfirmed) return
      // Read after the confirmation, since another note may be open by then.
      const { activeNote, editorSplit } = getState()
      if (editorSplit?.noteId === note.id) actions.closeEditorSplit()
      if (activeNote?.id === note.id) actions.setActiveNote(null)
      actions.removeNoteFromList(note.id)
      actions.removeNoteTab(note.id)
      // `writeNotes` isn't used here, so the outcome is built by hand for `reloadAfterWrite`.
      // `hasQueued` stays false, so the lists reload after a failure too, which brings back a note
      // that still exists.
      const outcome: WriteOutcome = { errors: [], hasQueued: false }
      try {
        await api.deleteNote(note.id)
      } catch (error) {
        outcome.errors.push(error)
        reportFailure('delete', error)
      }
      await reloadAfterWrite(outcome)
    },

    /** The data for the move dialog, or `null` when these notes can't be moved together. */
    getMoveRequest(notes: readonly NoteListItem[], first = notes[0]): MoveNotesRequest | null {
      if (!first) return null
      // A missing id and `null` both mean the personal space. Without `|| null`, they would count
      // as two workspaces and block the move.
      const workspaces = new Set(notes.map(({ workspaceId }) => workspaceId || null))
      if (workspaces.size > 1) {
        toast.warning(t('notes.moveAcrossWorkspaces'))
        return null
      }
      return {
        noteIds: notes.map(({ id }) => id),
        noteTitle: first.title,
        // Notes from several folders can be moved to any of these folders.
        notebookId: notes.every(({ notebookId }) => notebookId === first.notebookId) ? first.notebookId : '',
        sourceWorkspaceId: first.workspaceId || null,
        notebooks: listUnlockedNotebooks(getState().notebooks).filter(isWritableNote),
      }
    },

    async move({ noteIds }: Pick<MoveNotesRequest, 'noteIds'>, notebookId: string): Promise<void> {
      const { errors, hasQueued, changedIds } = await changeNotes({ app: actions, getState }, noteIds, { notebookId })
      const movedCount = changedIds.length
      // Queued moves aren't in the lists yet, so reloading would show the old folder. Instead, the
      // rows are removed by hand, but only when the view shows a single folder other than the
      // target: after a move from A to B they leave A, while a list of all notes keeps them.
      if (!hasQueued) await reload()
      else if (getState().viewMode === 'notebook' && getState().selectedNotebookId !== notebookId) {
        for (const id of changedIds) actions.removeNoteFromList(id)
      }
      void actions.refreshNotebooks()
      if (errors.length === 0) {
        if (noteIds.length > 1) toast.success(t('noteList.bulkMoveSuccess', { count: movedCount }))
        return
      }
      console.error('[NoteList] move failed:', errors)
      // Three changed notes and two errors give a partial warning. If nothing moved, the text
      // about other spaces appears only when every error has that cause; otherwise the first error
      // is shown.
      if (movedCount > 0) toast.warning(t('noteList.bulkMovePartial', { success: movedCount, failed: errors.length }))
      else if (errors.every((error) => messageOf(error, '').includes('CROSS_WORKSPACE_MOVE_FORBIDDEN'))) {
        toast.error(t('notes.moveToOtherSpace'))
      } else toast.error(t('noteList.bulkMoveFailed', { error: messageOf(errors[0], '') }))
    },

    async emptyTrash(): Promise<void> {
      try {
        const { count } = await api.getTrashSummary()
        if (count === 0) {
          // Nothing can be deleted, yet the list may still hold notes. The message then mentions
          // locked folders instead of an empty trash.
          toast.info(t(getState().notes.length > 0 ? 'noteList.onlyLockedFolders' : 'sidebar.emptyTrashEmpty'))
          return
        }
        const isConfirmed = await showConfirmDialog({
          title: t('sidebar.emptyTrashConfirmTitle'),
          description: t('sidebar.emptyTrashConfirm', { count }),
          confirmText: t('sidebar.emptyTrash'),
          danger: true,
        })
        if (!isConfirmed) return
        const emptied = await api.emptyTrash()
        // An answer without an estimate counts as 0 bytes, which is below the limit for the hint.
        const { skipped, vacuumed, freedBytesEstimate = 0 } = emptied
        if (skipped > 0) toast.warning(t('sidebar.emptyTrashSkipped', { count: emptied.count, skipped }))
        else toast.success(t('sidebar.emptyTrashSuccess', { count: emptied.count }))
        if (!vacuumed && freedBytesEstimate >= minBytesForVacuumHint) toast.info(t('notes.vacuumHint'))
        announce('sorna:storage-changed', { reason: 'trash-emptied' })
        // Drops all trashed rows, even those the server kept; the reload below brings these back.
        actions.setNotes(getState().notes.filter(({ isTrashed }) => !isTrashed))
        if (getState().editorSplit?.note?.isTrashed) actions.closeEditorSplit()
        if (getState().activeNote?.isTrashed) actions.setActiveNote(null)
        // The server keeps locked notes.
        if (skipped > 0) void reload()
        void actions.refreshNotebooks()
      } catch (error) {
        console.error('清空回收站失败', error)
        toast.error(messageOf(error, t('sidebar.emptyTrashFailed')))
      }
    },
  }
}
