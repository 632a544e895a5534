import { randomUUID } from 'node:crypto'
import type { Notebook } from '@/api/records'
import { isDataImageIcon, maxIconLength } from '@/lib/noteIcon'
import { deleteTexts } from '../data/diskReserve'
import type { Localize } from '../httpError'
import { shortName } from '../requests/input'
import { noteRightsFieldsOf } from '../rights/access'
import type { Services } from '../services'
import type { Database, NodeKey, Principal, Space } from '../types'
import { type FolderContent, type StoredNotebook, writeFolderContent } from './folderFields'
import { serverTimestamp } from './time'
import {
  checkTreeDepth,
  nearestFolderId,
  notebookKey,
  promoteChildren,
  spaceFilter,
  spaceIdOf,
  splitNodeKey,
  subtree,
} from './tree'

/** Characters of an icon, and of all icons in a space. Imported ones are data URLs, which folder lists contain. */
const maxIconSize = 400_000
const maxIconsOfSpace = 16 * 2 ** 20
/** Characters of all icons in a list of folders that others have shared. */
const maxSharedIcons = 2 * 2 ** 20
export const maxShortIcon = 2 * maxIconLength

export function findNotebook(db: Database, id: string): StoredNotebook | undefined {
  return db.prepare("SELECT *, 'notebook:' || id AS node FROM notebooks WHERE id = ?").get(id) as
    | StoredNotebook
    | undefined
}

/** The readable folders of a space, top level first, with the number of their notes outside the recycle bin. */
export function listNotebooks(
  { db, access }: Pick<Services, 'db' | 'access'>,
  user: Principal,
  space: Space,
): Notebook[] {
  const notebooks = access.rowFilter(user, space, 'read', { table: 'notebooks' })
  const notes = access.rowFilter(user, space, 'read')
  const rightsOn = access.rightsInTree(user, space)
  const rows = db
    .prepare(
      `WITH counted AS (
         SELECT notebookId, COUNT(*) AS noteCount FROM notes WHERE ${notes.where} AND isTrashed = 0 GROUP BY 1
       )
       SELECT id, userId, workspaceId, name, icon, parentId, sortOrder, createdAt, updatedAt,
         passwordHash IS NOT NULL AS isPasswordProtected, COALESCE(noteCount, 0) AS noteCount
       FROM notebooks LEFT JOIN counted ON counted.notebookId = notebooks.id
       WHERE ${notebooks.where} AND isDeleted = 0 ORDER BY treeParent IS NOT NULL, sortOrder, createdAt, id`,
    )
    .all(...notes.values, ...notebooks.values) as Notebook[]
  return rows.map((row) => {
    const userRights = rightsOn(`notebook:${row.id}`)
    const permission = userRights && noteRightsFieldsOf(user, space, userRights).permission
    // Old rows may have a long text as icon.
    const icon = row.icon.length <= maxShortIcon || row.icon.startsWith('data:image/') ? row.icon : ''
    return { ...row, icon, ...(permission && { permission }) }
  })
}

export function listSharedNotebooks(services: Pick<Services, 'db' | 'access'>, user: Principal): Notebook[] {
  return omitLargeIcons(services.access.sharedSpaces(user).flatMap((space) => listNotebooks(services, user, space)))
}

/** Omits large icons beyond `maxSharedIcons`. For lists of shared nodes, whose number the user doesn't control. */
export function omitLargeIcons<T extends { icon?: string | null }>(list: readonly T[]): T[] {
  let remaining = maxSharedIcons
  return list.map((node) => {
    const { length = 0 } = node.icon ?? ''
    remaining -= length
    return remaining < 0 && length > maxShortIcon ? { ...node, icon: '' } : node
  })
}

/** Returns the icon, or '' if it is neither a short text nor a picture, too large, or beyond the limit of the space. */
export function iconWithinLimits(db: Database, space: Space, icon = ''): string {
  if (icon.length <= maxShortIcon) return icon
  if (icon.length > maxIconSize || !isDataImageIcon(icon)) return ''
  const usedLength = db
    .prepare(`SELECT COALESCE(SUM(length(icon)), 0) FROM notebooks WHERE ${spaceFilter(space)}`)
    .pluck()
    .get(spaceIdOf(space)) as number
  return usedLength + icon.length > maxIconsOfSpace ? '' : icon
}

