/*
 * Lists the notes of a space with a single SQL query and then adds the user's rights to each row.
 * Conditions and their values are collected in two parallel arrays, starting with the filter for
 * readable notes, so the values must be added in the order of their placeholders. Filters that are
 * absent add no condition, except that trashed notes are left out unless asked for.
 */
import type { NoteListItem } from '@/api/records'
import { noteRightsFieldsOf } from '../rights/access'
import type { Principal, Space } from '../types'
import { type NoteServices, rowColumns } from './notes'
import { clientFolderIdColumn, noteKey, spaceIdOf } from './tree'

/**
 * Flags count as set only when they are the text '1'.
 */
export interface NoteQuery {
  notebookId?: string
  isFavorite?: string
  isTrashed?: string
  tagIds?: string[]
  sortBy?: string
  sortOrder?: string
  /** Inclusive. */
  changedFrom?: string
  /**
   * Exclusive, so that a note on the border of two adjoining ranges is in just one of them.
   */
  changedBefore?: string
}

const previewLength = 300
/**
 * The query selects these two columns itself in a changed form: the folder id as clients know it,
 * and only the beginning of the text.
 */
const plainColumns = rowColumns.filter((name) => name !== 'notebookId' && name !== 'contentText')

/** All matching notes that the user may read. Never truncated, since sync clients delete what is missing here. */
export function listNotes(
  { db, access, documents }: NoteServices,
  user: Principal,
  space: Space,
  query: NoteQuery,
): NoteListItem[] {
  documents.flush()
  const readable = access.rowFilter(user, space, 'read')
  const where = [readable.where, 'notes.isTrashed = ?']
  const values: (string | number)[] = [...readable.values, query.isTrashed === '1' ? 1 : 0]
  function addCondition(condition: string, ...conditionValues: (string | number)[]): void {
    where.push(condition)
    values.push(...conditionValues)
  }
  // The space's own id stands for its top level, where notes have NULL as their folder. A
  // comparison with = would never match those.
  if (query.notebookId === spaceIdOf(space)) addCondition('notes.notebookId IS NULL')
  else if (query.notebookId) addCondition('notes.notebookId = ?', query.notebookId)
  if (query.isFavorite === '1') addCondition('notes.isFavorite = 1')
  if (query.changedFrom) addCondition('notes.updatedAt >= ?', query.changedFrom)
  if (query.changedBefore) addCondition('notes.updatedAt < ?', query.changedBefore)
  // A note must have all the tags. Duplicates have to go first: for ['a', 'a'] the subquery counts
  // one tag, which would never equal 2.
  const tagIds = [...new Set(query.tagIds)]
  if (tagIds.length > 0) {
    addCondition(
      `(SELECT COUNT(*) FROM note_tags WHERE noteId = notes.id AND tagId IN (SELECT value FROM json_each(?)))
         = ${tagIds.length}`,
      JSON.stringify(tagIds),
    )
  }
  const rightsOn = access.rightsInTree(user, space)
  const rows = db
    .prepare(
      `SELECT ${clientFolderIdColumn} AS notebookId, substr(notes.contentText, 1, ${previewLength}) AS contentText,
         ${plainColumns.map((name) => `notes.${name}`).join(', ')},
         COALESCE(NULLIF(users.displayName, ''), users.username) AS creatorName
       FROM notes JOIN users ON users.id = notes.userId
       WHERE ${where.join(' AND ')} ORDER BY ${orderClause(query)}`,
    )
    .all(...values) as NoteListItem[]
  for (const row of rows) {
    const userRights = rightsOn(noteKey(row.id))
    if (userRights) Object.assign(row, noteRightsFieldsOf(user, space, userRights))
  }
  return rows
}

/**
 * The result goes into the SQL as text, so the request's values are only compared with known names
 * and never inserted unchecked. Pinned notes come first in either direction, and the id settles
 * ties, which keeps the order stable.
 */
function orderClause({ sortBy, sortOrder }: NoteQuery): string {
  const direction = sortOrder === 'asc' ? 'ASC' : 'DESC'
  if (sortBy === 'title') return `notes.isPinned DESC, notes.title COLLATE NOCASE ${direction}, notes.id`
  if (sortBy === 'updatedAt' || sortBy === 'createdAt') {
    return `notes.isPinned DESC, notes.${sortBy} ${direction}, notes.id`
  }
  // The default order ignores the requested direction.
  return 'notes.isPinned DESC, notes.sortOrder, notes.updatedAt DESC, notes.id'
}
