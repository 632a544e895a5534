import { randomUUID } from 'node:crypto'
import type { ContentFormat, Flag, Note, NoteTag } from '@/api/records'
import { fitsNote } from '@/content/noteLimits'
import { deleteTexts, type TextRemoval } from '../data/diskReserve'
import { type InheritedFiles, recordFileUses } from '../files/fileUses'
import { withStatementCache } from '../imports/statementCache'
import { textTooLong } from '../imports/textLimit'
import { Refusal } from '../refusal'
import { shortName } from '../requests/input'
import { holdsTooMuch } from '../requests/json'
import type { Access, Database, NodeKey, Principal, Resource, Space } from '../types'
import { recordLinks } from './links'
import { recordListedLinks } from './listedLinks'
import { followPassages } from './passages'
import { indexNote } from './searchIndex'
import { serverTimestamp } from './time'
import {
  checkTreeDepth,
  findPlaced,
  keepRights,
  listedFolder,
  notebookAbove,
  noteKey,
  pathOf,
  placeNode,
  promoteChildren,
  spaceFilter,
  spaceValue,
  splitNodeKey,
} from './tree'
import { type ChangeType, recordVersion } from './versions'

/** A note as it is stored; tags and rights are added when it is answered. */
export interface StoredNote extends Omit<Note, 'tags' | 'permission' | 'notebookId' | 'workspaceId'>, Resource {
  /** The nearest folder above; null outside all folders. */
  notebookId: string | null
  node: NodeKey
  contentFormat: ContentFormat
  sortOrder: number
  treeParent: NodeKey | null
}

/** What a client may set, at creation as in an update: queued edits are merged into a queued creation. */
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

/** What works on notes needs the database, and whoever writes must be asked which files they may read. */
export interface NoteServices {
  db: Database
  access: Access
  /** Notes that people write together: whatever saves a text, their document says the same. */
  documents: { putText(note: StoredNote, isRestored?: boolean): void; settle(noteId?: string): void }
}

/** Without its text, which may be long. */
export type NoteHead = Omit<StoredNote, 'content' | 'contentText'>

interface TextSource {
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

const placeColumns = "treeParent, 'note:' || id AS node"
const columns = `${rowColumns.join(', ')}, content, ${placeColumns}`
const headColumns = `${rowColumns.filter((column) => column !== 'contentText').join(', ')}, ${placeColumns}`
const textFields = ['title', 'content', 'contentText', 'contentFormat'] as const
const flagFields = ['isPinned', 'isFavorite', 'isLocked', 'isArchived'] as const

/** What follows from a note's text beside the search index, in the transaction that stores it. */
const followers: readonly ((notes: NoteServices, writer: Principal, note: StoredNote, from: TextSource) => void)[] = [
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
  return { ...note, notebookId: listedFolder(stored), tags: noteTags(db, stored.id) }
}

interface NewNote extends Omit<NoteFields, 'notebookId'>, Space {
  id?: string
  /** For a text that the writer has not written, such as a copy. */
  origin?: InheritedFiles
  parent: NodeKey | null
  /** Thousands at once are found by search a little later: whoever stores them calls `indexRest`. */
  isIndexedLater?: boolean
}

export function insertNote(notes: NoteServices, writer: Principal, note: NewNote): StoredNote {
  const { db } = notes
  const now = serverTimestamp()
  const id = note.id ?? randomUUID()
  checkTreeDepth(db, note.parent)
  const notebookId = notebookAbove(db, note.parent)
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
    sortOrder: note.sortOrder ?? firstOrder(db, note),
    treeParent: note.parent,
  }
  requireReadable(stored)
  const names = [...rowColumns, 'content', 'treeParent']
  db.prepare(`INSERT INTO notes (${names.join(', ')}) VALUES (${names.map((name) => `@${name}`).join(', ')})`).run(
    stored,
  )
  if (!note.isIndexedLater) indexNote(db, stored)
  for (const follow of followers) follow(notes, writer, stored, { before: '', origin: note.origin })
  return stored
}

/** What is stored here is read by everybody who asks for the note, its links or its files. `before`: its text so far. */
function requireReadable({ title, content, contentFormat }: StoredNote, before?: string): void {
  if (!fitsNote(content, before)) throw textTooLong(title)
  if (contentFormat !== 'tiptap-json' || !holdsTooMuch(content)) return
  throw new Refusal(413, 'TOO_LARGE', {
    en: 'This note has too many parts to be saved. Please split it into several notes.',
    zh: '笔记包含的内容过多，无法保存，请拆分为多篇笔记',
  })
}

/** First among all notes of the space, too, not only in its folder. */
export function firstOrder(db: Database, space: Space): number {
  const lowest = db
    .prepare(`SELECT MIN(sortOrder) FROM notes WHERE ${spaceFilter(space)} AND isTrashed = 0`)
    .pluck()
    .get(spaceValue(space)) as number | null
  return (lowest ?? 1) - 1
}

type TextSave = 'unchanged' | 'stale' | 'saved'

/**
 * Title, text and format go together under one version. A save that changes nothing succeeds whatever version it
 * names: it may be the second delivery of one that arrived. The history shows the change under its type and summary;
 * `beginVersion` before it keeps the old text, however small the change is.
 */
