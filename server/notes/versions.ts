import { createHash, randomUUID, webcrypto } from 'node:crypto'
import { promisify } from 'node:util'
import { deflate, deflateSync, inflateSync } from 'node:zlib'
import type { ContentFormat } from '@/api/records'
import type { NoteVersion } from '@/api/routes/sharing'
import { parseServerTimestamp } from '@/lib/serverTime'
import { filesNamedIn } from '../files/fileUses'
import { parseStoredJson } from '../requests/json'
import { createFairSemaphore } from '../scheduling/fairQueue'
import { currentClient } from '../scheduling/scheduler'
import type { Database } from '../types'
import { serverTimestamp } from './time'

/*
 * What a note said before. A version is a stretch of writing. The newest is still being written: its text is the
 * note's, and it gets one of its own when the next begins.
 */

export type ChangeType = NoteVersion['changeType']

interface VersionedNote {
  id: string
  title: string
  content: string
  contentText: string
  contentFormat: ContentFormat
  version: number
  updatedAt: string
}

type NoteText = Pick<VersionedNote, 'content' | 'contentText' | 'contentFormat'>

const listedRows = `SELECT *, (
    SELECT noteVersion FROM note_versions AS next
    WHERE next.noteId = note_versions.noteId AND next.version > note_versions.version ORDER BY next.version LIMIT 1
  ) AS lastNoteVersion FROM note_versions`

const maxStretch = 10 * 60_000
/** Characters. */
const maxWellPacked = 2 ** 20
const quickly = { level: 1 }
const nameSeparator = ', '
const maxNames = 5
/** Whoever removes more at once may want it back. */
const maxRemoved = 200
/** The same in rich text, whose paragraphs alone take a hundred characters each. */
const maxRemovedMarkup = 1000
/** More than an attachment's address takes. */
const addressLength = 80
/** Whole stretches are compared at once: character by character, a long note would take as long as storing it. */
const stretch = 4096

/**
 * Before a new text takes the old one's place, in the same transaction. Writing on keeps to its version for ten minutes,
 * unless the change is of another kind, or takes much away.
 */
export function recordVersion(
  db: Database,
  before: VersionedNote,
  after: VersionedNote,
  changeType: ChangeType,
  changeSummary: string | null = null,
): void {
  const newest = findNewest(db, before.id)
  if (newest?.changeType === changeType && isByGuests(changeType)) addName(db, newest, changeSummary ?? '')
  if (goesOn(newest, before, after, changeType, changeSummary)) return
  begin(db, before, newest, changeType, changeSummary)
}

/** Whether a change belongs to the version that is being written. */
function goesOn(
  newest: StoredVersion | undefined,
  before: VersionedNote,
  after: NoteText,
  changeType: ChangeType,
  changeSummary: string | null,
): boolean {
  // Guests are who they say: another name is no reason to keep the whole text once more.
  const isSameKind =
    newest?.changeType === changeType && (isByGuests(changeType) || newest.changeSummary === changeSummary)
  if (!isSameKind) return false
  // The text before it is kept already.
  if (newest.noteVersion === before.version) return true
  return before.contentFormat === after.contentFormat && isRecent(newest) && !removesMuch(before, after)
}

const isByGuests = (changeType: ChangeType) => changeType === 'guest_edit'

/** A text as the history keeps it. */
interface PackedText {
  hash: string
  pack(): Buffer
}

const packAside = promisify(deflate)
/** One long text after the other: passwords are checked on the same threads. */
const inTurns = createFairSemaphore(1)
const packedAhead = new Map<string, PackedText & { contentText: string }>()

/**
 * For a long text whose place another one is about to take: should the history keep it, it is packed beside the server's own
 * thread. Gives what forgets it again.
 */
export async function packAhead(db: Database, before: VersionedNote, after: NoteText): Promise<() => void> {
  const { content, contentText } = before
  if (goesOn(findNewest(db, before.id), before, after, 'edit', null)) return () => {}
  const text = Buffer.from(JSON.stringify([content, contentText]))
  const packed = await inTurns(currentClient.getStore() ?? '', async () => {
    const hash = Buffer.from(await webcrypto.subtle.digest('SHA-256', text)).toString('base64')
    const bytes = await packAside(text, quickly)
    return { hash, pack: () => bytes, contentText }
  })
  packedAhead.set(content, packed)
  return () => {
    if (packedAhead.get(content) === packed) packedAhead.delete(content)
  }
}

