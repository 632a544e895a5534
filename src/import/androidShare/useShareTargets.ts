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

const writers = ['owner', 'admin', 'editor']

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

  // biome-ignore lint/correctness/useExhaustiveDependencies: asked again for each share
  useEffect(() => {
    let isCurrent = true
    const load = async () => {
      setSpacesLoading(true)
      const [found, listed] = await Promise.all([
        api.getWorkspaces().catch(() => []),
        api.attachmentFolders.list().catch(() => ({ folders: [] })),
      ])
      if (!isCurrent) return
      const offered = found.filter(({ role }) => writers.includes(role))
      setWorkspaces(offered)
      setFolders(listed.folders)
      setWorkspaceId((before) => (offered.some(({ id }) => id === before) ? before : personalWorkspace))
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
      let offered: Notebook[] = []
      try {
        const found = await api.getNotebooks(workspaceId)
        const locked = findLockedNotebookIds(found, getUnlockedFolderIds())
        offered = found.filter((notebook) => isWritableNote(notebook) && !locked.has(notebook.id))
      } catch (error) {
        if (isCurrent) notify(error, t('androidShare.notebooksFailed'))
      }
      if (!isCurrent) return
      setNotebooks(offered)
      setNotebookId((before) => kept(before, offered))
      setNotebooksLoading(false)
    }
    void load()
    return () => {
      isCurrent = false
    }
  }, [payloadId, workspaceId])

  // biome-ignore lint/correctness/useExhaustiveDependencies: as above
  useEffect(() => {
    if (kind !== 'existing' || areNotebooksLoading) return
    let isCurrent = true
    const load = async () => {
      let offered: NoteListItem[] = []
      try {
        const found = await api.getNotes({ workspaceId, ...(notebookId && { notebookId }) })
        offered = found.filter((note) => isWritableNote(note) && !note.isLocked && !note.isTrashed)
      } catch (error) {
        if (isCurrent) notify(error, t('androidShare.notesFailed'))
      }
      if (!isCurrent) return
      setNotes(offered)
      setNoteId((before) => kept(before, offered))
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

const notify = (error: unknown, otherwise: string) => toast.error(messageOf(error, otherwise))

/** Keeps the selection if it is still available; otherwise selects the first option. */
function kept(id: string, offered: readonly { id: string }[]): string {
  return offered.some((one) => one.id === id) ? id : (offered[0]?.id ?? '')
}
