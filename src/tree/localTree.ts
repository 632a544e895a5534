import type { Notebook } from '@/api/records'
import { apiServices, type LocalNote } from '@/api/services'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import { parseServerDate } from '@/lib/serverTime'
import { spaceNotebookId } from '@/notes/notebookPaths'
import { isVersionConflictItem, loadOfflineQueue, type OfflineQueueItem, recallSpaceListing } from '@/offline'
import { ownNodes, sharedNodes } from './listedNodes'
import { applyTreeSortOrder, type KnowledgeTreeNode } from './model'
import { getTreeSortMode } from './treePrefs'

/** Downloaded notes are stored without permissions, so nothing is allowed. */
const nothing = {
  canCreate: false,
  canEdit: false,
  canMove: false,
  canDelete: false,
  canManageMembers: false,
  canReshare: false,
  canDownload: false,
}

const plain = { isExpanded: 0, isPinned: 0, isFavorite: 0, isLocked: 0, isDeleted: 0, isPasswordProtected: 0 } as const
const access = { source: 'owner', capabilities: nothing }

/**
 * The current space from this device, for an offline start: the last listing with its permissions, or a tree built from
 * the downloaded notes, in which documents are directly below their folders.
 */
export async function readLocalTree(): Promise<KnowledgeTreeNode[]> {
  const workspaceId = getCurrentWorkspace()
  const listing = await recallSpaceListing(workspaceId)
  if (listing) return applyTreeSortOrder([...ownNodes(listing), ...sharedNodes(listing)], getTreeSortMode())
  const { getAllNotebooks, getAllNotes } = apiServices()
  const isHere = (one: { workspaceId?: string | null }) => (one.workspaceId || personalWorkspace) === workspaceId
  const folders = ((await getAllNotebooks?.()) ?? []).filter(isHere)
  const notes = ((await getAllNotes?.()) ?? []).filter((note) => isHere(note) && !note.isTrashed)
  const known = new Set(folders.map(({ id }) => id))
  const children = new Map<string | null, number>()
  function place(folderId: string | null): string | null {
    const parentId = folderId && known.has(folderId) ? `notebook:${folderId}` : null
    children.set(parentId, (children.get(parentId) ?? 0) + 1)
    return parentId
  }
  const nodes = [
    ...folders.map((folder) => folderNode(folder, place(folder.parentId))),
    ...notes.map((note) => noteNode(note, place(note.notebookId))),
  ]
  const counted = nodes.map((node) => ({ ...node, childCount: children.get(node.id) ?? 0 }))
  return applyTreeSortOrder(counted, getTreeSortMode())
}

/**
 * Applies queued writes to the tree: deleted notes disappear, new and moved ones are in their folder. Returns the same
 * list if nothing changes. `listed`: the server's last list, for notes restored from the trash.
 */
export function withWaitingWrites(nodes: readonly KnowledgeTreeNode[], listed = nodes): readonly KnowledgeTreeNode[] {
  const waiting = loadOfflineQueue().filter((item) => !item.blocked && !isVersionConflictItem(item))
  if (waiting.length === 0) return nodes
  const shown = new Map(nodes.map((node) => [node.id, node]))
  const parents = new Set(nodes.map(({ parentId }) => parentId))
  let hasChanged = false
  for (const item of waiting) {
    const id = `note:${item.noteId}`
    const before = shown.get(id)
    const known = before ?? (item.body?.isTrashed === 0 ? listed.find((node) => node.id === id) : undefined)
    const after = parents.has(id) ? before : asWritten(known, item, shown)
    if (after === before) continue
    hasChanged = true
    if (after) shown.set(id, after)
    else shown.delete(id)
  }
  return hasChanged ? applyTreeSortOrder([...shown.values()], getTreeSortMode()) : nodes
}

function asWritten(
  node: KnowledgeTreeNode | undefined,
  { type, noteId, body, enqueuedAt }: OfflineQueueItem,
  nodes: ReadonlyMap<string, KnowledgeTreeNode>,
): KnowledgeTreeNode | undefined {
  const note = (body ?? {}) as Partial<LocalNote>
  if (type === 'deleteNote' || note.isTrashed) return undefined
  const folder = nodes.get(`notebook:${note.notebookId}`)
  if (!node) {
    if (type !== 'createNote' || !(folder || note.notebookId === spaceNotebookId())) return undefined
    const now = new Date(enqueuedAt).toISOString()
    // New notes come first, as on the server.
    const fresh = { title: '', isPinned: 0, isFavorite: 0, createdAt: now, updatedAt: now, sortOrder: -enqueuedAt }
    return noteNode({ ...fresh, ...note, id: noteId } as LocalNote, folder?.id ?? null)
  }
  const { title = node.title, isPinned = node.isPinned, isFavorite = node.isFavorite } = note
  const parentId = folder?.id ?? node.parentId
  const isSame =
    title === node.title && isPinned === node.isPinned && isFavorite === node.isFavorite && parentId === node.parentId
  return isSame ? node : { ...node, title, isPinned, isFavorite, parentId }
}

function folderNode(folder: Notebook, parentId: string | null): KnowledgeTreeNode {
  const { id, name, icon, sortOrder, isPasswordProtected = 0 } = folder
  const times = { createdAt: isoTime(folder.createdAt), updatedAt: isoTime(folder.updatedAt) }
  const kind = { nodeType: 'folder', resourceType: 'notebook', resourceId: id } as const
  return {
    id: `notebook:${id}`,
    parentId,
    title: name,
    icon,
    sortOrder,
    childCount: 0,
    access,
    ...plain,
    isPasswordProtected,
    ...kind,
    ...times,
  }
}

const isoTime = (time: unknown) => parseServerDate(time)?.toISOString() ?? ''

export function noteNode(note: LocalNote, parentId: string | null): KnowledgeTreeNode {
  const { id, title, sortOrder = 0, isPinned, isFavorite, isLocked, contentFormat } = note
  const times = { createdAt: isoTime(note.createdAt), updatedAt: isoTime(note.updatedAt) }
  const nodeType = contentFormat === 'markdown' ? 'markdown' : 'note'
  const kind = { nodeType, resourceType: 'note', resourceId: id } as const
  return {
    id: `note:${id}`,
    parentId,
    title,
    icon: '',
    sortOrder,
    childCount: 0,
    access,
    ...plain,
    isPinned,
    isFavorite,
    isLocked,
    ...kind,
    ...times,
  }
}
