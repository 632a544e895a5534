/*
 * Keeps notes in step with files from a folder on the user's computer. Both import routes describe
 * the file with `sourceOf`, prepare slow work such as conversion or text extraction, and then run
 * `importSource` in a transaction; `notify` tells clients about the result afterwards. A row in
 * `sync_sources` links a user's path to its note and remembers what the last import left there,
 * which is how a changed file is told from an edited note. The remaining routes look up known
 * files and react to deleted ones.
 */
import { createHash, randomUUID } from 'node:crypto'
import { extname } from 'node:path'
import type { FastifyRequest } from 'fastify'
import type { ContentFormat } from '@/api/records'
import type { FolderSyncImportResult } from '@/api/routes/transfer'
import { stripBlockMarkers } from '@/content/blockMarkers'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import { normalizeLineEndings } from '@/lib/normalizeLineEndings'
import { createAttachments, type ReceivedFile, resolveMimeType } from '../files/attachments'
import { readDocumentText } from '../files/documentText'
import { inheritedFilesFrom, inheritedFilesOf } from '../files/fileUses'
import { createPendingFiles } from '../files/pendingFiles'
import { HttpError, invalid, type Localize, localizerFor, toErrorResponse } from '../httpError'
import { createNodeLibrary } from '../notes/nodeLibrary'
import { maxNoteBody } from '../notes/noteFields'
import { findNote, insertNote, noteTags, type StoredNote, saveText, trashNote } from '../notes/notes'
import { indexNote, sourceTextOf } from '../notes/searchIndex'
import { addTagsByName } from '../notes/tags'
import { beginVersion } from '../notes/versions'
import { anyLength, type Input, idOf, inputOf, textOf, textsOf } from '../requests/input'
import { convertText } from '../scheduling/contentWorker'
import type { RouteFamily } from '../services'
import type { SignedInUser } from '../types'

interface SourceFile {
  sourcePathHash: string
  /**
   * Sent by the client and only compared with the value of the last import, not calculated here.
   */
  sha256: string
  /** The file name without its extension. */
  title: string
  targetNotebookId: string
  /**
   * Links a renamed file to its note when the new path isn't known yet.
   */
  existingNoteId: string | undefined
  conflictPolicy: 'protect' | 'copy' | 'overwrite'
  localize: Localize
}

/**
 * The link between one user's file and its note. `title` and `textHash` differ from the note's
 * present state once somebody has edited it.
 */
interface SyncRow {
  userId: string
  sourcePathHash: string
  noteId: string
  attachmentId: string | null
  sha256: string
  /** Title and text hash of the last import. */
  title: string
  textHash: string
}

/**
 * `attachmentId` and `sourceText` are only set for documents, whose note holds a link instead of
 * the text.
 */
interface FileText {
  content: string
  contentText: string
  contentFormat: ContentFormat
  attachmentId?: string
  sourceText?: string
}

/**
 * Carries the notes along with the answer, so they can be published once the transaction has
 * ended.
 */
interface ImportOutcome {
  answer: FolderSyncImportResult
  note: StoredNote
  conflictCopy?: StoredNote
}

/**
 * 50 × 1,048,576 = 52,428,800 bytes.
 */
const maxFileSize = 50 * 2 ** 20
/** Maximum number of characters, about five hundred pages. */
const maxTextLength = 1_000_000
const forLargeText = { bodyLimit: maxNoteBody }

