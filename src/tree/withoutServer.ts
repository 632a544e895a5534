import type { Note } from '@/api/records'
import type { NoteListActions } from '@/notes/noteActions'
import { spaceNotebookId } from '@/notes/notebookPaths'
import { createNoteAtOnce } from '@/offline'
import { getNodeAncestors, type KnowledgeTreeNode, type NodeKind } from './model'
import { treeStore } from './treeStore'

/*
 * The tree's own requests can't be queued, but those of `api` for notes can. These functions use the latter while the
 * server is away. They return false or undefined where that isn't enough, for example for folders.
 */

/** A new node whose name is being typed, at its future position. */
export interface NewNodeEntry {
  /** Makes the request idempotent. */
  id: string
  workspaceId: string
  parentId: string | null
  kind: NodeKind
  title: string
  /** The title of an earlier request. Its response was lost, so the node may exist with this title. */
  requestedTitle?: string
  isSaving: boolean
  error: string | null
}

type NoteActions = Pick<NoteListActions, 'trash' | 'move'>

export async function trashWithoutServer(node: KnowledgeTreeNode, notes: NoteActions): Promise<boolean> {
  if (isNotebook(node) || treeStore.get().nodes.some(({ parentId }) => parentId === node.id)) return false
  await notes.trash([{ id: node.resourceId }])
  return true
}

const isNotebook = (node: KnowledgeTreeNode | undefined) => node?.resourceType === 'notebook'

export async function moveWithoutServer(
  node: KnowledgeTreeNode,
  parentId: string | null,
  notes: NoteActions,
): Promise<boolean> {
  const parent = find(parentId)
  if (isNotebook(node) || !parent || !isNotebook(parent)) return false
  await notes.move({ noteIds: [node.resourceId] }, parent.resourceId)
  return true
}

const find = (id: string | null) => treeStore.get().nodes.find((node) => node.id === id)

/** Creates a document, which is in the tree and can be opened before the server knows it. */
export function createDocument({ id, workspaceId, parentId, kind, title }: NewNodeEntry): Promise<Note> {
  const parent = find(parentId)
  const folder = parent && [...getNodeAncestors(parent, treeStore.get().nodes), parent].findLast(isNotebook)
  const note = {
    id,
    notebookId: folder?.resourceId ?? spaceNotebookId(workspaceId),
    title,
    ...(kind === 'markdown' && { contentFormat: 'markdown' as const }),
    ...(parent && !isNotebook(parent) && { parentId: parent.id }),
  }
  return createNoteAtOnce(note, workspaceId)
}
