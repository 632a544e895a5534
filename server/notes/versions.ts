import { createHash, randomUUID, webcrypto } from 'node:crypto'
import { promisify } from 'node:util'
import { deflate, deflateSync, inflateSync } from 'node:zlib'
import type { ContentFormat } from '@/api/records'
import type { NoteVersion } from '@/api/routes/sharing'
import { parseServerTimestamp } from '@/lib/serverTime'
import { fileIdsIn } from '../files/fileUses'
import { parseStoredJson } from '../requests/json'
import { createFairSemaphore } from '../scheduling/fairQueue'
import { currentClient } from '../scheduling/scheduler'
import type { Database } from '../types'
import { serverTimestamp } from './time'

/* A version covers several saves. The newest one gets its text when the next begins: until then, it's the note's. */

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

/** Milliseconds after which an edit starts a new version. */
const maxVersionAge = 10 * 60_000
/** Characters. Longer texts are compressed at the fastest level. */
const maxWellCompressed = 2 ** 20
const fastest = { level: 1 }
/** The summary of a guest's version lists up to five names. */
const nameSeparator = ', '
const maxNames = 5
/** Characters. Removing more at once starts a new version, since the user may want it back. */
const maxRemoved = 200
/** The same limit for rich-text JSON, in which an empty paragraph takes a hundred characters. */
const maxRemovedMarkup = 1000
/** Characters. Longer than the URL of an attachment. */
const maxUrlLength = 80
/** Characters that are compared at once, which is much faster than one by one. */
const chunkSize = 4096

/** Call in the transaction that replaces a text. Edits within ten minutes share a version, unless they remove much. */
export function recordVersion(
  db: Database,
  before: VersionedNote,
  after: VersionedNote,
  changeType: ChangeType,
  changeSummary: string | null = null,
): void {
  const newest = findNewest(db, before.id)
  if (newest?.changeType === changeType && isByGuests(changeType)) addGuestName(db, newest, changeSummary ?? '')
  if (continuesVersion(newest, before, after, changeType, changeSummary)) return
  startVersion(db, before, newest, changeType, changeSummary)
}

/** Whether a change belongs to the newest version. */
function continuesVersion(
  newest: StoredVersion | undefined,
  before: VersionedNote,
  after: NoteText,
  changeType: ChangeType,
  changeSummary: string | null,
): boolean {
  // Guests can change their name at will, which shouldn't store the whole text again each time.
  const isSameKind =
    newest?.changeType === changeType && (isByGuests(changeType) || newest.changeSummary === changeSummary)
  if (!isSameKind) return false
  // The version began at this save, so the text before it is already stored.
  if (newest.noteVersion === before.version) return true
  return before.contentFormat === after.contentFormat && isRecent(newest) && !removesMuch(before, after)
}

const isByGuests = (changeType: ChangeType) => changeType === 'guest_edit'

/** A text in its stored form. `toBytes` compresses it. */
interface PreparedText {
  hash: string
  toBytes(): Buffer
}

const deflateAsync = promisify(deflate)
/** Compresses one long text at a time: password hashing needs the same thread pool. */
const limitCompression = createFairSemaphore(1)
const preparedTexts = new Map<string, PreparedText & { contentText: string }>()

/** Compresses a long text before the transaction that replaces it. Returns a function that drops the result. */
export async function prepareVersion(db: Database, before: VersionedNote, after: NoteText): Promise<() => void> {
  const { content, contentText } = before
  if (continuesVersion(findNewest(db, before.id), before, after, 'edit', null)) return () => {}
  const text = Buffer.from(JSON.stringify([content, contentText]))
  const prepared = await limitCompression(currentClient.getStore() ?? '', async () => {
    const hash = Buffer.from(await webcrypto.subtle.digest('SHA-256', text)).toString('base64')
    const bytes = await deflateAsync(text, fastest)
    return { hash, toBytes: () => bytes, contentText }
  })
  preparedTexts.set(content, prepared)
  return () => {
    if (preparedTexts.get(content) === prepared) preparedTexts.delete(content)
  }
}

function preparedTextOf({ content, contentText }: VersionedNote): PreparedText {
  const prepared = preparedTexts.get(content)
  if (prepared?.contentText === contentText) return prepared
  const text = JSON.stringify([content, contentText])
  const hash = createHash('sha256').update(text).digest('base64')
  // Synchronous: this blocks all other requests.
  return { hash, toBytes: () => deflateSync(text, text.length > maxWellCompressed ? fastest : {}) }
}

/**
 * Starts a new version and stores the text so far. Call inside a transaction. For events without a new text (comments),
 * and before edits whose old text must be kept: a `saveText` with the same type and summary then joins this version.
 */
export function beginVersion(
  { db }: { db: Database },
  note: VersionedNote,
  changeType: ChangeType,
  changeSummary: string | null = null,
): void {
  const newest = findNewest(db, note.id)
  const isCurrent = newest?.changeType === 'edit' && newest.noteVersion === note.version
  if (isCurrent && changeType === 'edit' && newest.changeSummary === changeSummary) return
  startVersion(db, note, newest, changeType, changeSummary)
}

