import { randomUUID } from 'node:crypto'
import type { Database } from 'better-sqlite3'
import type { Notebook } from '@/api/records'
import type { Space } from '../access'
import { serverTimestamp } from './time'
import {
  leaveLostNotebooks,
  type NodeKey,
  notebookAbove,
  notebookKey,
  placeNode,
  promoteChildren,
  spaceFilter,
  spaceValue,
  splitNodeKey,
  subtree,
} from './tree'

export interface StoredNotebook extends Space {
  id: string
  name: string
  icon: string
  parentId: string | null
  treeParent: NodeKey | null
  sortOrder: number
  isDeleted: 0 | 1
  isExpanded: 0 | 1
  passwordHash: string | null
  createdAt: string
  updatedAt: string
}

export function findNotebook(db: Database, id: string): StoredNotebook | undefined {
  return db.prepare('SELECT * FROM notebooks WHERE id = ?').get(id) as StoredNotebook | undefined
}

export function listNotebooks(db: Database, space: Space): Notebook[] {
  return db
    .prepare(
      `SELECT id, userId, workspaceId, name, icon, parentId, sortOrder, createdAt, updatedAt,
         passwordHash IS NOT NULL AS isPasswordProtected,
         (SELECT COUNT(*) FROM notes WHERE notebookId = notebooks.id AND isTrashed = 0) AS noteCount
       FROM notebooks WHERE ${spaceFilter(space)} AND isDeleted = 0 ORDER BY sortOrder, createdAt, id`,
    )
    .all(spaceValue(space)) as Notebook[]
}

export function oneNotebook(db: Database, space: Space, id: string): Notebook | undefined {
  return listNotebooks(db, space).find((notebook) => notebook.id === id)
}

export interface NewNotebook {
  id?: string
  name: string
  icon?: string
  parent?: NodeKey | null
}

export function insertNotebook(
  db: Database,
  space: Space,
  { id = randomUUID(), name, icon, parent }: NewNotebook,
): string {
  const last = db
    .prepare(`SELECT MAX(sortOrder) FROM notebooks WHERE ${spaceFilter(space)} AND treeParent IS ?`)
    .pluck()
    .get(spaceValue(space), parent ?? null) as number | null
  const now = serverTimestamp()
  db.prepare(
    `INSERT INTO notebooks (id, userId, workspaceId, name, icon, parentId, treeParent, sortOrder, createdAt, updatedAt)
     VALUES (@id, @userId, @workspaceId, @name, @icon, @parentId, @treeParent, @sortOrder, @now, @now)`,
  ).run({
    ...space,
    id,
    name,
    icon: icon ?? '',
    parentId: notebookAbove(db, parent ?? null),
    treeParent: parent ?? null,
    sortOrder: (last ?? -1) + 1,
    now,
  })
  return id
}

/** What a new account finds, and what catches notes when every folder is gone. */
export function insertFirstNotebook(db: Database, space: Space, language = 'zh'): string {
  return insertNotebook(db, space, { name: language.startsWith('zh') ? '我的笔记' : 'My notes', icon: '📒' })
}

/** The node and all below it go to the recycle bin; the notes among them are told. */
export function trashSubtree(db: Database, space: Space, key: NodeKey, makeFirst: () => string): string[] {
  const now = serverTimestamp()
  const noteIds: string[] = []
  for (const below of subtree(db, key)) {
    const node = splitNodeKey(below)
    if (node?.table === 'notebooks') db.prepare('UPDATE notebooks SET isDeleted = 1 WHERE id = ?').run(node.id)
    else if (node) {
      const { changes } = db
        .prepare('UPDATE notes SET isTrashed = 1, trashedAt = ? WHERE id = ? AND isTrashed = 0')
        .run(now, node.id)
      if (changes > 0) noteIds.push(node.id)
    }
  }
  leaveLostNotebooks(db, space, makeFirst)
  return noteIds
}

/** Only the folder goes; what it held moves up. */
export function dissolveNotebook(db: Database, space: Space, id: string, makeFirst: () => string) {
  db.prepare('UPDATE notebooks SET isDeleted = 1 WHERE id = ?').run(id)
  promoteChildren(db, space, notebookKey(id), makeFirst)
  leaveLostNotebooks(db, space, makeFirst)
}

export function renameNotebook(db: Database, id: string, changes: { name?: string; icon?: string }) {
  db.prepare('UPDATE notebooks SET name = COALESCE(?, name), icon = COALESCE(?, icon), updatedAt = ? WHERE id = ?').run(
    changes.name ?? null,
    changes.icon ?? null,
    serverTimestamp(),
    id,
  )
}

export function moveNotebook(db: Database, space: Space, id: string, parent: NodeKey | null, makeFirst: () => string) {
  placeNode(db, space, notebookKey(id), parent, makeFirst)
}
