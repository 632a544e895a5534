import { randomUUID } from 'node:crypto'
import type { ContentFormat, Flag, Note, NoteTag } from '@/api/records'
import { fitsNote } from '@/content/noteLimits'
import { type DeletionServices, deleteTexts } from '../data/diskReserve'
import { type InheritedFiles, recordFileUses } from '../files/fileUses'
import { HttpError } from '../httpError'
import { withStatementCache } from '../imports/statementCache'
import { textTooLong } from '../imports/textLimit'
import { shortName } from '../requests/input'
import { exceedsJsonLimits } from '../requests/json'
import type { Access, Database, NodeKey, Principal, Resource, Space } from '../types'
import { recordLinks } from './links'
import { recordListedLinks } from './listedLinks'
import { followPassages } from './passages'
import { indexNote } from './searchIndex'
import { serverTimestamp } from './time'
import {
  checkTreeDepth,
  clientFolderId,
  copyGrants,
  findTreeRow,
  moveNode,
  nearestFolderId,
  noteKey,
  pathOf,
  promoteChildren,
  spaceFilter,
  spaceIdOf,
  splitNodeKey,
} from './tree'
import { type ChangeType, recordVersion } from './versions'

/** A note's row. Responses add its tags and the user's rights (`toResponse`). */
export interface StoredNote extends Omit<Note, 'tags' | 'permission' | 'notebookId' | 'workspaceId'>, Resource {
  /** The nearest folder above. null at the root. */
  notebookId: string | null
  node: NodeKey
  contentFormat: ContentFormat
  sortOrder: number
  treeParent: NodeKey | null
}

/** Fields that clients can set when they create or update a note: offline, both are merged into one request. */
export interface NoteFields {
  title?: string
  content?: string
  contentText?: string
  contentFormat?: ContentFormat
  notebookId?: string
  isPinned?: Flag
  isFavorite?: Flag
  isLocked?: Flag
  isArchived?: Flag
  isTrashed?: Flag
  sortOrder?: number
  createdAt?: string
  updatedAt?: string
}

/** `access`: for the files in a text, which the author must be allowed to read. */
export interface NoteServices {
  db: Database
  access: Access
  /** Collaborative documents, which take over every saved text. */
  documents: { mergeSavedText(note: StoredNote, isRestored?: boolean): void; flush(noteId?: string): void }
}

/** Without the text, for queries that don't need it. */
export type NoteHead = Omit<StoredNote, 'content' | 'contentText'>

/** Where a saved text comes from, to decide which of its files the author may add. */
interface TextSource {
  /** The previous content. '' for new notes. */
  before: string
  origin?: InheritedFiles
}

export const rowColumns = [
  'id',
  'userId',
  'notebookId',
  'workspaceId',
  'title',
  'contentText',
  'contentFormat',
  'version',
  'createdAt',
  'updatedAt',
  'isPinned',
  'isFavorite',
  'isLocked',
  'isArchived',
  'isTrashed',
  'trashedAt',
  'sortOrder',
] as const

const treeColumns = "treeParent, 'note:' || id AS node"
const columns = `${rowColumns.join(', ')}, content, ${treeColumns}`
const headColumns = `${rowColumns.filter((column) => column !== 'contentText').join(', ')}, ${treeColumns}`
const textFields = ['title', 'content', 'contentText', 'contentFormat'] as const
const flagFields = ['isPinned', 'isFavorite', 'isLocked', 'isArchived'] as const

/** Store the files and links of a text, in the same transaction. */
const saveHooks: readonly ((notes: NoteServices, writer: Principal, note: StoredNote, from: TextSource) => void)[] = [
  (notes, writer, note, from) => recordFileUses(notes, writer, 'noteId', note.id, { ...from, after: note.content }),
  ({ db }, _, note) => recordLinks(db, note),
  ({ db }, _, note) => recordListedLinks(db, note),
]

export function findNote(db: Database, id: string): StoredNote | undefined {
  return db.prepare(`SELECT ${columns} FROM notes WHERE id = ?`).get(id) as StoredNote | undefined
}

export function findNoteHead(db: Database, id: string): NoteHead | undefined {
  return db.prepare(`SELECT ${headColumns} FROM notes WHERE id = ?`).get(id) as NoteHead | undefined
}

export function noteTags(db: Database, noteId: string): NoteTag[] {
  return db
    .prepare(
      `SELECT tags.id, tags.name, tags.color FROM tags JOIN note_tags ON note_tags.tagId = tags.id
       WHERE note_tags.noteId = ? ORDER BY tags.name, tags.id`,
    )
    .all(noteId) as NoteTag[]
}

export function completeNote(db: Database, stored: StoredNote): Note {
  const { treeParent: _, node: __, ...note } = stored
  return { ...note, notebookId: clientFolderId(stored), tags: noteTags(db, stored.id) }
}

