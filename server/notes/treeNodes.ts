/*
 * Reads folders and notes from their two tables as nodes of one shape, with the user's
 * capabilities on each. Whole spaces are read with one query, then filtered by rights, and only
 * then are parents and child counts determined, so that neither reveals unreadable nodes. Shared
 * branches reuse this for each space that has some, while a single node is looked up by its key.
 * Both ways end in the same conversion from row to node.
 */
import { isoServerTime } from '@/lib/serverTime'
import { type KnowledgeTreeNode, type NodeCapabilities, withSharedRoots } from '@/tree/model'
import { hasRight } from '../rights/access'
import type { Services } from '../services'
import type { EffectiveRights, NodeKey, Principal, Space } from '../types'
import { findNotebook } from './folders'
import { findNote } from './notes'
import { spaceFilter, spaceIdOf, splitNodeKey } from './tree'

/**
 * What a query returns. Child counts and access depend on the user and are added by `nodeOf`.
 */
type StoredTreeNode = Omit<KnowledgeTreeNode, 'access' | 'childCount'>

/**
 * `UNION ALL` matches columns by position, so this list and that of `noteRows` need the same
 * columns in the same order. What folders lack is filled with constants. Of the password, only its
 * existence is selected.
 */
const folderRows = `
  SELECT 'notebook:' || id AS id, treeParent AS parentId, name AS title, 'folder' AS nodeType,
    'notebook' AS resourceType, id AS resourceId, sortOrder, isExpanded, 0 AS isPinned, 0 AS isFavorite, 0 AS isLocked,
    isDeleted, passwordHash IS NOT NULL AS isPasswordProtected, icon, createdAt, updatedAt
  FROM notebooks`

/**
 * `isTrashed` is renamed so that one condition on `isDeleted` covers both kinds of nodes.
 */
const noteRows = `
  SELECT 'note:' || id AS id, treeParent AS parentId, title,
    CASE contentFormat WHEN 'markdown' THEN 'markdown' ELSE 'note' END AS nodeType,
    'note' AS resourceType, id AS resourceId, sortOrder, isExpanded, isPinned, isFavorite, isLocked,
    isTrashed AS isDeleted, 0 AS isPasswordProtected, '' AS icon, createdAt, updatedAt
  FROM notes`

/** All readable nodes of a space. Includes the content of locked folders, which the client hides and counts. */
export function readTree(
  { db, access }: Pick<Services, 'db' | 'access'>,
  user: Principal,
  space: Space,
  includeDeleted = false,
): KnowledgeTreeNode[] {
  // Bound twice, because each half of the union has a space filter with one placeholder.
  const owner = spaceIdOf(space)
  const condition = includeDeleted ? '' : 'WHERE isDeleted = 0'
  const rightsOn = access.rightsInTree(user, space)
  const rows = db
    .prepare(
      `SELECT * FROM (
         ${folderRows} WHERE ${spaceFilter(space)} UNION ALL ${noteRows} WHERE ${spaceFilter(space)}
       ) ${condition} ORDER BY sortOrder, title`,
    )
    .all(owner, owner) as StoredTreeNode[]
  const readable = rows.flatMap((row) => {
    const userRights = rightsOn(row.id as NodeKey)
    return userRights ? { row, userRights } : []
  })
  // Serves as the set of readable ids, too: a parent that isn't a key here is unreadable or was
  // left out as deleted.
  const children = new Map(readable.map(({ row }) => [row.id, 0]))
  // Two passes, because a parent can be sorted before its children. In a single pass, it would be
  // converted while its count is still 0.
  return readable
    .map(({ row, userRights }) => {
      // Nodes below an unreadable one appear at the root.
      const parentId = row.parentId && children.has(row.parentId) ? row.parentId : null
      if (parentId) children.set(parentId, (children.get(parentId) ?? 0) + 1)
      return { row: { ...row, parentId }, userRights }
    })
    .map(({ row, userRights }) => nodeOf(row, children.get(row.id) ?? 0, userRights))
}

/** The nodes that others share with the user, each with the root of its shared branch. */
export function readSharedTree(services: Pick<Services, 'db' | 'access'>, user: Principal): KnowledgeTreeNode[] {
  return services.access.sharedSpaces(user).flatMap((space) => {
    // Deleted nodes are left out, as `includeDeleted` keeps its default.
    return withSharedRoots(readTree(services, user, space))
  })
}

/**
 * Returns undefined for a malformed key, a missing node or a user without rights on it. The child
 * count is set to 0 without a query, so this suits only nodes that can't have children yet.
 */
export function readNewNode(
  { db, access }: Pick<Services, 'db' | 'access'>,
  user: Principal,
  key: NodeKey,
): KnowledgeTreeNode | undefined {
  const node = splitNodeKey(key)
  if (!node) return undefined
  const resource = node.table === 'notebooks' ? findNotebook(db, node.id) : findNote(db, node.id)
  const userRights = resource && access.rightsOn(user, resource)
  const rows = node.table === 'notebooks' ? folderRows : noteRows
  // In WHERE, SQLite prefers the table's own column to the alias of the same name, so `id` is
  // compared without its `notebook:` or `note:` prefix.
  const row = db.prepare(`${rows} WHERE id = ?`).get(node.id) as StoredTreeNode | undefined
  return row && userRights && nodeOf(row, 0, userRights)
}

function nodeOf(row: StoredTreeNode, childCount: number, userRights: EffectiveRights): KnowledgeTreeNode {
  return {
    ...row,
    childCount,
    createdAt: isoServerTime(row.createdAt),
    updatedAt: isoServerTime(row.updatedAt),
    access: { source: 'owner', capabilities: capabilitiesOf(userRights, row.resourceType) },
  }
}

export function capabilitiesOf(
  { right, mayDownload, mayReshare }: EffectiveRights,
  resourceType: string,
): NodeCapabilities {
  const mayWrite = hasRight(right, 'write')
  const mayMaintain = hasRight(right, 'maintain')
  const mayManage = hasRight(right, 'manage')
  // Resharing always needs `mayReshare`. For notes that is enough, whereas folders also require
  // the right to manage. Downloads depend on their own flag alone, whatever the right.
  return {
    canCreate: mayWrite,
    canEdit: mayWrite,
    canMove: mayMaintain,
    canDelete: mayMaintain,
    canManageMembers: mayManage,
    canReshare: mayReshare && (mayManage || resourceType === 'note'),
    canDownload: mayDownload,
  }
}
