/*
 * Turns a space listing into flat lists of tree nodes: its first part is the space itself, and the
 * parts after it are shared branches. Within a part, folders and notes outside the trash are first
 * registered as possible parents. They are then converted while their parents' children are
 * counted, and finally given these counts and sorted.
 */
import { compareCodePoints } from '@/api/listedNotes'
import type { ListedPart, NodeKey, SpaceListing } from '@/api/listingRecords'
import { isNoteExpanded, isTrashed, toNoteListItem } from '@/api/spaceListing'
import { isoServerTime } from '@/lib/serverTime'
import { type KnowledgeTreeNode, withSharedRoots } from './model'

/** The nodes of the space, without deleted ones. */
export const spaceNodes = ({ parts }: SpaceListing) => parts.slice(0, 1).flatMap(nodesOf)

/** The branches that others have shared with the user. */
export const sharedNodes = ({ parts }: SpaceListing) => parts.slice(1).flatMap((part) => withSharedRoots(nodesOf(part)))

function nodesOf(part: ListedPart): KnowledgeTreeNode[] {
  // Filled with the ids of the whole part before the first node is made, so a parent is found even
  // if it comes after its child. A missing key means that the parent isn't shown, and 0 that no
  // child was counted yet.
  const childCounts = new Map<NodeKey, number>()
  for (const id of part.folders.keys()) childCounts.set(`notebook:${id}`, 0)
  for (const note of part.notes.values()) if (!isTrashed(note)) childCounts.set(`note:${note.id}`, 0)
  /** Counts a child of `parent`. Returns `parent`, or null if the user can't see it: its children become roots. */
  function countChild(parent: NodeKey | null): NodeKey | null {
    const count = parent === null ? undefined : childCounts.get(parent)
    if (parent === null || count === undefined) return null
    childCounts.set(parent, count + 1)
    return parent
  }
  const nodes: KnowledgeTreeNode[] = []
  for (const {
    id,
    name,
    icon,
    parent,
    sortOrder,
    isExpanded,
    isPasswordProtected,
    rights,
    ...times
  } of part.folders.values()) {
    // Building a node also counts it for its parent, so `countChild` may run only once per node.
    nodes.push({
      id: `notebook:${id}`,
      parentId: countChild(parent),
      title: name,
      nodeType: 'folder',
      resourceType: 'notebook',
      resourceId: id,
      sortOrder,
      isExpanded,
      isPinned: 0,
      isFavorite: 0,
      isLocked: 0,
      isDeleted: 0,
      isPasswordProtected,
      icon,
      childCount: 0,
      createdAt: isoServerTime(times.createdAt),
      updatedAt: isoServerTime(times.updatedAt),
      access: { source: 'owner', capabilities: rights.folder },
    })
  }
  for (const note of part.notes.values()) {
    // Has to skip the same notes as the loop that fills `childCounts`, or a trashed one would
    // appear and be counted.
    if (isTrashed(note)) continue
    const { id, title, sortOrder, isPinned, isFavorite, isLocked, createdAt, updatedAt, contentFormat } =
      toNoteListItem(part, note)
    nodes.push({
      id: `note:${id}`,
      parentId: countChild(note.parent),
      title,
      resourceType: 'note',
      resourceId: id,
      nodeType: contentFormat === 'markdown' ? 'markdown' : 'note',
      sortOrder: sortOrder ?? 0,
      isExpanded: isNoteExpanded(note),
      isPinned,
      isFavorite,
      isLocked,
      isDeleted: 0,
      isPasswordProtected: 0,
      icon: '',
      childCount: 0,
      createdAt: isoServerTime(createdAt),
      updatedAt: isoServerTime(updatedAt),
      access: { source: 'owner', capabilities: note.rights.note },
    })
  }
  // The counts are complete only after both loops. A folder with 2 notes and 1 subfolder gets 3;
  // deeper levels don't add to it.
  for (const node of nodes) node.childCount = childCounts.get(node.id as NodeKey) ?? 0
  // Titles decide only between nodes with the same `sortOrder`.
  return nodes.sort((a, b) => a.sortOrder - b.sortOrder || compareCodePoints(a.title, b.title))
}
