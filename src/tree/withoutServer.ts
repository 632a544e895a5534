import { api } from '@/api'
import { personalWorkspace } from '@/api/session'
import type { NoteListActions } from '@/notes/noteActions'
import { spaceNotebookId } from '@/notes/notebookPaths'
import { noteNode } from './localTree'
import type { KnowledgeTreeNode, NodeKind } from './model'
import { treeStore } from './treeStore'

/*
 * Requests of the tree work now or fail now. Without the server, what concerns a single document is done to its note, whose
 * changes wait. Each of these gives false, or nothing, where that isn't enough.
 */

/** A new node whose name is being typed, at its future position. */
export interface NewNodeEntry {
  /** However often it is sent, it is made once. */
  id: string
  /** The space where it was begun. */
  workspaceId: string
  /** null at the root. */
  parentId: string | null
  kind: NodeKind
  title: string
  /** The title with which the server may already have created it if the answer was lost. */
  askedTitle?: string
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

/** The server may have made the document although its answer got lost. */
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
  // The user has already waited for the answer of the tree.
  const made = api.createNote(note, 1)
  const stored = await made.catch((error) => {
    if (error.code !== 'NOTE_ID_CONFLICT') throw error
    return api.getNote(id)
  })
  return noteNode(stored, parentId)
}
