import { api } from '@/api'
import { findLockedNotebookIds, getUnlockedFolderIds } from '@/api/folderUnlock'
import { isWritableNote, type NoteListItem } from '@/api/records'
import { labelNotebooks } from '@/notes/notebookPaths'
import { sendWaitingNotes } from '@/offline'

export interface ListedNote extends Pick<NoteListItem, 'id' | 'title' | 'isLocked'> {
  /** Names of its notebooks, from the top. */
  path: string
  /** The note has unsent changes. After a move, they would be saved to the original in the trash. */
  hasUnsentChanges: boolean
}

export interface ListedNotebook {
  id: string
  path: string
}

/** The notes of a space, latest first, without those in locked folders. */
export async function listSourceNotes(workspaceId: string): Promise<ListedNote[]> {
  const unsentNoteIds = await sendWaitingNotes()
  const [notes, notebooks] = await Promise.all([api.getNotes({ workspaceId }), api.getNotebooks(workspaceId)])
  const locked = findLockedNotebookIds(notebooks, getUnlockedFolderIds())
  const paths = labelNotebooks(notebooks)
  return notes
    .filter((note) => !note.isTrashed && !locked.has(note.notebookId))
    .sort((a, b) => (a.updatedAt < b.updatedAt ? 1 : a.updatedAt > b.updatedAt ? -1 : 0))
    .map(({ id, title, isLocked, notebookId }) => ({
      id,
      title,
      isLocked,
      path: paths.get(notebookId) ?? '',
      hasUnsentChanges: unsentNoteIds.has(id),
    }))
}

export async function listTargetNotebooks(workspaceId: string): Promise<ListedNotebook[]> {
  const notebooks = await api.getNotebooks(workspaceId)
  const locked = findLockedNotebookIds(notebooks, getUnlockedFolderIds())
  const paths = labelNotebooks(notebooks)
  return notebooks
    .filter((notebook) => !locked.has(notebook.id) && isWritableNote(notebook))
    .map(({ id }) => ({ id, path: paths.get(id) ?? '' }))
    .sort((a, b) => a.path.localeCompare(b.path))
}

/** Searches titles and notebook names. */
export function filterNotes(notes: readonly ListedNote[], query: string): readonly ListedNote[] {
  const text = query.trim().toLowerCase()
  return text ? notes.filter(({ title, path }) => `${title} ${path}`.toLowerCase().includes(text)) : notes
}
