import type { Note, Notebook } from '@/api/records'
import { getCurrentWorkspace, getTokenUserId, personalWorkspace } from '@/api/session'

/** Maximum number of folders in a path; longer ones don't fit into a row. */
const maxPathLength = 12

export type NotebookNode = Notebook & { children: NotebookNode[] }

/** Builds a tree in the order of the list. Notebooks whose parent isn't in the list are at the top level. */
export function buildNotebookTree(notebooks: readonly Notebook[]): NotebookNode[] {
  const nodes = new Map(notebooks.map((notebook) => [notebook.id, { ...notebook, children: [] } as NotebookNode]))
  const roots: NotebookNode[] = []
  for (const node of nodes.values()) {
    const siblings = nodes.get(node.parentId ?? '')?.children ?? roots
    siblings.push(node)
  }
  return roots
}

/** The id that notes outside of folders have as their `notebookId`. */
export function spaceNotebookId(workspaceId = getCurrentWorkspace()): string {
  return workspaceId === personalWorkspace ? (getTokenUserId() ?? '') : workspaceId
}

/** Whether a note belongs to the current space, whose tags and folders it can use. */
export function isInCurrentSpace({ workspaceId, userId }: Pick<Note, 'workspaceId' | 'userId'>): boolean {
  return spaceNotebookId() === (workspaceId || userId || spaceNotebookId())
}

export function isOutsideFolders(
  note: Pick<Note, 'notebookId'> & Partial<Pick<Note, 'userId' | 'workspaceId'>>,
): boolean {
  return note.notebookId === (note.workspaceId || note.userId || spaceNotebookId())
}

/** The path of a notebook from the top level, limited to the last `maxLength` folders. Empty for unknown notebooks. */
export function findNotebookPath(
  byId: ReadonlyMap<string, Notebook>,
  notebookId: string,
  maxLength = Number.POSITIVE_INFINITY,
): Notebook[] {
  const path = new Set<Notebook>()
  let notebook = byId.get(notebookId)
  while (notebook && !path.has(notebook) && path.size < maxLength) {
    path.add(notebook)
    notebook = byId.get(notebook.parentId ?? '')
  }
  return [...path].reverse()
}

/** The path of each notebook as text, for example "Work / Plans", by notebook id. */
export function labelNotebooks(
  notebooks: readonly Notebook[],
  labelOf: (notebook: Notebook) => string = (notebook) => notebook.name,
): Map<string, string> {
  const byId = new Map(notebooks.map((notebook) => [notebook.id, notebook]))
  return new Map(
    notebooks.map(({ id }) => {
      const path = findNotebookPath(byId, id, maxPathLength + 1)
      const names = path.slice(-maxPathLength).map(labelOf)
      return [id, (path.length > maxPathLength ? ['…', ...names] : names).join(' / ')]
    }),
  )
}

/** `??` and U+FFFD are the remains of an emoji that was stored in a wrong encoding. */
export function notebookIconOrDefault(icon: string | null | undefined): string {
  const text = icon?.trim() ?? ''
  return text === '' || text === '??' || text.includes('\uFFFD') ? '📒' : text
}
