import { isoServerTime } from '@/lib/serverTime'
import { type KnowledgeTreeNode, type NodeCapabilities, withSharedRoots } from '@/tree/model'
import { holds } from '../rights/access'
import type { Services } from '../services'
import type { EffectiveRights, NodeKey, Principal, Space } from '../types'
import { findNotebook } from './folders'
import { findNote } from './notes'
import { spaceFilter, spaceValue, splitNodeKey } from './tree'

type StoredTreeNode = Omit<KnowledgeTreeNode, 'access' | 'childCount' | 'isDeleted'> & { gone: 0 | 1 }

const folderRows = `
  SELECT 'notebook:' || id AS id, treeParent AS parentId, name AS title, 'folder' AS nodeType,
    'notebook' AS resourceType, id AS resourceId, sortOrder, isExpanded, 0 AS isPinned, 0 AS isFavorite, 0 AS isLocked,
    isDeleted AS gone, passwordHash IS NOT NULL AS isPasswordProtected, icon, createdAt, updatedAt
  FROM notebooks`

const documentRows = `
  SELECT 'note:' || id AS id, treeParent AS parentId, title,
    CASE contentFormat WHEN 'markdown' THEN 'markdown' ELSE 'note' END AS nodeType,
    'note' AS resourceType, id AS resourceId, sortOrder, isExpanded, isPinned, isFavorite, isLocked,
    isTrashed AS gone, 0 AS isPasswordProtected, '' AS icon, createdAt, updatedAt
  FROM notes`

/** Every node of a space in one list. What lies below locked folders is in it: the client hides and counts it. */
export function readTree(
  { db, access }: Pick<Services, 'db' | 'access'>,
  user: Principal,
  space: Space,
  includeDeleted = false,
): KnowledgeTreeNode[] {
  const owner = spaceValue(space)
  const living = includeDeleted ? '' : 'WHERE gone = 0'
  const heldOn = access.heldInTree(user, space)
  const rows = db
    .prepare(
      `SELECT * FROM (
         ${folderRows} WHERE ${spaceFilter(space)} UNION ALL ${documentRows} WHERE ${spaceFilter(space)}
       ) ${living} ORDER BY sortOrder, title`,
    )
    .all(owner, owner) as StoredTreeNode[]
  const seen = rows.flatMap((row) => {
    const held = heldOn(row.id as NodeKey)
    return held ? { row, held } : []
  })
  const children = new Map(seen.map(({ row }) => [row.id, 0]))
  return seen
    .map(({ row, held }) => {
      // Below a node that the user may not see, this one is a root.
      const parentId = row.parentId && children.has(row.parentId) ? row.parentId : null
      if (parentId) children.set(parentId, (children.get(parentId) ?? 0) + 1)
      return { row: { ...row, parentId }, held }
    })
    .map(({ row, held }) => nodeOf(row, children.get(row.id) ?? 0, held))
}

/** The branches that others shared with somebody, each node with the root that it reached them by. */
export function readSharedTree(services: Pick<Services, 'db' | 'access'>, user: Principal): KnowledgeTreeNode[] {
  return services.access.sharedSpaces(user).flatMap((space) => {
    return withSharedRoots(readTree(services, user, space))
  })
}

/** A living node by itself; nothing hangs on it yet. */
export function readNewNode(
  { db, access }: Pick<Services, 'db' | 'access'>,
  user: Principal,
  key: NodeKey,
): KnowledgeTreeNode | undefined {
  const node = splitNodeKey(key)
  if (!node) return undefined
  const thing = node.table === 'notebooks' ? findNotebook(db, node.id) : findNote(db, node.id)
  const held = thing && access.heldOn(user, thing)
  const rows = node.table === 'notebooks' ? folderRows : documentRows
  const row = db.prepare(`${rows} WHERE id = ?`).get(node.id) as StoredTreeNode | undefined
  return row && held && nodeOf(row, 0, held)
}

function nodeOf({ gone, ...row }: StoredTreeNode, childCount: number, held: EffectiveRights): KnowledgeTreeNode {
  return {
    ...row,
    isDeleted: gone,
    childCount,
    createdAt: isoServerTime(row.createdAt),
    updatedAt: isoServerTime(row.updatedAt),
    access: { source: 'owner', capabilities: capabilitiesOf(held, row.resourceType) },
  }
}

export function capabilitiesOf(
  { right, mayDownload, mayReshare }: EffectiveRights,
  resourceType: string,
): NodeCapabilities {
  const mayWrite = holds(right, 'write')
  const mayMaintain = holds(right, 'maintain')
  const mayManage = holds(right, 'manage')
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
