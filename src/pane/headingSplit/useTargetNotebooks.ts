/*
 * Builds the notebook choices for the notes made by a split. It takes either the user's own
 * notebooks of the workspace or the shared ones belonging with the note's notebook, drops locked
 * ones, and flattens the sorted tree into an indented list.
 */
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
  const ownNotebooks = useAppValue(({ notebooks }) => notebooks)
  const sharedNotebooks = useAppValue(({ sharedNotebooks }) => sharedNotebooks)
  const locked = useLockedNotebookIds()
  const rootLabel = useTranslation().t('tree.move.root')
  const { workspaceId, notebookId } = note
  return useMemo(() => {
    // A match means the note lies in a shared notebook. Its owner and workspace then limit the
    // choice, so own and shared notebooks never mix.
    const shared = sharedNotebooks.find(({ id }) => id === notebookId)
    const notebooks = shared
      ? sharedNotebooks.filter(
          (one) => one.canCreate && one.userId === shared.userId && one.workspaceId === shared.workspaceId,
        )
      : notebooksOfWorkspace(ownNotebooks, workspaceId)
    const folders = flattenNotebookTreeWithDepth(buildSortedNotebookTree(notebooks.filter(({ id }) => !locked.has(id))))
    // The root isn't part of the tree, so it is added by hand, and only for notes that are there
    // already.
    return notebookId === spaceNotebookId() ? [{ value: notebookId, label: rootLabel }, ...folders] : folders
  }, [ownNotebooks, sharedNotebooks, locked, workspaceId, notebookId, rootLabel])
}

function flattenNotebookTreeWithDepth(roots: readonly NotebookNode[]): SelectOption<string>[] {
  const options: SelectOption<string>[] = []
  // The stack pops from its end, so roots and children are pushed in reverse to come out in
  // display order, each parent directly before its children.
  const stack = roots.map((node) => ({ node, depth: 0 })).reverse()
  for (let next = stack.pop(); next; next = stack.pop()) {
    const { node, depth } = next
    options.push({ value: node.id, label: '\u3000'.repeat(Math.min(depth, maxIndent)) + node.name })
    for (const child of [...node.children].reverse()) stack.push({ node: child, depth: depth + 1 })
  }
  return options
}