function packedText({ content, contentText }: VersionedNote): PackedText {
  const ahead = packedAhead.get(content)
  if (ahead?.contentText === contentText) return ahead
  const text = JSON.stringify([content, contentText])
  const hash = createHash('sha256').update(text).digest('base64')
  // Everybody waits while it is packed.
  return { hash, pack: () => deflateSync(text, text.length > maxWellPacked ? quickly : {}) }
}

/**
 * Inside a transaction. For changes that bring no new text, such as a comment; and before one that must not lose the old
 * text, however small it is: what `saveText` then stores with the same type and summary belongs to this version.
 */
export function beginVersion(
  { db }: { db: Database },
  note: VersionedNote,
  changeType: ChangeType,
  changeSummary: string | null = null,
): void {
  const newest = findNewest(db, note.id)
  const isBegun = newest?.changeType === 'edit' && newest.noteVersion === note.version
  if (isBegun && changeType === 'edit' && newest.changeSummary === changeSummary) return
  begin(db, note, newest, changeType, changeSummary)
}

/** Nothing has changed in the note since somebody's comment. */
export const isCommentNewest = (db: Database, noteId: string) => findNewest(db, noteId)?.changeType === 'comment'

interface StoredVersion extends Omit<NoteVersion, 'content' | 'contentText'> {
  /** The note's own version when this one began. */
  noteVersion: number
  /** null: the newest. */
  textHash: string | null
}

/** With the note's own version when the next one began, which is how far this one went. */
type ListedVersion = StoredVersion & { lastNoteVersion: number | null }

export function listVersions(
  db: Database,
  note: VersionedNote,
  limit: number,
  offset: number,
): { versions: NoteVersion[]; total: number } {
  const rows = db
    .prepare(`${listedRows} WHERE noteId = ? ORDER BY version DESC LIMIT ? OFFSET ?`)
    .all(note.id, limit, offset) as ListedVersion[]
  const total = db.prepare('SELECT COUNT(*) FROM note_versions WHERE noteId = ?').pluck().get(note.id) as number
  return { versions: rows.map((row) => shown(row, note)), total }
}

export function readVersion(db: Database, note: VersionedNote, id: string) {
  const row = db.prepare(`${listedRows} WHERE noteId = ? AND id = ?`).get(note.id, id) as ListedVersion | undefined
  if (!row) return undefined
  const { content, contentText } = row.textHash === null ? note : readText(db, note.id, row.textHash)
  return { ...shown(row, note), content, contentText }
}

/** The files that a text of this note showed, and may show again. */
export function filesOfVersion(db: Database, noteId: string, content: string): string[] {
  const known = db
    .prepare(
      `SELECT attachmentId FROM note_version_files WHERE noteId = @noteId
       UNION SELECT attachmentId FROM file_uses WHERE noteId = @noteId`,
    )
    .pluck()
    .all({ noteId }) as string[]
  const named = filesNamedIn(content)
  return known.filter((id) => named.has(id))
}

export function clearVersions(db: Database, noteId: string): number {
  db.prepare('DELETE FROM note_version_files WHERE noteId = ?').run(noteId)
  db.prepare('DELETE FROM note_version_texts WHERE noteId = ?').run(noteId)
  return db.prepare('DELETE FROM note_versions WHERE noteId = ?').run(noteId).changes
}

function findNewest(db: Database, noteId: string): StoredVersion | undefined {
  const newest = 'SELECT * FROM note_versions WHERE noteId = ? ORDER BY version DESC LIMIT 1'
  return db.prepare(newest).get(noteId) as StoredVersion | undefined
}

/** One that begins in the future was made by a clock that was ahead: it counts as long ago. */
function isRecent({ createdAt }: StoredVersion): boolean {
  const age = Date.now() - parseServerTimestamp(createdAt)
  return age >= 0 && age < maxStretch
}

function begin(
  db: Database,
  note: VersionedNote,
  newest: StoredVersion | undefined,
  changeType: ChangeType,
  changeSummary: string | null,
): void {
  let number = newest?.version ?? 0
  if (newest) keepText(db, newest, note)
  else if (!isEmpty(note)) {
    number += 1
    keepText(db, insertVersion(db, note, { version: number, changeType: 'edit', createdAt: note.updatedAt }), note)
  }
  insertVersion(db, note, { version: number + 1, changeType, changeSummary, createdAt: serverTimestamp() })
}

function addName(db: Database, { id, changeSummary }: StoredVersion, name: string): void {
  const names = changeSummary?.split(nameSeparator) ?? []
  if (names.includes(name) || names.length >= maxNames) return
  const all = [...names, name].join(nameSeparator)
  db.prepare('UPDATE note_versions SET changeSummary = ? WHERE id = ?').run(all, id)
}

