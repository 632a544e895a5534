import { api } from '@/api'
import type { Flag, Notebook, NoteListItem } from '@/api/records'
import type { NoteChange } from '@/api/routes/notes'
import { t } from '@/i18n'
import { announce } from '@/lib/events'
import { forEachFew } from '@/lib/forEachFew'
import { showConfirmDialog, toast } from '@/shell/feedback'
import type { AppActions, AppState } from '@/shell/store'
import { listOpenNotebooks } from './lockedNotebooks'
import { reloadTags } from './useNoteRows'

/** The open move dialog: which notes, and where they come from. */
export interface MoveNotesRequest {
  noteIds: string[]
  noteTitle: string
  notebookId: string
  /** null: the personal space */
  sourceWorkspaceId: string | null
  /** Where they can go. */
  notebooks: Notebook[]
}

export type NoteFlag = 'isPinned' | 'isFavorite' | 'isLocked'
export type NoteListActions = ReturnType<typeof createNoteListActions>

const smallestVacuumHint = 10 * 1024 * 1024

/** What the note list does to notes. `reload` loads its rows again. */
export function createNoteListActions(actions: AppActions, getState: () => AppState, reload: () => Promise<void>) {
  /** The open note goes from the screen, after its editor has handed over what it holds. */
  function closeIfOpen(noteIds: readonly string[]): void {
    const { activeNote } = getState()
    if (!activeNote || !noteIds.includes(activeNote.id)) return
    announce('sorna:before-note-switch')
    actions.setActiveNote(null)
  }

  function takeAway(noteIds: readonly string[]): void {
    closeIfOpen(noteIds)
    for (const id of noteIds) {
      actions.removeNoteFromList(id)
      actions.removeNoteTab(id)
    }
  }

  function fail(what: string, error: unknown): void {
    console.error(`[NoteList] ${what} failed:`, error)
    toast.error(messageOf(error) || t('fixed.notes.actionFailed'))
  }

  /** Lists on this device may still hold what a waiting change has taken away, so they are not asked then. */
  async function settle(outcome: WriteOutcome): Promise<void> {
    if (outcome.waits) return
    void actions.refreshNotebooks()
    actions.refreshNotes()
    await reloadTags(actions)
    dropLostTags()
  }

  /** A tag may have gone with its last note. */
  function dropLostTags(): void {
    const { tags, selectedTagIds, viewMode, selectedNotebookId } = getState()
    const left = selectedTagIds.filter((id) => tags.some((tag) => tag.id === id))
    if (left.length === selectedTagIds.length) return
    actions.setSelectedTags(left)
    if (left.length === 0 && viewMode === 'tag') actions.setViewMode(selectedNotebookId ? 'notebook' : 'all')
  }

  return {
    async toggleFlag(note: NoteListItem, flag: NoteFlag): Promise<void> {
      const value: Flag = note[flag] === 1 ? 0 : 1
      const { errors } = await writeNotes([note.id], { [flag]: value })
      if (errors.length > 0) {
        fail(flag, errors[0])
        return
      }
      actions.updateNoteInList({ id: note.id, [flag]: value })
      if (flag === 'isLocked') actions.updateNoteTab({ id: note.id, isLocked: value })
      const { activeNote } = getState()
      if (activeNote?.id === note.id) actions.setActiveNote({ ...activeNote, [flag]: value })
    },

    async trash(notes: readonly NoteListItem[]): Promise<void> {
      const noteIds = notes.map((note) => note.id)
      takeAway(noteIds)
      const outcome = await writeNotes(noteIds, { isTrashed: 1 })
      if (outcome.errors.length > 0) fail('trash', outcome.errors[0])
      else if (notes.length > 1) toast.success(t('noteList.bulkTrashSuccess', { count: notes.length }))
      await settle(outcome)
    },

    async restore(note: NoteListItem): Promise<void> {
      actions.removeNoteFromList(note.id)
      const outcome = await writeNotes([note.id], { isTrashed: 0 })
      const [error] = outcome.errors
      if (codeOf(error) === 'NOTEBOOK_TRASHED') {
        toast.warning(messageOf(error) || t('noteList.restoreNotebookTrashed'))
      } else if (error) fail('restore', error)
      await settle(outcome)
    },

    async deletePermanently(note: NoteListItem): Promise<void> {
      if (getState().activeNote?.id === note.id) actions.setActiveNote(null)
      actions.removeNoteFromList(note.id)
      actions.removeNoteTab(note.id)
      const outcome: WriteOutcome = { errors: [], waits: false }
      try {
        await api.deleteNote(note.id)
      } catch (error) {
        outcome.errors.push(error)
        fail('delete', error)
      }
      await settle(outcome)
    },

    /** The request for the move dialog, or nothing when these notes can't be moved together. */
    planMove(notes: readonly NoteListItem[], first = notes[0]): MoveNotesRequest | null {
      if (!first) return null
      const workspaces = new Set(notes.map((note) => note.workspaceId || null))
      if (workspaces.size > 1) {
        toast.warning(t('fixed.notes.moveAcrossWorkspaces'))
        return null
      }
      return {
        noteIds: notes.map((note) => note.id),
        noteTitle: first.title,
        notebookId: first.notebookId,
        sourceWorkspaceId: first.workspaceId || null,
        notebooks: listOpenNotebooks(getState().notebooks),
      }
    },

    async move({ noteIds }: MoveNotesRequest, notebookId: string): Promise<void> {
      const { errors, waits } = await writeNotes(noteIds, { notebookId })
      const moved = noteIds.length - errors.length
      const { activeNote } = getState()
      if (activeNote && noteIds.includes(activeNote.id) && !errors.some((error) => noteOf(error) === activeNote.id)) {
        actions.setActiveNote({ ...activeNote, notebookId })
      }
      if (waits) for (const id of noteIds) actions.updateNoteInList({ id, notebookId })
      else await reload()
      void actions.refreshNotebooks()
      if (errors.length === 0) {
        if (noteIds.length > 1) toast.success(t('noteList.bulkMoveSuccess', { count: moved }))
        return
      }
      console.error('[NoteList] move failed:', errors)
      if (moved > 0) {
        toast.warning(t('noteList.bulkMovePartial', { success: moved, failed: errors.length }))
      } else if (errors.every((error) => messageOf(error).includes('CROSS_WORKSPACE_MOVE_FORBIDDEN'))) {
        toast.error(t('fixed.notes.moveToOtherSpace'))
      } else toast.error(t('noteList.bulkMoveFailed', { error: messageOf(errors[0]) }))
    },

    async emptyTrash(): Promise<void> {
      try {
        const { count } = await api.getTrashSummary()
        if (count === 0) {
          toast.info(t('sidebar.emptyTrashEmpty'))
          return
        }
        const agreed = await showConfirmDialog({
          title: t('sidebar.emptyTrashConfirmTitle'),
          description: t('sidebar.emptyTrashConfirm', { count }),
          confirmText: t('sidebar.emptyTrash'),
          danger: true,
        })
        if (!agreed) return
        const emptied = await api.emptyTrash()
        const { skipped, vacuumed, freedBytesEstimate = 0 } = emptied
        if (skipped > 0) toast.warning(t('sidebar.emptyTrashSkipped', { count: emptied.count, skipped }))
        else toast.success(t('sidebar.emptyTrashSuccess', { count: emptied.count }))
        if (!vacuumed && freedBytesEstimate >= smallestVacuumHint) toast.info(t('fixed.notes.vacuumHint'))
        announce('sorna:storage-changed', { reason: 'trash-emptied' })
        // Another view may have come up meanwhile.
        actions.setNotes(getState().notes.filter((note) => note.isTrashed !== 1))
        if (getState().activeNote?.isTrashed === 1) actions.setActiveNote(null)
        // Locked notes were kept.
        if (skipped > 0) void reload()
        void actions.refreshNotebooks()
      } catch (error) {
        console.error('清空回收站失败', error)
        toast.error(messageOf(error) || t('sidebar.emptyTrashFailed'))
      }
    },
  }
}

interface WriteOutcome {
  errors: unknown[]
  /** Something is kept on this device until the server can be reached. */
  waits: boolean
}

/** Each note by itself, a few at a time. What waits for the server is no failure: it is told, once. */
async function writeNotes(noteIds: readonly string[], change: NoteChange): Promise<WriteOutcome> {
  const errors: unknown[] = []
  let notice: string | undefined
  await forEachFew(noteIds, async (noteId) => {
    try {
      await api.updateNote(noteId, change)
    } catch (error) {
      if (isQueuedWrite(error)) notice = messageOf(error)
      else errors.push(Object.assign(error instanceof Error ? error : new Error(String(error)), { noteId }))
    }
  })
  if (notice) toast.info(notice)
  return { errors, waits: notice !== undefined }
}

/** The change is safe on this device and reaches the server later: nothing has failed. */
export function isQueuedWrite(error: unknown): boolean {
  return codeOf(error) === 'OFFLINE_WRITE_QUEUED'
}

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : ''
}

function codeOf(error: unknown): string | undefined {
  return (error as { code?: string } | undefined)?.code
}

function noteOf(error: unknown): string | undefined {
  return (error as { noteId?: string }).noteId
}