export const folderSyncRoutes: RouteFamily = (app, services) => {
  const { auth, db, files, transaction, realtime } = services
  const library = createNodeLibrary(services)
  const { access } = library
  const attachments = createAttachments(services)
  const pendingFiles = createPendingFiles(services)
  const findRow = db.prepare('SELECT * FROM sync_sources WHERE userId = ? AND sourcePathHash = ?')
  const storeRow = db.prepare(
    `INSERT OR REPLACE INTO sync_sources (userId, sourcePathHash, noteId, attachmentId, sha256, title, textHash)
     VALUES (@userId, @sourcePathHash, @noteId, @attachmentId, @sha256, @title, @textHash)`,
  )
  const deleteRow = db.prepare('DELETE FROM sync_sources WHERE userId = ? AND sourcePathHash = ?')

  // The user is part of the key, so equal path hashes of two users stay separate.
  const findSyncRow = (user: SignedInUser, hash: string) => findRow.get(user.id, hash) as SyncRow | undefined

  /** Finds the row of a file. For a renamed file, the row of `existingNoteId` gets the new path. */
  function claimRow(user: SignedInUser, { sourcePathHash, existingNoteId }: SourceFile): SyncRow | undefined {
    const row = findSyncRow(user, sourcePathHash)
    // A row for the path wins over `existingNoteId`. If that note has no row either, the update
    // changes nothing, the second lookup finds nothing, and the file gets a new note.
    if (row || !existingNoteId) return row
    db.prepare('UPDATE sync_sources SET sourcePathHash = ? WHERE userId = ? AND noteId = ?').run(
      sourcePathHash,
      user.id,
      existingNoteId,
    )
    return findSyncRow(user, sourcePathHash)
  }

  /** Runs inside a transaction. `readText` is only called when the text is needed. */
  function importSource(user: SignedInUser, source: SourceFile, readText: () => FileText): ImportOutcome {
    // Rights to the target folder are checked for each import, even if the file turns out to be
    // unchanged.
    const folder = library.notebook(user, source.targetNotebookId, 'write')
    access.requireTransferEnabled(user, folder, 'import')
    const row = claimRow(user, source)
    if (!row) {
      // Takes out the fields that belong to the attachment, so that only note fields reach
      // `insertNote`.
      const { attachmentId, sourceText, ...text } = readText()
      const location = library.locationForNewNode(user, folder)
      const origin = inheritedFilesFrom(text.content, attachmentId ? [attachmentId] : [])
      const note = insertNote(library, user, { ...text, ...location, title: source.title, origin })
      // Needs the finished note, for its id and for the hash of its text.
      recordImport(user, source, note, { attachmentId, sourceText, title: source.title })
      return { note, answer: { created: true, noteId: note.id, attachmentId } }
    }
    // The note may have been moved elsewhere, so it needs its own rights check. An update leaves
    // it where it is.
    const note = library.note(user, row.noteId, 'write')
    // A title that differs from the last import was changed by hand and is kept. With 'Plans' in
    // the row and 'My plans' on the note, a file renamed to 'Plans 2.md' changes nothing.
    const isTitleEdited = note.title !== row.title
    const title = isTitleEdited || note.isLocked ? note.title : source.title
    const summary = source.localize({ en: 'Folder sync', zh: '文件夹同步' })
    // An unchanged file can only bring a new title, so `readText` isn't called.
    if (row.sha256 === source.sha256) {
      const isRenamed = saveText(library, user, note, { title }, note.version, 'edit', summary) === 'saved'
      // Without the new title in the row, the next import would take the rename for an edit by
      // hand.
      if (isRenamed) storeRow.run({ ...row, title })
      const attachmentId = row.attachmentId ?? undefined
      return { note, answer: { [isRenamed ? 'updated' : 'skipped']: true, noteId: note.id, attachmentId } }
    }
    // Comes after the branch for unchanged files, so those are skipped quietly when the note is
    // locked.
    requireUnlocked(note)
    let conflictCopy: StoredNote | undefined
    // A different hash means that the note's text was edited since the last import.
    if (fingerprint(note) !== row.textHash) {
      if (source.conflictPolicy === 'protect') {
        throw new HttpError(409, 'SYNC_CONFLICT', {
          en: 'The note was edited since the last import',
          zh: 'Sorna 笔记存在本地编辑',
        })
      }
      // Both ways keep the edited text and must come before `saveText` replaces it.
      if (source.conflictPolicy === 'copy') conflictCopy = copyNote(user, note, source)
      else beginVersion(library, note, 'edit', summary)
    }
    // For documents, this call also records the uploaded file, so it has to wait until no conflict
    // can stop the import.
    const { attachmentId, sourceText, ...text } = readText()
    const origin = inheritedFilesFrom(text.content, attachmentId ? [attachmentId] : [])
    saveText(library, user, note, { ...text, title, origin }, note.version, 'edit', summary)
    // Hashes the note, so it must follow `saveText`. A title changed by hand isn't stored: the row
    // keeps the old one, so the two still differ next time and the user's title stays.
    recordImport(user, source, note, { attachmentId, sourceText, title: isTitleEdited ? row.title : title })
    const answer = { updated: true, noteId: note.id, attachmentId, conflictCopyNoteId: conflictCopy?.id }
    return { note, conflictCopy, answer: note.isTrashed ? { ...answer, isTrashed: true } : answer }
  }

  function recordImport(
    user: SignedInUser,
    { sourcePathHash, sha256 }: SourceFile,
    note: StoredNote,
    { attachmentId = null, sourceText, title }: { attachmentId?: string | null; sourceText?: string; title: string },
  ): void {
    // Hashes the note as saved, not the file's text, so the next import compares like with like.
    const textHash = fingerprint(note)
    storeRow.run({ userId: user.id, sourcePathHash, noteId: note.id, attachmentId, sha256, title, textHash })
    if (!attachmentId) return
    // The attachment was recorded without a note, because a new note has no id until it is
    // inserted.
    db.prepare('UPDATE attachments SET noteId = ? WHERE id = ?').run(note.id, attachmentId)
    storeSourceText(note, attachmentId, sourceText ?? '')
  }

  function storeSourceText(note: StoredNote, attachmentId: string, text: string): void {
    const sql = 'INSERT OR REPLACE INTO note_source_texts (noteId, attachmentId, text) VALUES (?, ?, ?)'
    db.prepare(sql).run(note.id, attachmentId, text)
    // `indexNote` only gets the database and the note, so the text must be stored before this
    // call.
    indexNote(db, note)
  }

  /** Copies a note into its own folder, or into the target folder if the user can't write there. */
  function copyNote(user: SignedInUser, note: StoredNote, { targetNotebookId, localize }: SourceFile): StoredNote {
    const { userId, workspaceId, treeParent, content, contentText, contentFormat, isTrashed } = note
    const sameFolder = { userId, workspaceId, parent: treeParent }
    // Asks without throwing, since a user may have rights to the note but not to the folder around
    // it.
    const canWriteSameFolder = access.may(user, 'write', { ...sameFolder, node: treeParent })
    const copy = insertNote(library, user, {
      ...(canWriteSameFolder
        ? sameFolder
        : library.locationForNewNode(user, library.notebook(user, targetNotebookId, 'write'))),
      title: note.title + localize({ en: ' (conflict copy)', zh: '（冲突副本）' }),
      content,
      contentText,
      contentFormat,
      isTrashed,
      origin: inheritedFilesOf(db, note),
    })
    addTagsByName(db, copy, copy.id, noteTags(db, note.id))
    // Carries the document's text over, so that the copy can be found by it like the original.
    const source = sourceTextOf(db, note.id)
    if (source) storeSourceText(copy, source.attachmentId, source.text)
    return copy
  }

  // Call it only after the transaction, or clients could hear of changes that were rolled back. An
  // update is published as a change and as a list item, a new note only as a list item, and a
  // skipped file not at all.
  function notify(user: SignedInUser, { answer, note, conflictCopy }: ImportOutcome): FolderSyncImportResult {
    if (answer.updated) realtime.publishNoteUpdated(note, user)
    if (!answer.skipped) library.publishListItem(user, note)
    if (conflictCopy) library.publishListItem(user, conflictCopy)
    return answer
  }

  app.post('/folder-sync/import-file', forLargeText, async (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const source = sourceOf(input, request)
    const isHtml = /^\.html?$/i.test(extname(textOf(input, 'filename') ?? ''))
    const content = normalizeLineEndings((textOf(input, 'contentText', anyLength) ?? '').replace(/^\ufeff/, ''))
    // An early look that saves the conversion of unchanged files. `importSource` makes the real
    // decision inside the transaction.
    const isUnchanged = findSyncRow(user, source.sourcePathHash)?.sha256 === source.sha256
    // Conversion is asynchronous while `readText` must answer at once, so it is done beforehand.
    const plainText =
      isHtml && !isUnchanged ? (await convertText({ text: content, from: 'html', to: 'markdown' })).contentText : ''
    function readText(): FileText {
      return isHtml
        ? { content, contentText: plainText, contentFormat: 'html' }
        : { content, contentText: markdownToPlainText(content), contentFormat: 'markdown' }
    }
    return notify(
      user,
      transaction(() => importSource(user, source, readText)),
    )
  })

  app.post('/folder-sync/import-attachment', async (request): Promise<FolderSyncImportResult> => {
    const user = auth.requireUser(request)
    // Fields can arrive after the file, so they are collected first and checked when the loop has
    // ended.
    const fields: Input = {}
    const id = randomUUID()
    let received: ReceivedFile | undefined
    let isRecorded = false
    // Registered before the first byte is stored, so an interrupted upload is still known as
    // pending.
    pendingFiles.register([id])
    try {
      for await (const part of request.parts({ limits: { fileSize: maxFileSize, files: 1, fields: 10 } })) {
        if (part.type === 'field') {
          fields[part.fieldname] = part.value
          continue
        }
        // Browsers send a quotation mark in a form's file name as %22, so 'a%22b.pdf' becomes
        // 'a"b.pdf'.
        const filename = part.filename?.replace(/%22/g, '"') || 'file'
        received = await attachments.receiveContent(part.file, {
          id,
          filename,
          mimeType: resolveMimeType(part.mimetype, filename),
        })
        // Only known once the stream has been read to its end, hence the check after
        // `receiveContent`.
        if (part.file.truncated) {
          throw new HttpError(413, 'TOO_LARGE', {
            en: 'This file is too large (max 50 MB).',
            zh: '文件过大 (max 50 MB)',
          })
        }
      }
      if (!received) throw invalid('The file is missing.', '缺少文件')
      const file = received
      const source = sourceOf(fields, request)
      const isUnchanged = findSyncRow(user, source.sourcePathHash)?.sha256 === source.sha256
      // Extraction is slow and asynchronous, so it runs before the transaction, and only if the
      // client asked for it and the file changed.
      const { sourceText, extractionError } =
        fields.extractText === '1' && !isUnchanged
          ? await textOfFile(file, request)
          : { sourceText: '', extractionError: undefined }
      // Called by `importSource` only when the upload is needed. `isRecorded` tells the code after
      // the transaction whether that happened.
      function readText(): FileText {
        file.storeRecord(user, { workspaceId: findWorkspace(source.targetNotebookId) })
        pendingFiles.confirm([id])
        isRecorded = true
        // Escapes characters that could end the link text early: 'a[1].pdf' becomes 'a\[1\].pdf'.
        const name = file.filename.replace(/[\\[\]|]/g, '\\$&')
        const content = `[📎 ${name}](/api/attachments/${id})\n`
        const contentText = markdownToPlainText(content)
        return { content, contentText, contentFormat: 'markdown', attachmentId: id, sourceText }
      }
      const imported = transaction(() => importSource(user, source, readText))
      // The file was unchanged, so the note keeps its earlier attachment and the new upload is
      // dropped.
      if (!isRecorded) await pendingFiles.discard([id])
      return { ...notify(user, imported), extractionError }
    } catch (error) {
      // Covers failures at each stage, from an upload that is too large to a conflict found in the
      // transaction.
      await pendingFiles.discard([id])
      throw error
    }
  })

  function findWorkspace(notebookId: string): string | null {
    // `importSource` has checked the folder before `readText` asks for its workspace.
    return db.prepare('SELECT workspaceId FROM notebooks WHERE id = ?').pluck().get(notebookId) as string | null
  }

  /** Reads the text of a document. Documents without text, such as scans, aren't an error. */
  async function textOfFile({ id, filename }: { id: string; filename: string }, request: FastifyRequest) {
    try {
      const text = await readDocumentText(await files.localPath(id), filename)
      return { sourceText: text.slice(0, maxTextLength) }
    } catch (error) {
      // The error becomes part of the answer, so a damaged document still gets its note and only
      // lacks searchable text.
      return { sourceText: '', extractionError: toErrorResponse(error as HttpError, request).error }
    }
  }

  app.post('/folder-sync/check-dedup', { config: { skipsIdempotency: true } }, (request) => {
    const user = auth.requireUser(request)
    const sourcePathHashes = textsOf(inputOf(request.body), 'sourcePathHashes')
    if (!sourcePathHashes) throw invalid('The list of files is missing.', '缺少文件列表')
    // The hashes go in as one JSON value, so the statement needs no placeholder for each of them.
    const rows = db
      .prepare(
        `SELECT sourcePathHash, noteId, sha256 FROM sync_sources
         WHERE userId = ? AND sourcePathHash IN (SELECT value FROM json_each(?))`,
      )
      .all(user.id, JSON.stringify(sourcePathHashes)) as SyncRow[]
    // Hashes without a row are left out, which tells the client that these files are new.
    return {
      existing: Object.fromEntries(
        rows.map(({ sourcePathHash, noteId, sha256 }) => [sourcePathHash, { noteId, sha256 }]),
      ),
    }
  })

  /** Applies the user's policy after a file was deleted. Files without a note are ignored. */
  app.post('/folder-sync/source-deleted', (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const policy = textOf(input, 'policy')
    if (policy !== 'keep' && policy !== 'trash' && policy !== 'detach') {
      throw invalid('Unknown way to treat deleted files.', '未知的删除策略')
    }
    const row = findSyncRow(user, textOf(input, 'sourcePathHash') ?? '')
    // 'keep' also keeps the row, so a file that comes back continues with the same note.
    if (!row || policy === 'keep') return { success: true }
    const trashed = transaction(() => {
      // Only 'trash' changes the note and needs the right to maintain it. 'detach' just removes
      // the user's own row.
      const note = policy === 'trash' ? library.note(user, row.noteId, 'maintain') : undefined
      // Checked before the row is deleted, so a refused request leaves the link intact. A note
      // already in the trash may be locked, as nothing happens to it.
      if (note && !note.isTrashed) requireUnlocked(note)
      deleteRow.run(user.id, row.sourcePathHash)
      if (!note || note.isTrashed) return undefined
      trashNote(db, note.id)
      // Reads the note again, so that the published state includes the trashing.
      return findNote(db, note.id)
    })
    if (trashed) {
      realtime.publishNoteDeleted(trashed, user, true)
      library.publishListItem(user, trashed)
    }
    return { success: true }
  })
}

