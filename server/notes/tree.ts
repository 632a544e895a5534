import type { Database } from 'better-sqlite3'
import type { Space } from '../access'

/**
 * Folders (notebooks) and documents (notes) form one tree. Each row keeps the key of the node it hangs on,
 * `notebook:<id>`, `note:<id>` or null at the root; what the flat lists need (a note's notebook, a notebook's
 * parent) follows from it and is written along.
 */
export type NodeKey = `notebook:${string}` | `note:${string}`

export function notebookKey(id: string): NodeKey {
  return `notebook:${id}`
}

export function noteKey(id: string): NodeKey {
  return `note:${id}`
}

export function splitNodeKey(key: string): { table: 'notebooks' | 'notes'; id: string } | undefined {
  const match = /^(notebook|note):([\w-]+)$/.exec(key)
  if (!match) return undefined
  return { table: match[1] === 'notebook' ? 'notebooks' : 'notes', id: match[2] ?? '' }
}

export interface Placed {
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
  ).map((row) => row.key)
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

/** A note always belongs to a notebook: at the root of the tree to the first one, made if there is none. */
export function notebookFor(db: Database, space: Space, parent: NodeKey | null, makeFirst: () => string): string {
  return notebookAbove(db, parent) ?? firstNotebook(db, space) ?? makeFirst()
}

/** Notes at the root move on to another notebook when theirs was deleted, or got a password that would hide them. */
export function leaveLostNotebooks(db: Database, space: Space, makeFirst: () => string) {
  const left = db
    .prepare(
      `SELECT id FROM notes WHERE ${spaceFilter(space)} AND treeParent IS NULL AND isTrashed = 0
         AND notebookId IN (SELECT id FROM notebooks WHERE isDeleted = 1 OR passwordHash IS NOT NULL)`,
    )
    .pluck()
    .all(spaceValue(space)) as string[]
  for (const id of left) assignNotebook(db, id, notebookFor(db, space, null, makeFirst))
}

function firstNotebook(db: Database, space: Space): string | undefined {
  const row = db
    .prepare(
      `SELECT id FROM notebooks WHERE ${spaceFilter(space)} AND isDeleted = 0
       ORDER BY parentId IS NOT NULL, passwordHash IS NOT NULL, sortOrder, createdAt, id LIMIT 1`,
    )
    .get(spaceValue(space)) as { id: string } | undefined
  return row?.id
}

export function spaceFilter(space: Space, table = ''): string {
  return space.workspaceId === null ? `${table}workspaceId IS NULL AND ${table}userId = ?` : `${table}workspaceId = ?`
}

export function spaceValue(space: Space): string {
  return space.workspaceId ?? space.userId
}

/** Hangs a node on its new parent and writes what follows from that for everything below it. */
export function placeNode(db: Database, space: Space, key: NodeKey, parent: NodeKey | null, makeFirst: () => string) {
  const node = splitNodeKey(key)
  if (!node) return
  db.prepare(`UPDATE ${node.table} SET treeParent = ? WHERE id = ?`).run(parent, node.id)
  if (node.table === 'notebooks') {
    db.prepare('UPDATE notebooks SET parentId = ? WHERE id = ?').run(notebookAbove(db, parent), node.id)
  } else {
    assignNotebook(db, node.id, notebookFor(db, space, parent, makeFirst))
  }
}

function assignNotebook(db: Database, noteId: string, notebookId: string) {
  db.prepare('UPDATE notes SET notebookId = ? WHERE id = ?').run(notebookId, noteId)
  db.prepare('UPDATE notebooks SET parentId = ? WHERE treeParent = ?').run(notebookId, noteKey(noteId))
  const children = db.prepare('SELECT id FROM notes WHERE treeParent = ?').all(noteKey(noteId)) as { id: string }[]
  for (const child of children) assignNotebook(db, child.id, notebookId)
}

/** What hangs on a node moves up to the node's own parent. */
export function promoteChildren(db: Database, space: Space, key: NodeKey, makeFirst: () => string) {
  const parent = findPlaced(db, key)?.treeParent ?? null
  for (const child of children(db, key)) placeNode(db, space, child, parent, makeFirst)
}

function children(db: Database, key: NodeKey): NodeKey[] {
  return (
    db
      .prepare(
        `SELECT 'notebook:' || id AS key FROM notebooks WHERE treeParent = ?
         UNION ALL SELECT 'note:' || id FROM notes WHERE treeParent = ?`,
      )
      .all(key, key) as { key: NodeKey }[]
  ).map((row) => row.key)
}
