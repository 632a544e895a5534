import { randomUUID } from 'node:crypto'
import type { Notebook } from '@/api/records'
import { isDataImageIcon, maxIconLength } from '@/lib/noteIcon'
import { deleteTexts } from '../data/diskReserve'
import type { Localize } from '../refusal'
import { shortName } from '../requests/input'
import { noteRightsFieldsOf } from '../rights/access'
import type { Services } from '../services'
import type { Database, NodeKey, Principal, Space } from '../types'
import { type FolderContent, type StoredNotebook, writeFolderContent } from './folderFields'
import { serverTimestamp } from './time'
import {
  checkTreeDepth,
  notebookAbove,
  notebookKey,
  promoteChildren,
  spaceFilter,
  spaceValue,
  splitNodeKey,
  subtree,
} from './tree'

/** Imported icons are pictures in the text itself, and every list of folders brings all of them along. */
const maxIconSize = 400_000
const maxIconsOfSpace = 16 * 2 ** 20
/** Of all folders that others have shared with somebody, who may never have asked for them. */
const maxSharedIcons = 2 * 2 ** 20
export const maxShortIcon = 2 * maxIconLength

export function findNotebook(db: Database, id: string): StoredNotebook | undefined {
  return db.prepare("SELECT *, 'notebook:' || id AS node FROM notebooks WHERE id = ?").get(id) as
    | StoredNotebook
    | undefined
}

/** The folders of a space that the user may read, those at the top first, each with the number of the living notes in it. */
export function listNotebooks(
  { db, access }: Pick<Services, 'db' | 'access'>,
  user: Principal,
  space: Space,
): Notebook[] {
  const notebooks = access.listed(user, space, 'read', { table: 'notebooks' })
  const notes = access.listed(user, space, 'read')
  const held = access.heldInTree(user, space)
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
    const onFolder = held(`notebook:${row.id}`)
    const permission = onFolder && noteRightsFieldsOf(user, space, onFolder).permission
    // Stored when long texts still passed for icons.
    const icon = row.icon.length <= maxShortIcon || row.icon.startsWith('data:image/') ? row.icon : ''
    return { ...row, icon, ...(permission && { permission }) }
  })
}

/** The folders that others have shared with the user, whoever's space they lie in. */
export function listSharedNotebooks(spaces: Pick<Services, 'db' | 'access'>, user: Principal): Notebook[] {
  return withFewIcons(spaces.access.sharedSpaces(user).flatMap((space) => listNotebooks(spaces, user, space)))
}

/** For lists of what others have made: nobody asked for their pictures, and there may be any number. */
export function withFewIcons<T extends { icon?: string | null }>(list: readonly T[]): T[] {
  let left = maxSharedIcons
  return list.map((one) => {
    const { length = 0 } = one.icon ?? ''
    left -= length
    return left < 0 && length > maxShortIcon ? { ...one, icon: '' } : one
  })
}

/**
 * An icon is a few characters, or a picture. None where it is neither, or too large, or where those of its space take too
 * much room already.
 */
export function fittingIcon(db: Database, space: Space, icon = ''): string {
  if (icon.length <= maxShortIcon) return icon
  if (icon.length > maxIconSize || !isDataImageIcon(icon)) return ''
  const taken = db
    .prepare(`SELECT COALESCE(SUM(length(icon)), 0) FROM notebooks WHERE ${spaceFilter(space)}`)
    .pluck()
    .get(spaceValue(space)) as number
  return taken + icon.length > maxIconsOfSpace ? '' : icon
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
    .get(spaceValue(space), parent) as number | null
  const [name, icon] = [shortName(content.name), fittingIcon(db, space, content.icon)]
  db.prepare(
    `INSERT INTO notebooks (id, userId, workspaceId, name, parentId, treeParent, sortOrder, createdAt, updatedAt)
     VALUES (@id, @userId, @workspaceId, @name, @parentId, @parent, @sortOrder, @now, @now)`,
  ).run({
    ...space,
    id,
    name,
    parentId: notebookAbove(db, parent),
    parent,
    sortOrder: (last ?? -1) + 1,
    now: serverTimestamp(),
  })
  writeFolderContent(db, id, { ...content, name, icon })
  return id
}

/** What a new space begins with. */
export function insertFirstNotebook(db: Database, space: Space, say: Localize): string {
  return insertNotebook(db, space, { name: say({ en: 'My notes', zh: '我的笔记' }), icon: '📒' })
}

/** A whole branch goes to the recycle bin, its folders last: a note whose folder is gone could not be seen. */
export async function trashBranch(services: Services, user: Principal, keys: readonly NodeKey[]): Promise<string[]> {
  const { db } = services
  const weigh = db.prepare('SELECT octet_length(content) + octet_length(contentText) FROM notes WHERE id = ?').pluck()
  const notes = keys.flatMap((key) => {
    const node = splitNodeKey(key)
    return node?.table === 'notes' ? [{ key, size: Number(weigh.get(node.id) ?? 0) }] : []
  })
  const noteIds: string[] = []
  await deleteTexts(services, user, notes, (portion, isLast) => {
    const [root] = keys
    // With what somebody has put there meanwhile, or nobody would find it again.
    const going = isLast && root ? subtree(db, root) : portion.map(({ key }) => key)
    noteIds.push(...trashNodes(db, going))
  })
  return noteIds
}

/** These nodes go to the recycle bin; the notes among them are told. */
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

/** Only the folder goes; what it held moves up. */
export function dissolveNotebook(db: Database, id: string): void {
  db.prepare('UPDATE notebooks SET isDeleted = 1 WHERE id = ?').run(id)
  promoteChildren(db, notebookKey(id))
}

export function renameNotebook(db: Database, id: string, changes: Partial<FolderContent>): void {
  writeFolderContent(db, id, changes)
  db.prepare('UPDATE notebooks SET updatedAt = ? WHERE id = ?').run(serverTimestamp(), id)
}
