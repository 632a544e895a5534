import { setImmediate as nextTurn } from 'node:timers/promises'
import type { ContentFormat } from '@/api/records'
import { findCodeRanges } from '@/content/codeRanges'
import { withoutPictureData } from '@/lib/pictureData'
import { createIncrementalReader, type RunInTimeSlice } from '../scheduling/incrementalReader'
import type { Database } from '../types'
import { indexText } from './searchText'

export interface IndexedText {
  content: string
  contentText: string
  contentFormat: ContentFormat
}

/** Milliseconds: the next may be a book. */
const maxAtOnce = 50
const maxWords = 1_000_000
const maxRead = 2 ** 20
/** Characters: a single word may be longer than any text. */
const maxIndexed = 8 * 2 ** 20
const stretch = 100_000
/** Longer ones may be cut. */
const maxWord = 200
/** Where pictures and links lead: nobody sees it in the text. */
const fileTarget = /(?<=\]\(|=")\/api\/(?:task-)?attachments\/[\da-f-]{36}/gi

/** Previews leave code out of a Markdown note's text. Whoever searches looks for it, too. */
export function searchedText({ content: source, contentText, contentFormat }: IndexedText): string {
  if (contentFormat !== 'markdown') return contentText
  const content = source.length > maxRead ? withoutPictureData(source) : source
  // To look for code in it would take seconds. As it is written, it has all words, too.
  if (content.length > maxRead) return content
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

/** A book's text is long: whoever only needs to know the files asks for no more. */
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

/** What the file says that a note was made of. It is found with the note, whatever becomes of the note's own text. */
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
  putIntoIndex(db, note, indexBody(bodyOf(db, note)))
}

/** For a long text that is about to be stored. */
export const readForIndex = (db: Database, note: Omit<IndexedNote, 'title'>, inTurn: RunInTimeSlice) =>
  indexBody.ahead(bodyOf(db, note), inTurn)

function bodyOf(db: Database, note: Omit<IndexedNote, 'title'>): string {
  const source = sourceTextOf(db, note.id)
  return source ? `${searchedText(note)}\n${source.text}` : searchedText(note)
}

/** The index keeps no text of its own; its rows are found through the number that each note has in `note_search_ids`. */
function putIntoIndex(db: Database, note: Pick<IndexedNote, 'id' | 'title'>, body: string): void {
  db.prepare('INSERT OR IGNORE INTO note_search_ids (noteId) VALUES (?)').run(note.id)
  const { rowid } = db.prepare('SELECT rowid FROM note_search_ids WHERE noteId = ?').get(note.id) as { rowid: number }
  db.prepare('INSERT OR REPLACE INTO note_search (rowid, title, body) VALUES (?, ?, ?)').run(
    rowid,
    indexText(note.title),
    body,
  )
}

/** All of a book, and of larger texts as much as the index takes in within a second: in Chinese, each character is a word. */
const indexBody = createIncrementalReader<string>(function* (body) {
  // It comes as it is written: an album's addresses would leave no room for its words.
  const isAsWritten = body.length > maxRead
  const parts: string[] = []
  let words = 0
  let taken = 0
  for (let at = 0; at < body.length && taken < maxIndexed && words < maxWords; ) {
    if (at > 0) yield
    const end = endOfStretch(body, at)
    const text = body.slice(at, end)
    const read = isAsWritten ? text.replace(fileTarget, '') : text
    const part = indexText(read)
    parts.push(part)
    taken += read.length
    for (let space = part.indexOf(' '); space !== -1; space = part.indexOf(' ', space + 1)) words += 1
    at = end
  }
  return parts.join('')
})

/** Before a word, where there is one near: its halves would be found alone, and those of an address be taken for words. */
function endOfStretch(body: string, from: number): number {
  const most = from + stretch
  if (most >= body.length) return body.length
  const last = /\s\S*$/.exec(body.slice(most - maxWord, most))
  return last ? most - last[0].length + 1 : most
}

/**
 * The notes that match a query, for a FROM. It asks for the expression, and for how many of the best to look at, or -1.
 * These are picked by the index alone: looking at every match takes several times as long. CROSS keeps that order. The
 * newest come first already, so that among thousands of equals none has to make room for the next.
 */
export function bestMatches(weightOfTitle: number): string {
  return `(
      SELECT number, rank
      FROM (
        SELECT rowid AS number, bm25(note_search, ${weightOfTitle}, 1) AS rank FROM note_search
        WHERE note_search MATCH ? ORDER BY rowid DESC LIMIT -1
      )
      ORDER BY rank, number DESC LIMIT ?
    )
    CROSS JOIN note_search_ids ON note_search_ids.rowid = number
    CROSS JOIN notes ON notes.id = note_search_ids.noteId`
}

/**
 * For notes that were stored by the thousand, also those that a stopped server left, and for those that the index knows
 * as it was made before. Other requests go between.
 */
export async function indexRest(db: Database): Promise<void> {
  const missing = db
    .prepare(
      `SELECT id FROM notes WHERE id NOT IN (SELECT noteId FROM note_search_ids)
       UNION ALL SELECT noteId FROM notes_to_index`,
    )
    .pluck()
    .all()
  const find = db.prepare('SELECT id, title, content, contentText, contentFormat FROM notes WHERE id = ?')
  const isDone = db.prepare('DELETE FROM notes_to_index WHERE noteId = ?')
  const indexSome = db.transaction(() => {
    const end = performance.now() + maxAtOnce
    do {
      const id = missing.shift()
      const note = find.get(id) as IndexedNote | undefined
      if (note) indexNote(db, note)
      isDone.run(id)
    } while (missing.length > 0 && performance.now() < end)
  })
  while (missing.length > 0 && db.open) {
    indexSome.immediate()
    await nextTurn()
  }
}
