import type { Database, NodeKey, Space } from '../types'

/*
 * Folders (notebooks) and documents (notes) form one tree. Each row keeps the key of the node it hangs on,
 * `notebook:<id>`, `note:<id>` or null at the root; what the flat lists need (a note's notebook, a notebook's
 * parent) follows from it and is written along.
 */

/** In queries over notes. */
export const listedFolderColumn = 'COALESCE(notes.notebookId, notes.workspaceId, notes.userId)'

export const notebookKey = (id: string): NodeKey => `notebook:${id}`

export const noteKey = (id: string): NodeKey => `note:${id}`

export function splitNodeKey(key: string): { table: 'notebooks' | 'notes'; id: string } | undefined {
  const match = /^(notebook|note):([\w-]+)$/.exec(key)
  if (!match) return undefined
  return { table: match[1] === 'notebook' ? 'notebooks' : 'notes', id: match[2] ?? '' }
}

interface Placed {
  id: string
  treeParent: NodeKey | null
  /** In the recycle bin. */
  gone: 0 | 1
}

export function findPlaced(db: Database, key: string): Placed | undefined {
  const node = splitNodeKey(key)
  if (!node) return undefined
  const gone = node.table === 'notebooks' ? 'isDeleted' : 'isTrashed'
  return db.prepare(`SELECT id, treeParent, ${gone} AS gone FROM ${node.table} WHERE id = ?`).get(node.id) as
    | Placed
    | undefined
}

/** The node and everything below it, itself first. */
export function subtree(db: Database, key: NodeKey): NodeKey[] {
  return (
    db
      .prepare(
        `WITH RECURSIVE below(key) AS (
           SELECT ? UNION
           SELECT child.key FROM below JOIN (
             SELECT 'notebook:' || id AS key, treeParent FROM notebooks WHERE treeParent IS NOT NULL
             UNION ALL
             SELECT 'note:' || id, treeParent FROM notes WHERE treeParent IS NOT NULL
           ) AS child ON child.treeParent = below.key
         ) SELECT key FROM below`,
      )
      .all(key) as { key: NodeKey }[]
  ).map(({ key }) => key)
}

export function isInSubtree(db: Database, key: string, root: NodeKey): boolean {
  const seen = new Set<string>()
  for (let at: string | null = key; at && !seen.has(at); at = findPlaced(db, at)?.treeParent ?? null) {
    if (at === root) return true
    seen.add(at)
  }
  return false
}

/** Walks up to the nearest folder; the root has none. */
export function notebookAbove(db: Database, parent: NodeKey | null): string | null {
  const seen = new Set<string>()
  for (let at: string | null = parent; at && !seen.has(at); at = findPlaced(db, at)?.treeParent ?? null) {
    const node = splitNodeKey(at)
    if (node?.table === 'notebooks') return node.id
    seen.add(at)
  }
  return null
}

/** Clients expect a folder of every document. Outside all folders it is the space's own id, which no folder has. */
export function listedFolder({ notebookId, ...space }: Space & { notebookId: string | null }): string {
  return notebookId ?? spaceValue(space)
}

/**
 * The first open folder. Pages of an earlier version may still take documents outside all folders for its own.
 */
export function firstOpenFolder(db: Database, space: Space): string | undefined {
  return db
    .prepare(
      `SELECT id FROM notebooks WHERE ${spaceFilter(space)} AND isDeleted = 0 AND parentId IS NULL
         AND passwordHash IS NULL ORDER BY sortOrder, createdAt, id LIMIT 1`,
    )
    .pluck()
    .get(spaceValue(space)) as string | undefined
}

export function spaceFilter(space: Space, table = ''): string {
  return space.workspaceId === null ? `${table}workspaceId IS NULL AND ${table}userId = ?` : `${table}workspaceId = ?`
}

export const spaceValue = (space: Space) => space.workspaceId ?? space.userId

/** Hangs a node on its new parent and writes what follows from that for everything below it. */
export function placeNode(db: Database, key: NodeKey, parent: NodeKey | null): void {
  const node = splitNodeKey(key)
  if (!node) return
  db.prepare(`UPDATE ${node.table} SET treeParent = ? WHERE id = ?`).run(parent, node.id)
  const above = notebookAbove(db, parent)
  if (node.table === 'notes') {
    assignNotebook(db, node.id, above)
    return
  }
  db.prepare('UPDATE notebooks SET parentId = ? WHERE id = ?').run(above, node.id)
  logMovedFolder(db, node.id)
}

/** Other people may now see what the folder holds, or no longer. Nobody else looks into a space without grants. */
function logMovedFolder(db: Database, id: string): void {
  db.prepare(
    `WITH RECURSIVE inside(id) AS (
       SELECT ? UNION SELECT notebooks.id FROM inside JOIN notebooks ON notebooks.parentId = inside.id
     ), moved AS (
       SELECT userId, workspaceId, notes.id AS key FROM inside JOIN notes ON notebookId = inside.id
       UNION ALL SELECT userId, workspaceId, 'notebook:' || notebooks.id FROM inside JOIN notebooks USING (id)
     ) INSERT INTO note_changes (space, noteId)
       SELECT COALESCE(workspaceId, userId), key FROM moved
       WHERE workspaceId IS NOT NULL OR EXISTS (
         SELECT 1 FROM node_grants JOIN notebooks ON node = 'notebook:' || notebooks.id
           WHERE notebooks.userId = moved.userId AND notebooks.workspaceId IS NULL
         UNION ALL SELECT 1 FROM node_grants JOIN notes ON node = 'note:' || notes.id
           WHERE notes.userId = moved.userId AND notes.workspaceId IS NULL)`,
  ).run(id)
}

function assignNotebook(db: Database, noteId: string, notebookId: string | null): void {
  db.prepare('UPDATE notes SET notebookId = ? WHERE id = ?').run(notebookId, noteId)
  const moveFolders = db.prepare('UPDATE notebooks SET parentId = ? WHERE treeParent = ? RETURNING id').pluck()
  for (const id of moveFolders.all(notebookId, noteKey(noteId)) as string[]) logMovedFolder(db, id)
  const children = db.prepare('SELECT id FROM notes WHERE treeParent = ?').all(noteKey(noteId)) as { id: string }[]
  for (const child of children) assignNotebook(db, child.id, notebookId)
}

/** What hangs on a node moves up to the node's own parent. */
export function promoteChildren(db: Database, key: NodeKey): void {
  const parent = findPlaced(db, key)?.treeParent ?? null
  for (const child of children(db, key)) placeNode(db, child, parent)
}

function children(db: Database, key: NodeKey): NodeKey[] {
  return (
    db
      .prepare(
        `SELECT 'notebook:' || id AS key FROM notebooks WHERE treeParent = ?
         UNION ALL SELECT 'note:' || id FROM notes WHERE treeParent = ?`,
      )
      .all(key, key) as { key: NodeKey }[]
  ).map(({ key }) => key)
}
