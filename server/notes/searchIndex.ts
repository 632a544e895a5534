import { setImmediate as nextTurn } from 'node:timers/promises'
import type { ContentFormat } from '@/api/records'
import { findCodeRanges } from '@/content/codeRanges'
import { withoutPictureData } from '@/lib/pictureData'
import { createIncrementalReader, type RunTask } from '../scheduling/incrementalReader'
import type { Database } from '../types'
import { toIndexedText } from './searchText'

export interface IndexedText {
  content: string
  contentText: string
  contentFormat: ContentFormat
}

/** Milliseconds of indexing before other requests get a turn. */
const maxBatchTime = 50
const maxWords = 1_000_000
/** Characters. Longer Markdown notes are indexed as source. */
const maxMarkdownLength = 2 ** 20
/** Characters. Limits texts of very long words, which `maxWords` doesn't. */
const maxIndexedLength = 8 * 2 ** 20
const chunkSize = 100_000
/** Characters. Longer words may be split between two chunks. */
const maxWordLength = 200
/** File URLs of pictures and links, which aren't searchable. */
const fileUrls = /(?<=\]\(|=")\/api\/(?:task-)?attachments\/[\da-f-]{36}/gi

/** The text to index. Adds the code blocks of Markdown notes, which `contentText` omits. */
export function searchedText({ content: source, contentText, contentFormat }: IndexedText): string {
  if (contentFormat !== 'markdown') return contentText
  const content = source.length > maxMarkdownLength ? withoutPictureData(source) : source
  // Finding the code blocks would take seconds. The Markdown source contains the same words.
  if (content.length > maxMarkdownLength) return content
  const code = findCodeRanges(content)
    .filter(({ kind }) => kind === 'block')
    .map(({ from, to }) =>
      content
        .slice(from, to)
        .replace(/^.*\n?/, '')
        .replace(/\n[ \t>]*(?:`{3,}|~{3,})[ \t]*$/, ''),
    )
  return [contentText, ...code].join('\n')
}

/** Like `sourceTextOf`, but only the size of the text. */
export function sourceFilesOf(
  db: Database,
  noteIds: readonly string[],
): Map<string, { noteId: string; attachmentId: string; size: number }> {
  const rows = db
    .prepare(
      `SELECT noteId, attachmentId, octet_length(text) AS size FROM note_source_texts
       WHERE noteId IN (SELECT value FROM json_each(?))`,
    )
    .all(JSON.stringify(noteIds)) as { noteId: string; attachmentId: string; size: number }[]
  return new Map(rows.map((row) => [row.noteId, row]))
}

/** The text of the file that a note was created from. Search finds the note by it, even after edits. */
interface SourceText {
  attachmentId: string
  text: string
}

export function sourceTextOf(db: Database, noteId: string): SourceText | undefined {
  const find = 'SELECT attachmentId, text FROM note_source_texts WHERE noteId = ?'
  return db.prepare(find).get(noteId) as SourceText | undefined
}

interface IndexedNote extends IndexedText {
  id: string
  title: string
}

export function indexNote(db: Database, note: IndexedNote): void {
  putIntoIndex(db, note, toIndexedBody(bodyOf(db, note)))
}

/** Prepares a long text for `indexNote` before the transaction. */
export const prepareIndexing = (db: Database, note: Omit<IndexedNote, 'title'>, runTask: RunTask) =>
  toIndexedBody.readAhead(bodyOf(db, note), runTask)

function bodyOf(db: Database, note: Omit<IndexedNote, 'title'>): string {
  const source = sourceTextOf(db, note.id)
  return source ? `${searchedText(note)}\n${source.text}` : searchedText(note)
}

/** `note_search` is a contentless FTS5 table. `note_search_ids` maps its row ids to notes. */
function putIntoIndex(db: Database, note: Pick<IndexedNote, 'id' | 'title'>, body: string): void {
  db.prepare('INSERT OR IGNORE INTO note_search_ids (noteId) VALUES (?)').run(note.id)
  const { rowid } = db.prepare('SELECT rowid FROM note_search_ids WHERE noteId = ?').get(note.id) as { rowid: number }
  db.prepare('INSERT OR REPLACE INTO note_search (rowid, title, body) VALUES (?, ?, ?)').run(
    rowid,
    toIndexedText(note.title),
    body,
  )
}

/** The indexed form of a text, truncated to what takes about a second. In Chinese, each character counts as a word. */
const toIndexedBody = createIncrementalReader<string>(function* (body) {
  // Long texts come as Markdown source (`searchedText`). File URLs would use up the limits.
  const isMarkdownSource = body.length > maxMarkdownLength
  const parts: string[] = []
  let words = 0
  let indexedLength = 0
  for (let position = 0; position < body.length && indexedLength < maxIndexedLength && words < maxWords; ) {
    if (position > 0) yield
    const end = endOfChunk(body, position)
    const text = body.slice(position, end)
    const searchable = isMarkdownSource ? text.replace(fileUrls, '') : text
    const part = toIndexedText(searchable)
    parts.push(part)
    indexedLength += searchable.length
    for (let space = part.indexOf(' '); space !== -1; space = part.indexOf(' ', space + 1)) words += 1
    position = end
  }
  return parts.join('')
})

/** Ends a chunk between two words, if possible: parts of words and URLs would be indexed as words. */
function endOfChunk(body: string, from: number): number {
  const limit = from + chunkSize
  if (limit >= body.length) return body.length
  const last = /\s\S*$/.exec(body.slice(limit - maxWordLength, limit))
  return last ? limit - last[0].length + 1 : limit
}

/**
 * SQL for a FROM clause. Placeholders: the match expression, and the maximum number of matches (-1: all). CROSS JOIN
 * keeps SQLite from joining before ranking, which is much slower; newest first makes sorting equal ranks fast.
 */
export function rankedMatchesSql(titleWeight: number): string {
  return `(
      SELECT number, rank
      FROM (
        SELECT rowid AS number, bm25(note_search, ${titleWeight}, 1) AS rank FROM note_search
        WHERE note_search MATCH ? ORDER BY rowid DESC LIMIT -1
      )
      ORDER BY rank, number DESC LIMIT ?
    )
    CROSS JOIN note_search_ids ON note_search_ids.rowid = number
    CROSS JOIN notes ON notes.id = note_search_ids.noteId`
}

/**
 * Indexes notes that are missing in the search index after an import or a crash, and those marked by a migration.
 * Runs in short transactions between other requests.
 */
export async function indexPendingNotes(db: Database): Promise<void> {
  const missing = db
    .prepare(
      `SELECT id FROM notes WHERE id NOT IN (SELECT noteId FROM note_search_ids)
       UNION ALL SELECT noteId FROM notes_to_index`,
    )
    .pluck()
    .all()
  const find = db.prepare('SELECT id, title, content, contentText, contentFormat FROM notes WHERE id = ?')
  const markDone = db.prepare('DELETE FROM notes_to_index WHERE noteId = ?')
  const indexSome = db.transaction(() => {
    const end = performance.now() + maxBatchTime
    do {
      const id = missing.shift()
      const note = find.get(id) as IndexedNote | undefined
      if (note) indexNote(db, note)
      markDone.run(id)
    } while (missing.length > 0 && performance.now() < end)
  })
  while (missing.length > 0 && db.open) {
    indexSome.immediate()
    await nextTurn()
  }
}