function requireUnlocked({ isLocked }: StoredNote): void {
  if (!isLocked) return
  throw new HttpError(409, 'NOTE_LOCKED', {
    en: 'This note is locked, so it stays as it is.',
    zh: '笔记已锁定，保持不变',
  })
}

function sourceOf(input: Input, request: FastifyRequest): SourceFile {
  const sourcePathHash = textOf(input, 'sourcePathHash')
  const sha256 = textOf(input, 'sha256')
  const targetNotebookId = idOf(input, 'targetNotebookId')
  const filename = textOf(input, 'filename')?.trim()
  if (!sourcePathHash || !sha256 || !targetNotebookId || !filename) {
    throw invalid('The file does not say where it comes from and where it goes.', '缺少源文件或目标笔记本信息')
  }
  const policy = textOf(input, 'conflictPolicy')
  // Only the last extension is removed: 'Plan.v2.md' gives 'Plan.v2', and '.env' stays whole
  // because a character must precede the dot. A missing or unknown policy becomes 'protect', which
  // never replaces edited text.
  return {
    sourcePathHash,
    sha256,
    targetNotebookId,
    title: filename.replace(/(?<=.)\.[^.]*$/, ''),
    existingNoteId: idOf(input, 'existingNoteId'),
    conflictPolicy: policy === 'copy' || policy === 'overwrite' ? policy : 'protect',
    localize: localizerFor(request),
  }
}

/** Hash of a note's text, without block markers and trailing blank lines, which editors add. */
function fingerprint({ content, contentFormat }: Pick<StoredNote, 'content' | 'contentFormat'>): string {
  // '# Plan\n\nOne\n' and the same text with a block marker and no final line break give one hash.
  // HTML is compared exactly, and the format is hashed too, so a change of format counts as an
  // edit.
  const text = contentFormat === 'markdown' ? stripBlockMarkers(content).trimEnd() : content
  return createHash('sha256').update(`${contentFormat}\n${text}`).digest('base64')
}
