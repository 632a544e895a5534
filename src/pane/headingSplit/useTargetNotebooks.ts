import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import type { Note } from '@/api/records'
import { useLockedNotebookIds } from '@/notes/lockedNotebooks'
import { type NotebookNode, spaceNotebookId } from '@/notes/notebookPaths'
import { useAppValue } from '@/shell/store'
import type { SelectOption } from '@/ui/Select'
import { buildSortedNotebookTree, notebooksOfWorkspace } from '../notebookTree'

/** Deeper indentation would push names out of the list. */
const maxIndent = 12

/** Notebooks for the new notes of a split: those of the note's workspace that the user can edit. */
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
    return notebookId === spaceNotebookId() ? [{ value: notebookId, label: topLevel }, ...folders] : folders
  }, [own, shared, locked, workspaceId, notebookId, topLevel])
}

function flattenNotebookTreeWithDepth(roots: readonly NotebookNode[]): SelectOption<string>[] {
  const options: SelectOption<string>[] = []
  const left = roots.map((node) => ({ node, depth: 0 })).reverse()
  for (let next = left.pop(); next; next = left.pop()) {
    const { node, depth } = next
    options.push({ value: node.id, label: '\u3000'.repeat(Math.min(depth, maxIndent)) + node.name })
    for (const child of [...node.children].reverse()) left.push({ node: child, depth: depth + 1 })
  }
  return options
}
