import { api } from '@/api'
import { personalWorkspace } from '@/api/session'
import type { NoteListActions } from '@/notes/noteActions'
import { spaceNotebookId } from '@/notes/notebookPaths'
import { noteNode } from './localTree'
import type { KnowledgeTreeNode, NodeKind } from './model'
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

/** Queues a new document. If the server has created it already, returns that one. */
export async function createWithoutServer({
  id,
  workspaceId,
  parentId,
  kind,
  title,
}: NewNodeEntry): Promise<KnowledgeTreeNode | undefined> {
  const parent = find(parentId)
  if (kind === 'folder' || (parentId !== null && !isNotebook(parent))) return undefined
  const note = {
    id,
    notebookId: parent?.resourceId ?? spaceNotebookId(workspaceId),
    title,
    ...(kind === 'markdown' && { contentFormat: 'markdown' as const }),
    ...(!parent && workspaceId !== personalWorkspace && { workspaceId }),
  }
  // Queued after 1 ms, since the user has already waited for the tree's request.
  const request = api.createNote(note, 1)
  const stored = await request.catch((error) => {
    if (error.code !== 'NOTE_ID_CONFLICT') throw error
    return api.getNote(id)
  })
  return noteNode(stored, parentId)
}
