import type { Notebook } from '@/api/records'
import { buildNotebookTree, findNotebookPath, type NotebookNode } from '@/notes/notebookPaths'

export function buildSortedNotebookTree(notebooks: readonly Notebook[]): NotebookNode[] {
  function sort(siblings: NotebookNode[]): NotebookNode[] {
    for (const { children } of siblings) sort(children)
    return siblings.sort((a, b) => (a.sortOrder ?? 0) - (b.sortOrder ?? 0))
  }
  return sort(buildNotebookTree(notebooks))
}

/** From the root down to the notebook itself. */
export function getNotebookAncestors(
  notebooks: readonly Notebook[],
  notebookId: string | null | undefined,
): Notebook[] {
  return findNotebookPath(new Map(notebooks.map((notebook) => [notebook.id, notebook])), notebookId ?? '')
}

export function getNotebookPathNames(notebooks: readonly Notebook[], notebookId: string | null | undefined): string[] {
  return getNotebookAncestors(notebooks, notebookId).map(({ name }) => name)
}

/** The notebooks that a note of this workspace can move to. */
export function notebooksOfWorkspace(
  notebooks: readonly Notebook[],
  workspaceId: string | null | undefined,
): Notebook[] {
  return notebooks.filter((notebook) => (notebook.workspaceId || null) === (workspaceId || null))
}

export function holdsNotebook(node: NotebookNode, id: string | null | undefined): boolean {
  return node.id === id || node.children.some((child) => holdsNotebook(child, id))
}