/** Whether the newest version is a comment, with no edits since. */
export const isCommentNewest = (db: Database, noteId: string) => findNewest(db, noteId)?.changeType === 'comment'

interface StoredVersion extends Omit<NoteVersion, 'content' | 'contentText'> {
  /** The `version` of the note when this entry began. */
  noteVersion: number
  /** Hash of the stored text. null for the newest version. */
  textHash: string | null
}

/** `lastNoteVersion`: the note's version when the next history entry began. null for the newest. */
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
  return { versions: rows.map((row) => toNoteVersion(row, note)), total }
}

export function readVersion(db: Database, note: VersionedNote, id: string) {
  const row = db.prepare(`${listedRows} WHERE noteId = ? AND id = ?`).get(note.id, id) as ListedVersion | undefined
  if (!row) return undefined
  const { content, contentText } = row.textHash === null ? note : readText(db, note.id, row.textHash)
  return { ...toNoteVersion(row, note), content, contentText }
}

/** The files in an old text that the note may show again. */
export function filesOfVersion(db: Database, noteId: string, content: string): string[] {
  const allowedFiles = db
    .prepare(
      `SELECT attachmentId FROM note_version_files WHERE noteId = @noteId
       UNION SELECT attachmentId FROM file_uses WHERE noteId = @noteId`,
    )
    .pluck()
    .all({ noteId }) as string[]
  const filesInText = fileIdsIn(content)
  return allowedFiles.filter((id) => filesInText.has(id))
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

/** false if the version begins in the future, after the server's clock was set back. */
function isRecent({ createdAt }: StoredVersion): boolean {
  const age = Date.now() - parseServerTimestamp(createdAt)
  return age >= 0 && age < maxVersionAge
}

function startVersion(
  db: Database,
  note: VersionedNote,
  newest: StoredVersion | undefined,
  changeType: ChangeType,
  changeSummary: string | null,
): void {
  let number = newest?.version ?? 0
  if (newest) storeText(db, newest, note)
  else if (!isEmpty(note)) {
    number += 1
    storeText(db, insertVersion(db, note, { version: number, changeType: 'edit', createdAt: note.updatedAt }), note)
  }
  insertVersion(db, note, { version: number + 1, changeType, changeSummary, createdAt: serverTimestamp() })
}

function addGuestName(db: Database, { id, changeSummary }: StoredVersion, name: string): void {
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

/** Stores the text of a version, with its files. Its time becomes that of the last edit. */
function storeText(db: Database, row: StoredVersion, note: VersionedNote): void {
  const { hash: textHash, toBytes } = preparedTextOf(note)
  const isStored = db.prepare('SELECT 1 FROM note_version_texts WHERE noteId = ? AND hash = ?').get(note.id, textHash)
  if (!isStored) {
    db.prepare('INSERT INTO note_version_texts (noteId, hash, text) VALUES (?, ?, ?)').run(note.id, textHash, toBytes())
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
  const compressed = db
    .prepare('SELECT text FROM note_version_texts WHERE noteId = ? AND hash = ?')
    .pluck()
    .get(noteId, hash)
  const [content, contentText] = parseStoredJson<[string, string]>(inflateSync(compressed as Buffer).toString())
  return { content, contentText }
}

/** The version as clients receive it. Its number is the note's own version at its end. */
function toNoteVersion({ textHash, lastNoteVersion, ...row }: ListedVersion, note: VersionedNote): NoteVersion {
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

/** Whether the note has no text and no other content, such as a picture. */
function isEmpty({ content, contentText }: VersionedNote): boolean {
  if (contentText.trim() || !content.trim()) return !contentText.trim()
  return content.startsWith('{"type":"doc"') && !/"type":"(?!doc"|paragraph")/.test(content)
}

function removesMuch(before: NoteText, after: NoteText): boolean {
  const limit = before.contentFormat === 'markdown' ? maxRemoved : maxRemovedMarkup
  const [from, to] = replacedPart(before.content, after.content)
  if (to - from > limit) return true
  const [textFrom, textTo] = replacedPart(before.contentText, after.contentText)
  if (textTo - textFrom > maxRemoved) return true
  const around = before.content.slice(Math.max(0, from - maxUrlLength), to + maxUrlLength)
  return from < to && [...fileIdsIn(around)].some((id) => !after.content.includes(id))
}

/** The range of `before` from the first to the last difference. */
function replacedPart(before: string, after: string): [from: number, to: number] {
  if (before === after) return [0, 0]
  const shorter = Math.min(before.length, after.length)
  let from = 0
  while (from + chunkSize <= shorter && before.slice(from, from + chunkSize) === after.slice(from, from + chunkSize)) {
    from += chunkSize
  }
  while (from < shorter && before.charCodeAt(from) === after.charCodeAt(from)) from += 1
  let end = 0
  const limit = shorter - from
  const fromEnd = (text: string) => text.slice(text.length - end - chunkSize, text.length - end)
  while (end + chunkSize <= limit && fromEnd(before) === fromEnd(after)) end += chunkSize
  while (end < limit && before.charCodeAt(before.length - 1 - end) === after.charCodeAt(after.length - 1 - end))
    end += 1
  return [from, before.length - end]
}
