import { randomUUID } from 'node:crypto'
import type { Tag } from '@/api/records'
import { shortName } from '../requests/input'
import type { Services } from '../services'
import type { Database, Principal, Space } from '../types'
import { serverTimestamp } from './time'
import { spaceFilter, spaceIdOf } from './tree'

/**
 * The tags of a space, with the number of readable notes outside the recycle bin. Omits tags that only unreadable notes
 * have. Users without rights on the whole space see only the tags of the notes that are shared with them.
 */
export function listTags({ db, access }: Pick<Services, 'db' | 'access'>, user: Principal, space: Space): Tag[] {
  const notes = access.rowFilter(user, space, 'read')
  const hasSpaceRights = access.rightsOn(user, { ...space, node: null }) !== undefined
  const tags = hasSpaceRights
    ? access.rowFilter(user, space, 'read', { table: 'tags' })
    : {
        where: `id IN (SELECT tagId FROM note_tags JOIN notes ON notes.id = noteId WHERE isTrashed = 0 AND ${notes.where})`,
        values: notes.values,
      }
  const rows = db
    .prepare(
      `SELECT id, userId, workspaceId, name, color,
         (SELECT COUNT(*) FROM note_tags JOIN notes ON notes.id = noteId
          WHERE tagId = tags.id AND isTrashed = 0 AND ${notes.where}) AS noteCount
       FROM tags WHERE ${tags.where} ORDER BY name COLLATE NOCASE, id`,
    )
    .all(...notes.values, ...tags.values) as Tag[]
  const isUsed = db.prepare('SELECT 1 FROM note_tags WHERE tagId = ?').pluck()
  const isVisible = db
    .prepare(`SELECT 1 FROM note_tags JOIN notes ON notes.id = noteId WHERE tagId = ? AND ${notes.where}`)
    .pluck()
  return rows.filter(({ id, noteCount }) => noteCount || !isUsed.get(id) || isVisible.get(id, ...notes.values))
}

interface NamedTag {
  name: string
  color: string
}

/** Adds tags to a note. Creates those that the space doesn't have under the same name, and returns their ids. */
export function addTagsByName(db: Database, space: Space, noteId: string, tags: readonly NamedTag[]): string[] {
  return tags.flatMap((tag) => {
    const { id, isNew } = findOrCreateTag(db, space, tag)
    db.prepare('INSERT OR IGNORE INTO note_tags (noteId, tagId) VALUES (?, ?)').run(noteId, id)
    return isNew ? id : []
  })
}

export function findOrCreateTag(db: Database, space: Space, { name, color }: NamedTag): { id: string; isNew: boolean } {
  const existing = db
    .prepare(`SELECT id FROM tags WHERE ${spaceFilter(space)} AND name = ?`)
    .pluck()
    .get(spaceIdOf(space), shortName(name)) as string | undefined
  if (existing) return { id: existing, isNew: false }
  const id = randomUUID()
  db.prepare(
    `INSERT INTO tags (id, userId, workspaceId, name, color, createdAt)
     VALUES (@id, @userId, @workspaceId, @name, @color, @createdAt)`,
  ).run({
    userId: space.userId,
    workspaceId: space.workspaceId,
    id,
    name: shortName(name),
    color,
    createdAt: serverTimestamp(),
  })
  return { id, isNew: true }
}
