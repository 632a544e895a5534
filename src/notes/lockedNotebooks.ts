import { useMemo, useSyncExternalStore } from 'react'
import { findLockedNotebookIds, getUnlockedFolderIds } from '@/api/folderUnlock'
import { isWritableNote, type Notebook } from '@/api/records'
import { t } from '@/i18n'
import { on } from '@/lib/events'
import { toast } from '@/shell/feedback'
import { type AppState, useAppValue } from '@/shell/store'
import { mayWriteInSpace, useMayWriteInSpace } from '@/workspace/workspaces'
import { buildNotebookTree } from './notebookPaths'

/** The notebooks that aren't locked. New notes in a locked one would be invisible. */
export function listUnlockedNotebooks(notebooks: readonly Notebook[]): Notebook[] {
  const locked = findLockedNotebookIds(notebooks, getUnlockedFolderIds())
  return notebooks.filter(({ id }) => !locked.has(id))
}

/** The topmost locked folder above a notebook, whose password has to be entered first. */
export function findLockedFolder(notebooks: readonly Notebook[], notebookId: string): Notebook | undefined {
  const locked = findLockedNotebookIds(notebooks, getUnlockedFolderIds())
  const path: Notebook[] = []
  for (let id: string | null | undefined = notebookId; id && locked.has(id); id = path.at(-1)?.parentId) {
    const folder = notebooks.find((notebook) => notebook.id === id)
    if (!folder || path.includes(folder)) break
    path.push(folder)
  }
  return path.at(-1)
}

/** The notebooks for new notes: all that the user may write in, and the shared one that the list shows. */
export function listNotebooksForNew({
  notebooks,
  sharedNotebooks,
  selectedNotebookId,
}: Pick<AppState, 'notebooks' | 'sharedNotebooks' | 'selectedNotebookId'>): Notebook[] {
  const selectedShared = sharedNotebooks.filter(({ id, canCreate }) => canCreate && id === selectedNotebookId)
  return listUnlockedNotebooks([...notebooks.filter(isWritableNote), ...selectedShared])
}

/** The notebook for new notes when the user isn't asked: the current one, or the first top-level one of the tree. */
export function findDefaultNotebook(state: Parameters<typeof listNotebooksForNew>[0]): Notebook | undefined {
  const notebooks = listNotebooksForNew(state)
  return (
    notebooks.find(({ id }) => id === state.selectedNotebookId) ??
    notebooks.find(({ parentId }) => !parentId) ??
    buildNotebookTree(notebooks)[0]
  )
}

export function useMayCreateNotes(): boolean {
  const hasNotebook = useAppValue((state) => listNotebooksForNew(state).length > 0)
  return useMayWriteInSpace() || hasNotebook
}

export function warnNoNotebook(): void {
  toast.warning(t(mayWriteInSpace() ? 'common.needNotebookFirst' : 'common.onlyReader'))
}

/** The notebooks whose notes are hidden from lists and search results. Returns the same set until a lock changes. */
export function useLockedNotebookIds(): ReadonlySet<string> {
  const workspaceNotebooks = useAppValue(({ notebooks }) => notebooks)
  const shared = useAppValue(({ sharedNotebooks }) => sharedNotebooks)
  const notebooks = useMemo(() => [...workspaceNotebooks, ...shared], [workspaceNotebooks, shared])
  const hasPasswords = notebooks.some(({ isPasswordProtected }) => !!isPasswordProtected)
  const unlocked = useSyncExternalStore(subscribe, () => (hasPasswords ? getUnlockedKey() : ''))
  return useMemo(() => findLockedNotebookIds(notebooks, new Set(unlocked.split('\n'))), [notebooks, unlocked])
}

const getUnlockedKey = () => [...getUnlockedFolderIds()].sort().join('\n')

const subscribe = (listener: () => void) => on('sorna:knowledge-tree-password-session-changed', listener)
