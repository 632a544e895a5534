import type { Database } from 'better-sqlite3'
import type { KnowledgeTreeNode } from '@/tree/model'
import type { Space } from '../access'
import { spaceFilter, spaceValue } from './tree'

type TreeRow = Omit<KnowledgeTreeNode, 'access' | 'childCount'>

/** Every node of a space in one list. What lies below locked folders is in it: the client hides and counts it. */
export function readTree(
  db: Database,
  space: Space,
  mayWrite: () => boolean,
  includeDeleted = false,
): KnowledgeTreeNode[] {
  const owner = spaceValue(space)
  const living = includeDeleted ? '' : 'AND gone = 0'
  const rows = db
    .prepare(
      `SELECT * FROM (
         SELECT 'notebook:' || id AS id, treeParent AS parentId, name AS title, 'folder' AS nodeType,
           'notebook' AS resourceType, id AS resourceId, sortOrder, isExpanded, 0 AS isPinned, 0 AS isFavorite,
           isDeleted AS gone, passwordHash IS NOT NULL AS isPasswordProtected, icon, createdAt, updatedAt
         FROM notebooks WHERE ${spaceFilter(space)}
         UNION ALL
         SELECT 'note:' || id, treeParent, title, CASE contentFormat WHEN 'markdown' THEN 'markdown' ELSE 'note' END,
           'note', id, sortOrder, 0, isPinned, isFavorite, isTrashed, 0, '', createdAt, updatedAt
         FROM notes WHERE ${spaceFilter(space)}
       ) WHERE 1 ${living} ORDER BY sortOrder, title`,
    )
    .all(owner, owner) as (TreeRow & { gone: 0 | 1 })[]

  const children = new Map<string, number>()
  for (const { parentId } of rows) if (parentId) children.set(parentId, (children.get(parentId) ?? 0) + 1)
  const allowed = mayWrite()
  const access = {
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
  return rows.map(({ gone, ...row }) => ({
    ...row,
    isDeleted: gone,
    childCount: children.get(row.id) ?? 0,
    createdAt: isoTime(row.createdAt),
    updatedAt: isoTime(row.updatedAt),
    access,
  }))
}

function isoTime(time: string): string {
  return `${time.replace(' ', 'T')}Z`
}
