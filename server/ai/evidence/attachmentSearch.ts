/*
 * Keeps the text of documents attached to notes in `document_texts` and a search index in
 * `document_search`, and searches both for the evidence of an answer. `extractMissingTexts` fills
 * the tables until no document is left, and the other functions read what is there so far. A row
 * in `document_texts` marks a document as done, so the work resumes where it stopped without any
 * other record.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { documentExtensions, readDocumentText } from '../../files/documentText'
import { toIndexedText } from '../../notes/searchText'
import type { Services } from '../../services'
import type { Principal } from '../../types'

interface PendingDocument {
  id: string
  filename: string
}

export interface FoundFile {
  attachmentId: string
  filename: string
  /** A note with this file that the user may read. */
  noteId: string
}

/**
 * `where` becomes part of the SQL text and may refer to `notes`, which both queries join under
 * that name. `values` fill its question marks in order.
 */
interface Filter {
  where: string
  values: string[]
}

const maxDocumentSize = 50 * 2 ** 20
const maxTextLength = 300_000
const readDelay = 50

/**
 * Shared by the extraction and by `countAttachments`, so that the total counts the same kinds of
 * files that can be extracted. `LIKE` ignores the case of ASCII letters, so extensions in capitals
 * match too.
 */
const isDocument = `(${documentExtensions.map((extension) => `attachments.filename LIKE '%${extension}'`).join(' OR ')})
  AND attachments.size <= ${maxDocumentSize}`

/** Full-text search in attached documents. Their text is extracted in the background, one document at a time. */
export function createAttachmentSearch({ db, files, access, transaction }: Services) {
  let isReading = false
  let isClosed = false

  async function extractMissingTexts(): Promise<void> {
    // A second call can return at once, because the running loop queries again after each document
    // and so finds files added meanwhile.
    if (isReading) return
    isReading = true
    try {
      while (!isClosed) {
        const next = db
          .prepare(
            `SELECT attachments.id, attachments.filename FROM attachments
             WHERE ${isDocument} AND id IN (SELECT attachmentId FROM file_uses WHERE noteId IS NOT NULL)
               AND id NOT IN (SELECT attachmentId FROM document_texts) LIMIT 1`,
          )
          .get() as PendingDocument | undefined
        if (!next) return
        const text = await extractText(next)
        // `close` may have been called while the document was being read. Then nothing more is
        // written to the database.
        if (isClosed) return
        storeText(next, text)
        await wait(readDelay)
      }
    } catch (error) {
      if (!isClosed) console.error('Reading the files of notes:', error)
    } finally {
      isReading = false
    }
  }

  async function extractText({ id, filename }: PendingDocument): Promise<string> {
    try {
      const text = await readDocumentText(await files.localPath(id), filename)
      // The limit also applies to the index, so words after the first 300,000 characters aren't
      // found.
      return text.slice(0, maxTextLength)
    } catch {
      // Damaged or protected documents are only found by their name.
      return ''
    }
  }

  function storeText({ id, filename }: PendingDocument, text: string): void {
    transaction(() => {
      // The attachment may have been deleted while its file was being read. No row is needed then,
      // since the loop doesn't find the attachment again either.
      if (!db.prepare('SELECT 1 FROM attachments WHERE id = ?').get(id)) return
      const { lastInsertRowid } = db
        .prepare('INSERT INTO document_texts (attachmentId, text) VALUES (?, ?)')
        .run(id, text)
      // Both rows must have the same rowid, because `findByWords` joins the two tables by it. The
      // transaction prevents a text without its index entry, which would never be repaired, as the
      // document would count as done.
      db.prepare('INSERT INTO document_search (rowid, title, body) VALUES (?, ?, ?)').run(
        lastInsertRowid,
        toIndexedText(filename),
        toIndexedText(text),
      )
    })
  }

  /** Searches documents that the user may download, because their text reveals their content. */
  function findByWords(user: Principal, expression: string, { where, values }: Filter, limit: number): FoundFile[] {
    // A file used in several notes gives several rows, and the check of rights drops others, so
    // twice the limit is read: 12 rows for 6 files. Fewer files than `limit` may still remain. A
    // match in the file name weighs four times as much as one in the text.
    const rows = db
      .prepare(
        `SELECT attachments.id AS attachmentId, attachments.filename, notes.id AS noteId FROM document_search
           JOIN document_texts ON document_texts.rowid = document_search.rowid
           JOIN attachments ON attachments.id = document_texts.attachmentId
           JOIN file_uses ON file_uses.attachmentId = attachments.id
           JOIN notes ON notes.id = file_uses.noteId
         WHERE document_search MATCH ? AND ${where}
         ORDER BY bm25(document_search, 4, 1) LIMIT ${limit * 2}`,
      )
      .all(expression, ...values) as FoundFile[]
    const found = new Map<string, FoundFile>()
    for (const row of rows) {
      // Rows come best first, so the first accepted row decides which note stands for the file.
      if (!found.has(row.attachmentId) && access.fileRight(user, row.attachmentId) === 'download') {
        found.set(row.attachmentId, row)
      }
    }
    return [...found.values()].slice(0, limit)
  }

  function getText(attachmentId: string): string {
    const text = db.prepare('SELECT text FROM document_texts WHERE attachmentId = ?').pluck().get(attachmentId)
    return (text as string | undefined) ?? ''
  }

  function countAttachments({ where, values }: Filter): { indexedAttachments: number; totalAttachments: number } {
    // `COUNT` of a column skips the nulls of the left join and so counts only extracted documents.
    // Unreadable ones have a row with empty text and count as indexed.
    return db
      .prepare(
        `SELECT COUNT(*) AS totalAttachments, COUNT(document_texts.rowid) AS indexedAttachments
         FROM attachments LEFT JOIN document_texts ON document_texts.attachmentId = attachments.id
         WHERE ${isDocument} AND attachments.id IN (
           SELECT attachmentId FROM file_uses JOIN notes ON notes.id = file_uses.noteId WHERE ${where})`,
      )
      .get(...values) as { indexedAttachments: number; totalAttachments: number }
  }

  function close(): void {
    // A read in progress isn't interrupted; the loop ends at its next check.
    isClosed = true
  }

  return { extractMissingTexts, findByWords, getText, countAttachments, close }
}
