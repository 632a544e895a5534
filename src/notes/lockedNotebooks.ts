import { useMemo, useSyncExternalStore } from 'react'
import { findLockedNotebookIds, getUnlockedFolderIds } from '@/api/folderUnlock'
import { isWritableNote, type Notebook } from '@/api/records'
import { t } from '@/i18n'
import { on } from '@/lib/events'
import { toast } from '@/shell/feedback'
import { type AppState, useAppValue } from '@/shell/store'
import { mayWriteInSpace, useMayWriteInSpace } from '@/workspace/workspaces'
import { buildNotebookTree } from './notebookPaths'

/** New notes don't go where nobody could see them. */
export function listOpenNotebooks(notebooks: readonly Notebook[]): Notebook[] {
  const locked = findLockedNotebookIds(notebooks, getUnlockedFolderIds())
  return notebooks.filter(({ id }) => !locked.has(id))
}

/** The topmost locked folder that hides what lies in a notebook: its password is asked for first. */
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

/** Where a new note can go: into all notebooks that the user may write in, and into the shared one that the list shows. */
export function listNotebooksForNew({
  notebooks,
  sharedNotebooks,
  selectedNotebookId,
}: Pick<AppState, 'notebooks' | 'sharedNotebooks' | 'selectedNotebookId'>): Notebook[] {
  const atHand = sharedNotebooks.filter(({ id, canCreate }) => canCreate && id === selectedNotebookId)
  return listOpenNotebooks([...notebooks.filter(isWritableNote), ...atHand])
}

/**
 * Where new notes and dropped files go without a word: into the notebook at hand, or the first of the tree. Nobody looks
 * for them in one that lies within another.
 */
export function findDefaultNotebook(state: Parameters<typeof listNotebooksForNew>[0]): Notebook | undefined {
  const notebooks = listNotebooksForNew(state)
  return (
    notebooks.find(({ id }) => id === state.selectedNotebookId) ??
    notebooks.find(({ parentId }) => !parentId) ??
    buildNotebookTree(notebooks)[0]
  )
}

/** Some notebook may take new notes from somebody who otherwise only reads. */
export function useMayCreateNotes(): boolean {
  const hasPlace = useAppValue((state) => listNotebooksForNew(state).length > 0)
  return useMayWriteInSpace() || hasPlace
}

export function warnOfNoPlace(): void {
  toast.warning(t(mayWriteInSpace() ? 'common.needNotebookFirst' : 'common.onlyReader'))
}

/** Notes of these notebooks stay out of lists and search results. The same set until something is locked or unlocked. */
export function useLockedNotebookIds(): ReadonlySet<string> {
  const own = useAppValue(({ notebooks }) => notebooks)
  const shared = useAppValue(({ sharedNotebooks }) => sharedNotebooks)
  const notebooks = useMemo(() => [...own, ...shared], [own, shared])
  const hasPasswords = notebooks.some(({ isPasswordProtected }) => !!isPasswordProtected)
  const unlocked = useSyncExternalStore(subscribe, () => (hasPasswords ? readUnlocked() : ''))
  return useMemo(() => findLockedNotebookIds(notebooks, new Set(unlocked.split('\n'))), [notebooks, unlocked])
}

const readUnlocked = () => [...getUnlockedFolderIds()].sort().join('\n')

const subscribe = (listener: () => void) => on('sorna:knowledge-tree-password-session-changed', listener)
