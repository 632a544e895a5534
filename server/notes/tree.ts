import { type HttpError, invalid } from '../httpError'
import type { Database, NodeKey, Space } from '../types'

/*
 * Folders (notebooks) and notes form one tree. `treeParent` is the key of the parent: `notebook:<id>`, `note:<id>` or
 * null. The nearest folder above is derived from it: `notebookId` of notes, `parentId` of notebooks.
 */

/** Nodes at the root have depth 0. Deeper trees of earlier versions stay as they are. */
export const maxDepth = 500
/** `clientFolderId` in SQL. */
export const clientFolderIdColumn = 'COALESCE(notes.notebookId, notes.workspaceId, notes.userId)'

export const notebookKey = (id: string): NodeKey => `notebook:${id}`

export const noteKey = (id: string): NodeKey => `note:${id}`

export function splitNodeKey(key: string): { table: 'notebooks' | 'notes'; id: string } | undefined {
  const match = /^(notebook|note):([\w-]+)$/.exec(key)
  if (!match) return undefined
  return { table: match[1] === 'notebook' ? 'notebooks' : 'notes', id: match[2] ?? '' }
}

interface TreeRow {
  id: string
  treeParent: NodeKey | null
  isTrashed: 0 | 1
}

export function findTreeRow(db: Database, key: string): TreeRow | undefined {
  const node = splitNodeKey(key)
  if (!node) return undefined
  const column = node.table === 'notebooks' ? 'isDeleted' : 'isTrashed'
  return db.prepare(`SELECT id, treeParent, ${column} AS isTrashed FROM ${node.table} WHERE id = ?`).get(node.id) as
    | TreeRow
    | undefined
}

export function subtree(db: Database, key: NodeKey): NodeKey[] {
  return db
    .prepare(
      `WITH RECURSIVE below(key) AS (
         SELECT ? UNION SELECT 'notebook:' || id FROM below JOIN notebooks ON treeParent = key
         UNION SELECT 'note:' || id FROM below JOIN notes ON treeParent = key
       ) SELECT key FROM below`,
    )
    .pluck()
    .all(key) as NodeKey[]
}

/** Selects a node (`@key`) and its ancestors, nearest first. UNION ends the recursion if a damaged tree has a cycle. */
export const selectPath = `
  WITH RECURSIVE path(key) AS (
    SELECT @key UNION SELECT IIF(key LIKE 'note:%',
      (SELECT treeParent FROM notes WHERE id = substr(key, 6)),
      (SELECT treeParent FROM notebooks WHERE id = substr(key, 10))) FROM path WHERE key IS NOT NULL
  ) SELECT key FROM path WHERE key IS NOT NULL`

/** The node and its ancestors, nearest first. */
export function pathOf(db: Database, key: NodeKey | null): NodeKey[] {
  return key ? (db.prepare(selectPath).pluck().all({ key }) as NodeKey[]) : []
}

export const isInSubtree = (db: Database, key: NodeKey, root: NodeKey): boolean => pathOf(db, key).includes(root)

export function nearestFolderId(db: Database, parent: NodeKey | null): string | null {
  const isFolder = (key: NodeKey | null | undefined) => key?.startsWith('notebook:')
  const folder = isFolder(parent) ? parent : pathOf(db, parent).find(isFolder)
  return folder?.slice('notebook:'.length) ?? null
}

/** Call before adding a child to `parent`. The depth is limited because every permission check reads the whole path. */
export function checkTreeDepth(db: Database, parent: NodeKey | null): void {
  if (pathOf(db, parent).length > maxDepth) throw tooDeep()
}

/** Throws if the moved branch would exceed the limit. Branches that already do may move upwards. */
function checkMovedDepth(db: Database, key: NodeKey, parent: NodeKey | null): void {
  const above = pathOf(db, parent).length
  if (above < pathOf(db, key).length) return
  const deepest = db
    .prepare(
      `WITH RECURSIVE below(key, level) AS (
         SELECT @key, 0
         UNION SELECT 'notebook:' || id, level + 1 FROM below JOIN notebooks ON treeParent = key WHERE level <= ${maxDepth}
         UNION SELECT 'note:' || id, level + 1 FROM below JOIN notes ON treeParent = key WHERE level <= ${maxDepth}
       ) SELECT MAX(level) FROM below`,
    )
    .pluck()
    .get({ key }) as number
  if (above + deepest > maxDepth) throw tooDeep()
}

function tooDeep(): HttpError {
  return invalid(
    `Folders and notes can be nested up to ${maxDepth} levels deep.`,
    `文件夹和笔记最多可嵌套 ${maxDepth} 层`,
    'TREE_TOO_DEEP',
  )
}

/** The folder id of a note as clients receive it. For notes at the root: the id of the space. */
export function clientFolderId({ notebookId, ...space }: Space & { notebookId: string | null }): string {
  return notebookId ?? spaceIdOf(space)
}

/** The first top-level folder without a password. Pages of an earlier version may list the notes at the root there. */
export function firstOpenFolder(db: Database, space: Space): string | undefined {
  return db
    .prepare(
      `SELECT id FROM notebooks WHERE ${spaceFilter(space)} AND isDeleted = 0 AND parentId IS NULL
         AND passwordHash IS NULL ORDER BY treeParent IS NOT NULL, sortOrder, createdAt, id LIMIT 1`,
    )
    .pluck()
    .get(spaceIdOf(space)) as string | undefined
}

export function spaceFilter(space: Space, table = ''): string {
  return space.workspaceId === null ? `${table}workspaceId IS NULL AND ${table}userId = ?` : `${table}workspaceId = ?`
}

export const spaceIdOf = (space: Space) => space.workspaceId ?? space.userId