interface NewNote extends Omit<NoteFields, 'notebookId'>, Space {
  id?: string
  /** For copied texts: the files that come along. */
  origin?: InheritedFiles
  parent: NodeKey | null
  /** For large imports: call `indexPendingNotes` after them to update the search index. */
  isIndexedLater?: boolean
}

export function insertNote(notes: NoteServices, writer: Principal, note: NewNote): StoredNote {
  const { db } = notes
  const now = serverTimestamp()
  const id = note.id ?? randomUUID()
  checkTreeDepth(db, note.parent)
  const notebookId = nearestFolderId(db, note.parent)
  const stored: StoredNote = {
    id,
    node: noteKey(id),
    userId: note.userId,
    notebookId,
    workspaceId: note.workspaceId,
    title: shortName(note.title ?? ''),
    content: note.content ?? '',
    contentText: note.contentText ?? '',
    contentFormat: note.contentFormat ?? 'tiptap-json',
    version: 1,
    createdAt: note.createdAt ?? now,
    updatedAt: note.updatedAt ?? now,
    isPinned: note.isPinned ?? 0,
    isFavorite: note.isFavorite ?? 0,
    isLocked: note.isLocked ?? 0,
    isArchived: note.isArchived ?? 0,
    isTrashed: note.isTrashed ?? 0,
    trashedAt: note.isTrashed ? now : null,
    sortOrder: note.sortOrder ?? firstSortOrder(db, note),
    treeParent: note.parent,
  }
  requireParsable(stored)
  const names = [...rowColumns, 'content', 'treeParent']
  db.prepare(`INSERT INTO notes (${names.join(', ')}) VALUES (${names.map((name) => `@${name}`).join(', ')})`).run(
    stored,
  )
  if (!note.isIndexedLater) indexNote(db, stored)
  for (const store of saveHooks) store(notes, writer, stored, { before: '', origin: note.origin })
  return stored
}

/** Refuses texts that are too long or complex to parse. `before`: the current text, which may exceed the limit. */
function requireParsable({ title, content, contentFormat }: StoredNote, before?: string): void {
  if (!fitsNote(content, before)) throw textTooLong(title)
  if (contentFormat !== 'tiptap-json' || !exceedsJsonLimits(content)) return
  throw new HttpError(413, 'TOO_LARGE', {
    en: 'This note has too many parts to be saved. Please split it into several notes.',
    zh: '笔记包含的内容过多，无法保存，请拆分为多篇笔记',
  })
}

/** A `sortOrder` before all other notes of the space. */
export function firstSortOrder(db: Database, space: Space): number {
  const lowest = db
    .prepare(`SELECT MIN(sortOrder) FROM notes WHERE ${spaceFilter(space)} AND isTrashed = 0`)
    .pluck()
    .get(spaceIdOf(space)) as number | null
  return (lowest ?? 1) - 1
}

type SaveResult = 'unchanged' | 'stale' | 'saved'

/**
 * Saves title, text and format to the row and to `note`, with all that depends on them. `version` must be current,
 * unless nothing changes: a retry of a successful save is 'unchanged', not 'stale'. `changeType` and `changeSummary`
 * appear in the history, where small changes share an entry: call `beginVersion` first to keep the old text anyway.
 */
export function saveText(
  notes: NoteServices,
  writer: Principal,
  note: StoredNote,
  { origin, ...fields }: NoteFields & Pick<NewNote, 'origin'>,
  version: number | undefined,
  changeType: ChangeType = 'edit',
  changeSummary?: string,
): SaveResult {
  if (fields.title !== undefined && fields.title !== note.title) fields.title = shortName(fields.title)
  const changed = textFields.filter((name) => fields[name] !== undefined && fields[name] !== note[name])
  if (changed.length === 0) return 'unchanged'
  if (version !== note.version) return 'stale'
  const before = { ...note }
  for (const name of changed) Object.assign(note, { [name]: fields[name] })
  // An earlier version can be restored even if it exceeds the limits.
  requireParsable(note, changeType === 'restore' ? note.content : before.content)
  recordVersion(notes.db, before, note, changeType, changeSummary)
  note.version += 1
  note.updatedAt = fields.updatedAt ?? serverTimestamp()
  notes.db
    .prepare(
      `UPDATE notes SET title = @title, content = @content, contentText = @contentText, contentFormat = @contentFormat,
       version = @version, updatedAt = @updatedAt WHERE id = @id`,
    )
    .run(note)
  indexNote(notes.db, note)
  for (const store of saveHooks) store(notes, writer, note, { before: before.content, origin })
  followPassages(notes.db, note.id, before, note)
  if (changed.some((name) => name !== 'title')) notes.documents.mergeSavedText(note, changeType === 'restore')
  return 'saved'
}

export function saveMetadata(db: Database, note: StoredNote, fields: NoteFields): void {
  for (const name of [...flagFields, 'sortOrder', 'createdAt'] as const) {
    const value = fields[name]
    if (value === undefined || value === note[name]) continue
    Object.assign(note, { [name]: value })
    db.prepare(`UPDATE notes SET ${name} = ? WHERE id = ?`).run(value, note.id)
  }
}

