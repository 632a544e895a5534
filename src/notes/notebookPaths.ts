import type { Note, Notebook } from '@/api/records'
import { getCurrentWorkspace, getTokenUserId, personalWorkspace } from '@/api/session'

/** Longer paths say nothing that could be read in a row. */
const maxNamed = 12

export type NotebookNode = Notebook & { children: NotebookNode[] }

/** Every level in the order of the list; a notebook whose parent is not in it stands at the root. */
export function buildNotebookTree(notebooks: readonly Notebook[]): NotebookNode[] {
  const nodes = new Map(notebooks.map((notebook) => [notebook.id, { ...notebook, children: [] } as NotebookNode]))
  const roots: NotebookNode[] = []
  for (const node of nodes.values()) {
    const siblings = nodes.get(node.parentId ?? '')?.children ?? roots
    siblings.push(node)
  }
  return roots
}

/** What a note outside all folders names in place of its folder. */
export function idOfSpace(workspaceId = getCurrentWorkspace()): string {
  return workspaceId === personalWorkspace ? (getTokenUserId() ?? '') : workspaceId
}

/** Whether a note lies in the space of this window, so that the tags and folders at hand are the ones that it can have. */
export function isInOpenSpace({ workspaceId, userId }: Pick<Note, 'workspaceId' | 'userId'>): boolean {
  return idOfSpace() === (workspaceId || userId || idOfSpace())
}

export function isOutsideFolders(
  note: Pick<Note, 'notebookId'> & Partial<Pick<Note, 'userId' | 'workspaceId'>>,
): boolean {
  return note.notebookId === (note.workspaceId || note.userId || idOfSpace())
}

/** From the root down, or from the nearest so many; empty for an unknown notebook. */
export function findNotebookPath(
  byId: ReadonlyMap<string, Notebook>,
  notebookId: string,
  most = Number.POSITIVE_INFINITY,
): Notebook[] {
  const path = new Set<Notebook>()
  let notebook = byId.get(notebookId)
  while (notebook && !path.has(notebook) && path.size < most) {
    path.add(notebook)
    notebook = byId.get(notebook.parentId ?? '')
  }
  return [...path].reverse()
}

/** Notebook id to its path as a text, "Work / Plans". */
export function labelNotebooks(
  notebooks: readonly Notebook[],
  labelOf: (notebook: Notebook) => string = (notebook) => notebook.name,
): Map<string, string> {
  const byId = new Map(notebooks.map((notebook) => [notebook.id, notebook]))
  return new Map(
    notebooks.map(({ id }) => {
      const path = findNotebookPath(byId, id, maxNamed + 1)
      const names = path.slice(-maxNamed).map(labelOf)
      return [id, (path.length > maxNamed ? ['…', ...names] : names).join(' / ')]
    }),
  )
}

export function notebookIconOrDefault(icon: string | null | undefined): string {
  const text = icon?.trim() ?? ''
  return text === '' || text === '??' || text.includes('\uFFFD') ? '📒' : text
}
