import type { Notebook } from '@/api/records'

export interface NotebookNode extends Notebook {
  children: NotebookNode[]
}

/** A notebook whose parent is missing stands at the root. */
export function buildSortedNotebookTree(notebooks: readonly Notebook[]): NotebookNode[] {
  const nodes = new Map(notebooks.map((notebook) => [notebook.id, { ...notebook, children: [] as NotebookNode[] }]))
  const roots: NotebookNode[] = []
  for (const node of nodes.values()) {
    const parent = node.parentId ? nodes.get(node.parentId) : undefined
    ;(parent?.children ?? roots).push(node)
  }
  const sort = (list: NotebookNode[]) => list.sort((a, b) => (a.sortOrder ?? 0) - (b.sortOrder ?? 0))
  for (const { children } of nodes.values()) sort(children)
  return sort(roots)
}

/** From the root down to the notebook itself. */
export function getNotebookAncestors(
  notebooks: readonly Notebook[],
  notebookId: string | null | undefined,
): Notebook[] {
  const path: Notebook[] = []
  let id = notebookId
  while (id) {
    const notebook = notebooks.find((entry) => entry.id === id)
    if (!notebook || path.includes(notebook)) break
    path.unshift(notebook)
    id = notebook.parentId
  }
  return path
}

export function getNotebookPathNames(notebooks: readonly Notebook[], notebookId: string | null | undefined): string[] {
  return getNotebookAncestors(notebooks, notebookId).map(({ name }) => name)
}

/** The notebooks that a note of this workspace can move to. */
export function notebooksOfWorkspace(notebooks: readonly Notebook[], workspaceId: string | null | undefined) {
  return notebooks.filter((notebook) => (notebook.workspaceId || null) === (workspaceId || null))
}

export function notebookIconOrDefault(icon: string | null | undefined): string {
  const text = icon?.trim() ?? ''
  return text === '' || text === '??' || text.includes('\uFFFD') ? '📒' : text
}

export function holdsNotebook(node: NotebookNode, id: string | null | undefined): boolean {
  return node.id === id || node.children.some((child) => holdsNotebook(child, id))
}
