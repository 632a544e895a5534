/*
 * Builds and updates the tree from data kept for offline use. `readLocalTree` takes the remembered
 * space listing, or else turns downloaded folders and notes into nodes. `withQueuedWrites` lays
 * the writes of the offline queue over a list of nodes: it passes them in queue order to
 * `applyWrite`, which returns the same node, a new one, or undefined for none. Lists that are
 * built or changed here get the chosen sort order.
 */
import type { Notebook } from '@/api/records'
import { apiServices, type LocalNote } from '@/api/services'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import { parseServerDate } from '@/lib/serverTime'
import { spaceNotebookId } from '@/notes/notebookPaths'
import { isVersionConflictItem, loadOfflineQueue, type OfflineQueueItem, recallSpaceListing } from '@/offline'
import { sharedNodes, spaceNodes } from './listedNodes'
import { applyTreeSortOrder, type KnowledgeTreeNode } from './model'
import { getTreeSortMode } from './treePrefs'

/** Downloaded notes are stored without permissions, so nothing is allowed. */
const noCapabilities = {
  canCreate: false,
  canEdit: false,
  canMove: false,
  canDelete: false,
  canManageMembers: false,
  canReshare: false,
  canDownload: false,
}

const flags = {
  isExpanded: 0,
  isPinned: 0,
  isFavorite: 0,
  isLocked: 0,
  isDeleted: 0,
  isPasswordProtected: 0,
} as const
/**
 * One object shared by the nodes made in this module, so it must not be changed in place.
 */
const access = { source: 'owner', capabilities: noCapabilities }

/** For an offline start: the last listing, or the downloaded notes, with documents directly below their folders. */
export async function readLocalTree(): Promise<KnowledgeTreeNode[]> {
  const workspaceId = getCurrentWorkspace()
  const listing = await recallSpaceListing(workspaceId)
  if (listing) return applyTreeSortOrder([...spaceNodes(listing), ...sharedNodes(listing)], getTreeSortMode())
  const { getAllNotebooks, getAllNotes } = apiServices()
  // An absent or empty workspace id stands for the personal workspace.
  const isInWorkspace = (one: { workspaceId?: string | null }) => (one.workspaceId || personalWorkspace) === workspaceId
  const folders = ((await getAllNotebooks?.()) ?? []).filter(isInWorkspace)
  const notes = ((await getAllNotes?.()) ?? []).filter((note) => isInWorkspace(note) && !note.isTrashed)
  const folderIds = new Set(folders.map(({ id }) => id))
  const childCounts = new Map<string | null, number>()
  // Returns null, the top level, for a folder that isn't in the list, so no node points to a
  // missing parent. It also counts the child, so it may run only once per node.
  function toParentId(folderId: string | null): string | null {
    const parentId = folderId && folderIds.has(folderId) ? `notebook:${folderId}` : null
    childCounts.set(parentId, (childCounts.get(parentId) ?? 0) + 1)
    return parentId
  }
  const nodes = [
    ...folders.map((folder) => folderNode(folder, toParentId(folder.parentId))),
    ...notes.map((note) => noteNode(note, toParentId(note.notebookId))),
  ]
  // The counts are complete only after all folders and notes are mapped, so they are filled in by
  // a second pass.
  const nodesWithCounts = nodes.map((node) => ({ ...node, childCount: childCounts.get(node.id) ?? 0 }))
  return applyTreeSortOrder(nodesWithCounts, getTreeSortMode())
}

/**
 * Applies queued writes to the tree: deleted notes disappear, new and moved ones are in their folder. Returns the same
 * list if nothing changes. `listed`: the server's last list, for notes restored from the trash.
 */
export function withQueuedWrites(nodes: readonly KnowledgeTreeNode[], listed = nodes): readonly KnowledgeTreeNode[] {
  const queuedWrites = loadOfflineQueue().filter((item) => !item.blocked && !isVersionConflictItem(item))
  if (queuedWrites.length === 0) return nodes
  const nodesById = new Map(nodes.map((node) => [node.id, node]))
  // A note with children is left as it is, so a queued deletion can't leave them with a missing
  // parent.
  const parents = new Set(nodes.map(({ parentId }) => parentId))
  let hasChanged = false
  for (const item of queuedWrites) {
    const id = `note:${item.noteId}`
    const before = nodesById.get(id)
    // A write with `isTrashed` 0 can bring back a note that is missing in `nodes`. Its data then
    // comes from `listed`.
    const knownNode = before ?? (item.body?.isTrashed === 0 ? listed.find((node) => node.id === id) : undefined)
    const after = parents.has(id) ? before : applyWrite(knownNode, item, nodesById)
    // Compares identity. An unknown note is undefined on both sides and skipped, while a restored
    // one differs from undefined and is added even if `applyWrite` changed nothing.
    if (after === before) continue
    hasChanged = true
    // Later writes build on this result: a new title queued after a creation finds the created
    // note here.
    if (after) nodesById.set(id, after)
    else nodesById.delete(id)
  }
  return hasChanged ? applyTreeSortOrder([...nodesById.values()], getTreeSortMode()) : nodes
}

function applyWrite(
  node: KnowledgeTreeNode | undefined,
  { type, noteId, body, enqueuedAt }: OfflineQueueItem,
  nodes: ReadonlyMap<string, KnowledgeTreeNode>,
): KnowledgeTreeNode | undefined {
  const note = (body ?? {}) as Partial<LocalNote>
  if (type === 'deleteNote' || note.isTrashed) return undefined
  // `parentId` is compared with whole node ids, so it can name a note or a folder. The notebook is
  // the fallback.
  const parent = nodes.get(String(body?.parentId)) ?? nodes.get(`notebook:${note.notebookId}`)
  if (!node) {
    // Only a creation adds an unknown note, and only if its parent is known or it belongs to the
    // space's own notebook, where it becomes a root.
    if (type !== 'createNote' || !(parent || note.notebookId === spaceNotebookId())) return undefined
    const now = new Date(enqueuedAt).toISOString()
    // New notes come first, as on the server.
    const defaults = { title: '', isPinned: 0, isFavorite: 0, createdAt: now, updatedAt: now, sortOrder: -enqueuedAt }
    // By default, a note queued at 2000 gets the `sortOrder` -2000 and precedes one from 1000 with
    // -1000. Fields in the write win over these defaults.
    return noteNode({ ...defaults, ...note, id: noteId } as LocalNote, parent?.id ?? null)
  }
  const { title = node.title, isPinned = node.isPinned, isFavorite = node.isFavorite } = note
  // A write without a known parent leaves the note where it is.
  const parentId = parent?.id ?? node.parentId
  const isSame =
    title === node.title && isPinned === node.isPinned && isFavorite === node.isFavorite && parentId === node.parentId
  return isSame ? node : { ...node, title, isPinned, isFavorite, parentId }
}

function folderNode(folder: Notebook, parentId: string | null): KnowledgeTreeNode {
  const { id, name, icon, sortOrder, isPasswordProtected = 0 } = folder
  const times = { createdAt: isoTime(folder.createdAt), updatedAt: isoTime(folder.updatedAt) }
  const kind = { nodeType: 'folder', resourceType: 'notebook', resourceId: id } as const
  // `isPasswordProtected` has to follow `flags`, which would otherwise reset it to 0.
  return {
    id: `notebook:${id}`,
    parentId,
    title: name,
    icon,
    sortOrder,
    childCount: 0,
    access,
    ...flags,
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
    ...flags,
    isPinned,
    isFavorite,
    isLocked,
    ...kind,
    ...times,
  }
}
