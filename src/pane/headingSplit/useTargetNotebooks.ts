import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import type { Note } from '@/api/records'
import { useLockedNotebookIds } from '@/notes/lockedNotebooks'
import { idOfSpace, type NotebookNode } from '@/notes/notebookPaths'
import { useAppValue } from '@/shell/store'
import type { SelectOption } from '@/ui/Select'
import { buildSortedNotebookTree, notebooksOfWorkspace } from '../notebookTree'

/** Where the new notes of a split may go: the notebooks of the note's space in which the user may write. */
export function useTargetNotebooks(note: Pick<Note, 'workspaceId' | 'notebookId'>): SelectOption<string>[] {
  const own = useAppValue(({ notebooks }) => notebooks)
  const shared = useAppValue(({ sharedNotebooks }) => sharedNotebooks)
  const locked = useLockedNotebookIds()
  const topLevel = useTranslation().t('tree.move.root')
  const { workspaceId, notebookId } = note
  return useMemo(() => {
    const home = shared.find(({ id }) => id === notebookId)
    const notebooks = home
      ? shared.filter((one) => one.canCreate && one.userId === home.userId && one.workspaceId === home.workspaceId)
      : notebooksOfWorkspace(own, workspaceId)
    const folders = flattenNotebookTreeWithDepth(buildSortedNotebookTree(notebooks.filter(({ id }) => !locked.has(id))))
    return notebookId === idOfSpace() ? [{ value: notebookId, label: topLevel }, ...folders] : folders
  }, [own, shared, locked, workspaceId, notebookId, topLevel])
}

function flattenNotebookTreeWithDepth(nodes: readonly NotebookNode[], depth = 0): SelectOption<string>[] {
  return nodes.flatMap(({ id, name, children }) => [
    { value: id, label: '\u3000'.repeat(depth) + name },
    ...flattenNotebookTreeWithDepth(children, depth + 1),
  ])
}
