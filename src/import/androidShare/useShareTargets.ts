/*
 * Loads the places where a share can be stored and keeps a valid selection among them. Three
 * effects form a chain: the first loads workspaces and file folders, the second the notebooks of
 * the chosen workspace, and the third the notes of the chosen notebook once the notebooks have
 * arrived. Each effect depends on payloadId, and each has its own isCurrent flag, which its
 * cleanup clears so that a late answer can't overwrite newer state.
 */
import { useEffect, useState } from 'react'
import { api } from '@/api'
import { findLockedNotebookIds, getUnlockedFolderIds } from '@/api/folderUnlock'
import { isWritableNote, type Notebook, type NoteListItem } from '@/api/records'
import type { Workspace } from '@/api/routes/accounts'
import type { AttachmentFolder } from '@/api/routes/files'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { toast } from '@/shell/feedback'
import type { ShareTarget } from './importShare'
import '../texts'

export type ShareTargets = ReturnType<typeof useShareTargets>

const writerRoles = ['owner', 'admin', 'editor']

/** Workspaces, notebooks, notes and file folders that the user can write to. */
export function useShareTargets(payloadId: string, kind: ShareTarget['kind']) {
  const [workspaceId, setWorkspaceId] = useState(getCurrentWorkspace)
  const [workspaces, setWorkspaces] = useState<readonly Workspace[]>([])
  const [folders, setFolders] = useState<readonly AttachmentFolder[]>([])
  const [folderId, setFolderId] = useState('')
  const [notebooks, setNotebooks] = useState<readonly Notebook[]>([])
  const [notebookId, setNotebookId] = useState('')
  const [notes, setNotes] = useState<readonly NoteListItem[]>([])
  const [noteId, setNoteId] = useState('')
  const [areSpacesLoading, setSpacesLoading] = useState(true)
  const [areNotebooksLoading, setNotebooksLoading] = useState(true)

  // biome-ignore lint/correctness/useExhaustiveDependencies: loads again for each share
  useEffect(() => {
    let isCurrent = true
    const load = async () => {
      setSpacesLoading(true)
      // Both requests run at once, and each has its own catch: if one fails, its list is empty and
      // the other list is still used.
      const [found, folderList] = await Promise.all([
        api.getWorkspaces().catch(() => []),
        api.attachmentFolders.list().catch(() => ({ folders: [] })),
      ])
      if (!isCurrent) return
      const writable = found.filter(({ role }) => writerRoles.includes(role))
      setWorkspaces(writable)
      setFolders(folderList.folders)
      // An empty list after a failed request also ends here, so the personal workspace needn't be
      // among the options. A changed id makes the next effect load other notebooks.
      setWorkspaceId((before) => (writable.some(({ id }) => id === before) ? before : personalWorkspace))
      setSpacesLoading(false)
    }
    void load()
    return () => {
      isCurrent = false
    }
  }, [payloadId])

  // biome-ignore lint/correctness/useExhaustiveDependencies: as above
  useEffect(() => {
    let isCurrent = true
    const load = async () => {
      setNotebooksLoading(true)
      let writable: Notebook[] = []
      try {
        const found = await api.getNotebooks(workspaceId)
        const locked = findLockedNotebookIds(found, getUnlockedFolderIds())
        writable = found.filter((notebook) => isWritableNote(notebook) && !locked.has(notebook.id))
      } catch (error) {
        if (isCurrent) showError(error, t('androidShare.notebooksFailed'))
      }
      // After a failure, writable is still empty, so the old notebooks disappear and the selection
      // becomes ''.
      if (!isCurrent) return
      setNotebooks(writable)
      setNotebookId((before) => keepSelection(before, writable))
      setNotebooksLoading(false)
    }
    void load()
    return () => {
      isCurrent = false
    }
  }, [payloadId, workspaceId])

  // biome-ignore lint/correctness/useExhaustiveDependencies: as above
  useEffect(() => {
    // While notebooks load, notebookId can still belong to the previous workspace. When the flag
    // turns true, the cleanup of the run before also discards its answer.
    if (kind !== 'existing' || areNotebooksLoading) return
    let isCurrent = true
    const load = async () => {
      let writable: NoteListItem[] = []
      try {
        // With an empty notebookId the spread adds no field, so the request names just the
        // workspace.
        const found = await api.getNotes({ workspaceId, ...(notebookId && { notebookId }) })
        writable = found.filter((note) => isWritableNote(note) && !note.isLocked && !note.isTrashed)
      } catch (error) {
        if (isCurrent) showError(error, t('androidShare.notesFailed'))
      }
      if (!isCurrent) return
      setNotes(writable)
      setNoteId((before) => keepSelection(before, writable))
    }
    void load()
    return () => {
      isCurrent = false
    }
  }, [payloadId, kind, workspaceId, notebookId, areNotebooksLoading])

  return {
    isLoading: areSpacesLoading || areNotebooksLoading,
    workspaces,
    workspaceId,
    setWorkspaceId,
    folders,
    folderId,
    setFolderId,
    notebooks,
    notebookId,
    setNotebookId,
    notes,
    noteId,
    setNoteId,
  }
}

const showError = (error: unknown, fallback: string) => toast.error(messageOf(error, fallback))

/** Keeps the selection if it is still available; otherwise selects the first option. */
function keepSelection(id: string, writable: readonly { id: string }[]): string {
  // With options a and c, the selection b becomes a, and c stays c. Without options the result is
  // ''.
  return writable.some((one) => one.id === id) ? id : (writable[0]?.id ?? '')
}