export const isSameSpace = (a: Space, b: Space) =>
  a.workspaceId === b.workspaceId && (a.workspaceId !== null || a.userId === b.userId)

/** Moves a node to a new parent, and updates the derived columns of its descendants. */
export function moveNode(db: Database, key: NodeKey, parent: NodeKey | null): void {
  if (!splitNodeKey(key)) return
  checkMovedDepth(db, key, parent)
  setParent(db, [key], parent)
}

export function promoteChildren(db: Database, key: NodeKey): void {
  const parent = findTreeRow(db, key)?.treeParent ?? null
  const moved = db
    .prepare(
      `SELECT 'notebook:' || id FROM notebooks WHERE treeParent = @key
       UNION ALL SELECT 'note:' || id FROM notes WHERE treeParent = @key`,
    )
    .pluck()
    .all({ key }) as NodeKey[]
  if (moved.length === 0) return
  copyGrants(db, key, moved)
  setParent(db, moved, parent)
}

/**
 * Copies the grants of a node to nodes that leave it, such as its children when it is deleted. Users who had access
 * only through the node lose it. So do users who joined its publication, which ends there. On notes, grants become
 * memberships, since their dialog shows no others.
 */
export function copyGrants(db: Database, key: NodeKey, moved: readonly NodeKey[]): void {
  const [, ...above] = pathOf(db, key)
  // MATERIALIZED: the grants are selected once, not for each of thousands of nodes. Sorted rows are inserted faster.
  db.prepare(
    `WITH kept AS MATERIALIZED (
       SELECT userId, kind, right, mayDownload, mayReshare, isAway, createdAt FROM node_grants AS given
       WHERE node = @key AND source <> 'publication'
         AND (kind = 'override' OR NOT EXISTS (
           SELECT 1 FROM node_grants WHERE userId = given.userId AND node = @key AND kind = 'override'))
         AND (right = 'none' OR isAway = 1
           OR EXISTS (SELECT 1 FROM node_grants
             WHERE userId = given.userId AND node IN (SELECT value FROM json_each(@above)))
           OR EXISTS (SELECT 1 FROM workspace_members WHERE userId = given.userId AND workspaceId IN (
             SELECT workspaceId FROM notebooks WHERE id = substr(@key, 10)
             UNION ALL SELECT workspaceId FROM notes WHERE id = substr(@key, 6))))
     ), moved AS MATERIALIZED (
       SELECT value AS node, value LIKE 'note:%' AS isNote FROM json_each(@moved) ORDER BY value
     ),
     decided AS MATERIALIZED (SELECT userId, node FROM node_grants WHERE node IN (SELECT node FROM moved))
     INSERT INTO node_grants (node, userId, kind, right, mayDownload, mayReshare, isAway, createdAt)
     SELECT node, userId, IIF(isNote, 'member', kind), right, mayDownload, mayReshare, isAway, createdAt
     FROM moved CROSS JOIN kept WHERE (userId, node) NOT IN (SELECT userId, node FROM decided)`,
  ).run({ key, moved: JSON.stringify(moved), above: JSON.stringify(above) })
}

/** Sets the parent of these nodes. The nearest folder also changes for descendants without a folder in between. */
function setParent(db: Database, keys: readonly NodeKey[], parent: NodeKey | null): void {
  const followers = `
    WITH RECURSIVE hung(key) AS (SELECT value FROM json_each(@keys)), followers(key) AS (
      SELECT key FROM hung
      UNION SELECT 'note:' || id FROM followers JOIN notes ON treeParent = key WHERE key LIKE 'note:%'
    )`
  const values = { keys: JSON.stringify(keys), parent, above: nearestFolderId(db, parent) }
  // One update per row, because triggers log each update for lists and offline copies.
  db.prepare(`${followers}
    UPDATE notes SET notebookId = @above, treeParent = IIF('note:' || id IN (SELECT key FROM hung), @parent, treeParent)
    WHERE id IN (SELECT substr(key, 6) FROM followers WHERE key LIKE 'note:%')`).run(values)
  const folders = db
    .prepare(
      `${followers}
       UPDATE notebooks SET parentId = @above,
         treeParent = IIF('notebook:' || id IN (SELECT key FROM hung), @parent, treeParent)
       WHERE id IN (SELECT substr(key, 10) FROM followers WHERE key LIKE 'notebook:%')
         OR treeParent IN (SELECT key FROM followers WHERE key LIKE 'note:%') RETURNING id`,
    )
    .pluck()
    .all(values) as string[]
  if (folders.length > 0) logMovedFolders(db, folders)
}

/** Logs the content of moved folders as changed: other users may have gained or lost access. Skips unshared spaces. */
function logMovedFolders(db: Database, ids: readonly string[]): void {
  db.prepare(
    `WITH RECURSIVE inside(id) AS (
       SELECT value FROM json_each(?)
       UNION SELECT notebooks.id FROM inside JOIN notebooks ON notebooks.parentId = inside.id
     ), moved AS (
       SELECT userId, workspaceId, notes.id AS key FROM inside JOIN notes ON notebookId = inside.id
       UNION ALL SELECT userId, workspaceId, 'notebook:' || notebooks.id FROM inside JOIN notebooks USING (id)
     ) INSERT INTO note_changes (space, noteId)
       SELECT COALESCE(workspaceId, userId), key FROM moved
       WHERE workspaceId IS NOT NULL OR userId IN (
         SELECT userId FROM notebooks WHERE workspaceId IS NULL
           AND id IN (SELECT substr(node, 10) FROM node_grants WHERE node LIKE 'notebook:%')
         UNION SELECT userId FROM notes WHERE workspaceId IS NULL
           AND id IN (SELECT substr(node, 6) FROM node_grants WHERE node LIKE 'note:%'))`,
  ).run(JSON.stringify(ids))
}