interface NewNotebook extends Partial<FolderContent> {
  id?: string
  name: string
  parent?: NodeKey | null
}

export function insertNotebook(
  db: Database,
  space: Space,
  { id = randomUUID(), parent = null, ...content }: NewNotebook,
): string {
  checkTreeDepth(db, parent)
  const last = db
    .prepare(`SELECT MAX(sortOrder) FROM notebooks WHERE ${spaceFilter(space)} AND treeParent IS ?`)
    .pluck()
    .get(spaceIdOf(space), parent) as number | null
  const [name, icon] = [shortName(content.name), iconWithinLimits(db, space, content.icon)]
  db.prepare(
    `INSERT INTO notebooks (id, userId, workspaceId, name, parentId, treeParent, sortOrder, createdAt, updatedAt)
     VALUES (@id, @userId, @workspaceId, @name, @parentId, @parent, @sortOrder, @now, @now)`,
  ).run({
    ...space,
    id,
    name,
    parentId: nearestFolderId(db, parent),
    parent,
    sortOrder: (last ?? -1) + 1,
    now: serverTimestamp(),
  })
  writeFolderContent(db, id, { ...content, name, icon })
  return id
}

export function insertFirstNotebook(db: Database, space: Space, localize: Localize): string {
  return insertNotebook(db, space, { name: localize({ en: 'My notes', zh: '我的笔记' }), icon: '📒' })
}

/**
 * Moves a folder and its descendants to the recycle bin (`keys`, the folder first), and returns the ids of the notes.
 * Works in several transactions: folders go last, so that the remaining notes stay visible if it is interrupted.
 */
export async function trashBranch(services: Services, user: Principal, keys: readonly NodeKey[]): Promise<string[]> {
  const { db } = services
  const measure = db.prepare('SELECT octet_length(content) + octet_length(contentText) FROM notes WHERE id = ?').pluck()
  const notes = keys.flatMap((key) => {
    const node = splitNodeKey(key)
    return node?.table === 'notes' ? [{ key, size: Number(measure.get(node.id) ?? 0) }] : []
  })
  const noteIds: string[] = []
  await deleteTexts(services, user, notes, (portion, isLast) => {
    const [root] = keys
    // Includes notes that were added in the meantime, which would otherwise be left without a visible folder.
    const trashed = isLast && root ? subtree(db, root) : portion.map(({ key }) => key)
    noteIds.push(...trashNodes(db, trashed))
  })
  return noteIds
}

/** Returns the ids of the notes that weren't in the recycle bin yet. */
function trashNodes(db: Database, keys: readonly NodeKey[]): string[] {
  const now = serverTimestamp()
  const trashFolder = db.prepare('UPDATE notebooks SET isDeleted = 1 WHERE id = ?')
  const trashNote = db.prepare('UPDATE notes SET isTrashed = 1, trashedAt = ? WHERE id = ? AND isTrashed = 0')
  const noteIds: string[] = []
  for (const key of keys) {
    const node = splitNodeKey(key)
    if (node?.table === 'notebooks') trashFolder.run(node.id)
    else if (node && trashNote.run(now, node.id).changes > 0) noteIds.push(node.id)
  }
  return noteIds
}

/** Moves the folder to the recycle bin, and its children to the folder above. */
export function dissolveNotebook(db: Database, id: string): void {
  db.prepare('UPDATE notebooks SET isDeleted = 1 WHERE id = ?').run(id)
  promoteChildren(db, notebookKey(id))
}

export function updateNotebook(db: Database, id: string, changes: Partial<FolderContent>): void {
  writeFolderContent(db, id, changes)
  db.prepare('UPDATE notebooks SET updatedAt = ? WHERE id = ?').run(serverTimestamp(), id)
}