export function saveText(
  notes: NoteServices,
  writer: Principal,
  note: StoredNote,
  { origin, ...fields }: NoteFields & Pick<NewNote, 'origin'>,
  version: number | undefined,
  changeType: ChangeType = 'edit',
  changeSummary?: string,
): TextSave {
  if (fields.title !== undefined && fields.title !== note.title) fields.title = shortName(fields.title)
  const changed = textFields.filter((name) => fields[name] !== undefined && fields[name] !== note[name])
  if (changed.length === 0) return 'unchanged'
  if (version !== note.version) return 'stale'
  const before = { ...note }
  for (const name of changed) Object.assign(note, { [name]: fields[name] })
  // What the note has said once may come back.
  requireReadable(note, changeType === 'restore' ? note.content : before.content)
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
  for (const follow of followers) follow(notes, writer, note, { before: before.content, origin })
  followPassages(notes.db, note.id, before, note)
  if (changed.some((name) => name !== 'title')) notes.documents.putText(note, changeType === 'restore')
  return 'saved'
}

export function saveFlags(db: Database, note: StoredNote, fields: NoteFields): void {
  for (const name of [...flagFields, 'sortOrder', 'createdAt'] as const) {
    const value = fields[name]
    if (value === undefined || value === note[name]) continue
    Object.assign(note, { [name]: value })
    db.prepare(`UPDATE notes SET ${name} = ? WHERE id = ?`).run(value, note.id)
  }
}

/** Into the recycle bin; what hangs on the note moves up, since nothing living may hang on a trashed node. */
export function trashNote(db: Database, id: string): void {
  promoteChildren(db, noteKey(id))
  db.prepare('UPDATE notes SET isTrashed = 1, trashedAt = ? WHERE id = ? AND isTrashed = 0').run(serverTimestamp(), id)
}

/**
 * Back from the recycle bin, to where the note was. A trashed folder on the way comes back too, without its other
 * notes, or the note would be where nobody can see it; a trashed document above it is passed over.
 */
export function restoreNote(db: Database, id: string): void {
  const parent = revive(db, noteKey(id))
  db.prepare('UPDATE notes SET isTrashed = 0, trashedAt = NULL WHERE id = ?').run(id)
  placeNode(db, noteKey(id), parent)
}

/** The nearest living node above, once the trashed folders on the way to it live again. */
function revive(db: Database, note: NodeKey): NodeKey | null {
  const path = pathOf(db, findPlaced(db, note)?.treeParent ?? null)
  const living = new Set(
    db
      .prepare(
        `SELECT value FROM json_each(?)
         WHERE (value LIKE 'note:%' AND substr(value, 6) IN (SELECT id FROM notes WHERE isTrashed = 0))
           OR (value LIKE 'notebook:%' AND substr(value, 10) IN (SELECT id FROM notebooks WHERE isDeleted = 0))`,
      )
      .pluck()
      .all(JSON.stringify(path)) as NodeKey[],
  )
  const end = path.findIndex((key) => living.has(key))
  const passed = path.slice(0, end === -1 ? undefined : end)
  let below = note
  for (const key of passed) {
    if (splitNodeKey(key)?.table === 'notebooks') below = key
    else keepRights(db, key, [below])
  }
  let above = path[end] ?? null
  const bringBack = db.prepare('UPDATE notebooks SET isDeleted = 0, treeParent = ?, parentId = ? WHERE id = ?')
  for (const key of passed.reverse()) {
    const { table, id } = splitNodeKey(key) ?? {}
    if (table === 'notebooks' && bringBack.run(above, notebookAbove(db, above), id).changes > 0) above = key
  }
  return above
}

/** For good. Files stay: the text may have been copied elsewhere. */
export function deleteNote(db: Database, id: string): void {
  promoteChildren(db, noteKey(id))
  db.prepare('DELETE FROM notes WHERE id = ?').run(id)
}

/** Notes that are locked stay, and so do those in `locked` folders, which nobody can have looked through. */
export async function emptyTrash(
  services: TextRemoval & { access: Access },
  user: Principal,
  space: Space,
  locked: ReadonlySet<string>,
): Promise<{ noteIds: string[]; skipped: number; freedBytesEstimate: number }> {
  const { access } = services
  const { db } = withStatementCache(services)
  const { where, values } = access.listed(user, space, 'maintain')
  const trashed = db
    .prepare(
      `SELECT id, notebookId, isLocked, octet_length(content) + octet_length(contentText) AS size FROM notes
       WHERE ${where} AND isTrashed = 1`,
    )
    .all(...values) as { id: string; notebookId: string | null; isLocked: Flag; size: number }[]
  const doomed = trashed.filter(({ notebookId, isLocked }) => !isLocked && !locked.has(notebookId ?? ''))
  const isTrashed = db.prepare('SELECT 1 FROM notes WHERE id = ? AND isTrashed = 1 AND isLocked = 0')
  const gone: typeof doomed = []
  await deleteTexts(services, user, doomed, (portion, isLast) => {
    // Somebody may have brought one back meanwhile.
    const going = portion.filter(({ id }) => isTrashed.get(id))
    for (const note of going) deleteNote(db, note.id)
    gone.push(...going)
    if (isLast) forgetEmptyFolders(db, access.listed(user, space, 'maintain', { table: 'notebooks' }))
  })
  return {
    noteIds: gone.map(({ id }) => id),
    skipped: trashed.length - gone.length,
    freedBytesEstimate: gone.reduce((sum, note) => sum + note.size, 0),
  }
}

/** Trashed folders that hold nothing any more: no screen shows them, nothing can bring them back. */
function forgetEmptyFolders(db: Database, { where, values }: ReturnType<Access['listed']>): void {
  const drop = db.prepare(
    `DELETE FROM notebooks WHERE ${where} AND isDeleted = 1
       AND NOT EXISTS (SELECT 1 FROM notes WHERE notes.notebookId = notebooks.id)
       AND NOT EXISTS (SELECT 1 FROM notebooks AS child WHERE child.treeParent = 'notebook:' || notebooks.id)`,
  )
  while (drop.run(...values).changes > 0) {
    // parents become empty once their children are gone
  }
}
