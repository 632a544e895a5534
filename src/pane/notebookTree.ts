/*
 * Orders notebooks for display and finds their place in the hierarchy, leaving the tree and path
 * logic to `notebookPaths`.
 */
import type { Notebook } from '@/api/records'
import { buildNotebookTree, findNotebookPath, type NotebookNode } from '@/notes/notebookPaths'

export function buildSortedNotebookTree(notebooks: readonly Notebook[]): NotebookNode[] {
  // Sorts a copy, as `sort` would reorder the caller's list. A missing `sortOrder` counts as 0,
  // and equal values keep their given order.
  return buildNotebookTree([...notebooks].sort((a, b) => (a.sortOrder ?? 0) - (b.sortOrder ?? 0)))
}

/** Returns the path from the root notebook to this one, inclusive. */
export function getNotebookAncestors(
  notebooks: readonly Notebook[],
  notebookId: string | null | undefined,
): Notebook[] {
  return findNotebookPath(new Map(notebooks.map((notebook) => [notebook.id, notebook])), notebookId ?? '')
}

export function getNotebookPathNames(notebooks: readonly Notebook[], notebookId: string | null | undefined): string[] {
  return getNotebookAncestors(notebooks, notebookId).map(({ name }) => name)
}

export function notebooksOfWorkspace(
  notebooks: readonly Notebook[],
  workspaceId: string | null | undefined,
): Notebook[] {
  // Null, undefined and an empty id all mean "no workspace", so they match each other.
  return notebooks.filter((notebook) => (notebook.workspaceId || null) === (workspaceId || null))
}