function insertVersion(
  db: Database,
  { id: noteId, title, contentFormat, version: noteVersion }: VersionedNote,
  fields: Pick<StoredVersion, 'version' | 'changeType' | 'createdAt'> & { changeSummary?: string | null },
): StoredVersion {
  const row = { id: randomUUID(), title, contentFormat, noteVersion, changeSummary: null, textHash: null, ...fields }
  db.prepare(
    `INSERT INTO note_versions
       (id, noteId, version, title, contentFormat, changeType, changeSummary, createdAt, noteVersion)
     VALUES (@id, @noteId, @version, @title, @contentFormat, @changeType, @changeSummary, @createdAt, @noteVersion)`,
  ).run({ ...row, noteId })
  return row
}

/** A version's time is that of its last word. */
function keepText(db: Database, row: StoredVersion, note: VersionedNote): void {
  const { hash: textHash, pack } = packedText(note)
  const isKept = db.prepare('SELECT 1 FROM note_version_texts WHERE noteId = ? AND hash = ?').get(note.id, textHash)
  if (!isKept) {
    db.prepare('INSERT INTO note_version_texts (noteId, hash, text) VALUES (?, ?, ?)').run(note.id, textHash, pack())
  }
  db.prepare(
    `UPDATE note_versions SET title = @title, contentFormat = @contentFormat, textHash = @textHash,
       createdAt = MAX(createdAt, @updatedAt) WHERE id = @id`,
  ).run({ ...note, id: row.id, textHash })
  db.prepare(
    `INSERT OR IGNORE INTO note_version_files (noteId, attachmentId)
       SELECT noteId, attachmentId FROM file_uses WHERE noteId = ?`,
  ).run(note.id)
}

function readText(db: Database, noteId: string, hash: string): Pick<VersionedNote, 'content' | 'contentText'> {
  const kept = db.prepare('SELECT text FROM note_version_texts WHERE noteId = ? AND hash = ?').pluck().get(noteId, hash)
  const [content, contentText] = parseStoredJson<[string, string]>(inflateSync(kept as Buffer).toString())
  return { content, contentText }
}

/** People read one count of versions, the note's. */
function shown({ textHash, lastNoteVersion, ...row }: ListedVersion, note: VersionedNote): NoteVersion {
  const { id, changeType, changeSummary, createdAt } = row
  const { title, contentFormat } = textHash === null ? note : row
  const isNewer = textHash === null && note.updatedAt > createdAt
  return {
    id,
    version: lastNoteVersion ?? note.version,
    title,
    contentFormat,
    changeType,
    changeSummary,
    createdAt: isNewer ? note.updatedAt : createdAt,
  }
}

/** Nobody misses what a note held before its first word. */
function isEmpty({ content, contentText }: VersionedNote): boolean {
  if (contentText.trim() || !content.trim()) return !contentText.trim()
  return content.startsWith('{"type":"doc"') && !/"type":"(?!doc"|paragraph")/.test(content)
}

function removesMuch(before: NoteText, after: NoteText): boolean {
  const most = before.contentFormat === 'markdown' ? maxRemoved : maxRemovedMarkup
  const [from, to] = replacedPart(before.content, after.content)
  if (to - from > most) return true
  const [textFrom, textTo] = replacedPart(before.contentText, after.contentText)
  if (textTo - textFrom > maxRemoved) return true
  const around = before.content.slice(Math.max(0, from - addressLength), to + addressLength)
  return from < to && [...filesNamedIn(around)].some((id) => !after.content.includes(id))
}

/** Where the old text differs from the new one, from the first to the last difference. */
function replacedPart(before: string, after: string): [from: number, to: number] {
  if (before === after) return [0, 0]
  const shorter = Math.min(before.length, after.length)
  let from = 0
  while (from + stretch <= shorter && before.slice(from, from + stretch) === after.slice(from, from + stretch)) {
    from += stretch
  }
  while (from < shorter && before.charCodeAt(from) === after.charCodeAt(from)) from += 1
  let end = 0
  const most = shorter - from
  const fromEnd = (text: string) => text.slice(text.length - end - stretch, text.length - end)
  while (end + stretch <= most && fromEnd(before) === fromEnd(after)) end += stretch
  while (end < most && before.charCodeAt(before.length - 1 - end) === after.charCodeAt(after.length - 1 - end)) end += 1
  return [from, before.length - end]
}
