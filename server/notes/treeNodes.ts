import type { Database } from 'better-sqlite3'
import type { KnowledgeTreeNode } from '@/tree/model'
import type { Space } from '../access'
import { type NodeKey, spaceFilter, spaceValue, splitNodeKey } from './tree'

type TreeRow = Omit<KnowledgeTreeNode, 'access' | 'childCount' | 'isDeleted'> & { gone: 0 | 1 }

const folderRows = `
  SELECT 'notebook:' || id AS id, treeParent AS parentId, name AS title, 'folder' AS nodeType,
    'notebook' AS resourceType, id AS resourceId, sortOrder, isExpanded, 0 AS isPinned, 0 AS isFavorite,
    isDeleted AS gone, passwordHash IS NOT NULL AS isPasswordProtected, icon, createdAt, updatedAt
  FROM notebooks`

const documentRows = `
  SELECT 'note:' || id AS id, treeParent AS parentId, title,
    CASE contentFormat WHEN 'markdown' THEN 'markdown' ELSE 'note' END AS nodeType,
    'note' AS resourceType, id AS resourceId, sortOrder, 0 AS isExpanded, isPinned, isFavorite,
    isTrashed AS gone, 0 AS isPasswordProtected, '' AS icon, createdAt, updatedAt
  FROM notes`

/** Every node of a space in one list. What lies below locked folders is in it: the client hides and counts it. */
export function readTree(
  db: Database,
  space: Space,
  mayWrite: () => boolean,
  includeDeleted = false,
): KnowledgeTreeNode[] {
  const owner = spaceValue(space)
  const living = includeDeleted ? '' : 'WHERE gone = 0'
  const rows = db
    .prepare(
      `SELECT * FROM (
         ${folderRows} WHERE ${spaceFilter(space)} UNION ALL ${documentRows} WHERE ${spaceFilter(space)}
       ) ${living} ORDER BY sortOrder, title`,
    )
    .all(owner, owner) as TreeRow[]

  const children = new Map<string, number>()
  for (const { parentId } of rows) if (parentId) children.set(parentId, (children.get(parentId) ?? 0) + 1)
  const access = accessOf(mayWrite())
  return rows.map((row) => nodeOf(row, children.get(row.id) ?? 0, access))
}

/** A living node by itself; nothing hangs on it yet. */
export function readNewNode(db: Database, key: NodeKey, mayWrite: boolean): KnowledgeTreeNode | undefined {
  const node = splitNodeKey(key)
  if (!node) return undefined
  const rows = node.table === 'notebooks' ? folderRows : documentRows
  const row = db.prepare(`${rows} WHERE id = ?`).get(node.id) as TreeRow | undefined
  return row && nodeOf(row, 0, accessOf(mayWrite))
}

function nodeOf({ gone, ...row }: TreeRow, childCount: number, access: KnowledgeTreeNode['access']): KnowledgeTreeNode {
  return {
    ...row,
    isDeleted: gone,
    childCount,
    createdAt: isoTime(row.createdAt),
    updatedAt: isoTime(row.updatedAt),
    access,
  }
}

function accessOf(allowed: boolean): KnowledgeTreeNode['access'] {
  return {
    source: 'owner',
    capabilities: {
      canCreate: allowed,
      canEdit: allowed,
      canMove: allowed,
      canDelete: allowed,
      canManageMembers: allowed,
      canReshare: allowed,
      canDownload: true,
    },
  }
}

function isoTime(time: string): string {
  return `${time.replace(' ', 'T')}Z`
}
