import { useMemo } from 'react'
import type { Note } from '@/api/records'
import { useLockedNotebookIds } from '@/notes/lockedNotebooks'
import type { NotebookNode } from '@/notes/notebookPaths'
import { useAppValue } from '@/shell/store'
import type { SelectOption } from '@/ui/Select'
import { buildSortedNotebookTree, notebooksOfWorkspace } from '../notebookTree'

/** Where the new notes of a split may go: the notebooks of the note's space in which the user may write. */
export function useTargetNotebooks(note: Pick<Note, 'workspaceId' | 'notebookId'>): SelectOption<string>[] {
  const own = useAppValue((state) => state.notebooks)
  const shared = useAppValue((state) => state.sharedNotebooks)
  const locked = useLockedNotebookIds()
  const { workspaceId, notebookId } = note
  return useMemo(() => {
    const home = shared.find(({ id }) => id === notebookId)
    const notebooks = home
      ? shared.filter((one) => one.canCreate && one.userId === home.userId && one.workspaceId === home.workspaceId)
      : notebooksOfWorkspace(own, workspaceId)
    return flattenNotebookTreeWithDepth(buildSortedNotebookTree(notebooks.filter(({ id }) => !locked.has(id))))
  }, [own, shared, locked, workspaceId, notebookId])
}

function flattenNotebookTreeWithDepth(nodes: readonly NotebookNode[], depth = 0): SelectOption<string>[] {
  return nodes.flatMap(({ id, name, children }) => [
    { value: id, label: '\u3000'.repeat(depth) + name },
    ...flattenNotebookTreeWithDepth(children, depth + 1),
  ])
}