/** Moves a note to the recycle bin, and its children to the node above. */
export function trashNote(db: Database, id: string): void {
  promoteChildren(db, noteKey(id))
  db.prepare('UPDATE notes SET isTrashed = 1, trashedAt = ? WHERE id = ? AND isTrashed = 0').run(serverTimestamp(), id)
}

/** Trashed folders above the note are restored without their other notes; trashed notes above it are skipped. */
export function restoreNote(db: Database, id: string): void {
  const parent = restoreFoldersAbove(db, noteKey(id))
  db.prepare('UPDATE notes SET isTrashed = 0, trashedAt = NULL WHERE id = ?').run(id)
  moveNode(db, noteKey(id), parent)
}

/** Returns the new parent. Notes that are skipped pass on their grants to the node below them. */
function restoreFoldersAbove(db: Database, note: NodeKey): NodeKey | null {
  const path = pathOf(db, findTreeRow(db, note)?.treeParent ?? null)
  const outsideTrash = new Set(
    db
      .prepare(
        `SELECT value FROM json_each(?)
         WHERE (value LIKE 'note:%' AND substr(value, 6) IN (SELECT id FROM notes WHERE isTrashed = 0))
           OR (value LIKE 'notebook:%' AND substr(value, 10) IN (SELECT id FROM notebooks WHERE isDeleted = 0))`,
      )
      .pluck()
      .all(JSON.stringify(path)) as NodeKey[],
  )
  const end = path.findIndex((key) => outsideTrash.has(key))
  const trashedAbove = path.slice(0, end === -1 ? undefined : end)
  let below = note
  for (const key of trashedAbove) {
    if (splitNodeKey(key)?.table === 'notebooks') below = key
    else copyGrants(db, key, [below])
  }
  let parent = path[end] ?? null
  const restoreFolder = db.prepare('UPDATE notebooks SET isDeleted = 0, treeParent = ?, parentId = ? WHERE id = ?')
  for (const key of trashedAbove.reverse()) {
    const { table, id } = splitNodeKey(key) ?? {}
    if (table === 'notebooks' && restoreFolder.run(parent, nearestFolderId(db, parent), id).changes > 0) parent = key
  }
  return parent
}

/** Deletes a note permanently. Its files stay, since copies of the text may show them. */
export function deleteNote(db: Database, id: string): void {
  promoteChildren(db, noteKey(id))
  db.prepare('DELETE FROM notes WHERE id = ?').run(id)
}

/** Keeps locked notes, and those in `locked` folders, which the user hasn't unlocked. */
export async function emptyTrash(
  services: DeletionServices & { access: Access },
  user: Principal,
  space: Space,
  locked: ReadonlySet<string>,
): Promise<{ noteIds: string[]; skipped: number; freedBytesEstimate: number }> {
  const { access } = services
  const { db } = withStatementCache(services)
  const { where, values } = access.rowFilter(user, space, 'maintain')
  const trashed = db
    .prepare(
      `SELECT id, notebookId, isLocked, octet_length(content) + octet_length(contentText) AS size FROM notes
       WHERE ${where} AND isTrashed = 1`,
    )
    .all(...values) as { id: string; notebookId: string | null; isLocked: Flag; size: number }[]
  const deletable = trashed.filter(({ notebookId, isLocked }) => !isLocked && !locked.has(notebookId ?? ''))
  const isTrashed = db.prepare('SELECT 1 FROM notes WHERE id = ? AND isTrashed = 1 AND isLocked = 0')
  const deleted: typeof deletable = []
  await deleteTexts(services, user, deletable, (portion, isLast) => {
    // Notes may have been restored in the meantime.
    const stillTrashed = portion.filter(({ id }) => isTrashed.get(id))
    for (const note of stillTrashed) deleteNote(db, note.id)
    deleted.push(...stillTrashed)
    if (isLast) deleteEmptyFolders(db, access.rowFilter(user, space, 'maintain', { table: 'notebooks' }))
  })
  return {
    noteIds: deleted.map(({ id }) => id),
    skipped: trashed.length - deleted.length,
    freedBytesEstimate: deleted.reduce((sum, note) => sum + note.size, 0),
  }
}

/** Deletes empty folders from the recycle bin, which no screen shows and nothing can restore. */
function deleteEmptyFolders(db: Database, { where, values }: ReturnType<Access['rowFilter']>): void {
  const drop = db.prepare(
    `DELETE FROM notebooks WHERE ${where} AND isDeleted = 1
       AND NOT EXISTS (SELECT 1 FROM notes WHERE notes.notebookId = notebooks.id)
       AND NOT EXISTS (SELECT 1 FROM notebooks AS child WHERE child.treeParent = 'notebook:' || notebooks.id)`,
  )
  while (drop.run(...values).changes > 0) {
    // repeated, since folders become empty when their subfolders are deleted
  }
}
