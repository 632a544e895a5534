import { createHash, randomUUID } from 'node:crypto'
import { extname } from 'node:path'
import type { FastifyRequest } from 'fastify'
import type { ContentFormat } from '@/api/records'
import type { FolderSyncImportResult } from '@/api/routes/transfer'
import { stripBlockMarkers } from '@/content/blockMarkers'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import { normalizeLineEndings } from '@/lib/normalizeLineEndings'
import { createAttachments, type ReceivedFile, resolveMimeType } from '../files/attachments'
import { documentText } from '../files/documentText'
import { inheritedFilesFrom, inheritedFilesOf } from '../files/fileUses'
import { createPendingFiles } from '../files/pendingFiles'
import { errorAnswer, HttpError, invalid, type Localize, localizerFor } from '../httpError'
import { createLibrary } from '../notes/library'
import { maxNoteBody } from '../notes/noteFields'
import { findNote, insertNote, noteTags, type StoredNote, saveText, trashNote } from '../notes/notes'
import { indexNote, sourceTextOf } from '../notes/searchIndex'
import { addTagsByName } from '../notes/tags'
import { beginVersion } from '../notes/versions'
import { anyLength, type Input, idOf, inputOf, textOf, textsOf } from '../requests/input'
import { convertText } from '../scheduling/contentWorker'
import type { RouteFamily } from '../services'
import type { SignedInUser } from '../types'

interface Source {
  sourcePathHash: string
  sha256: string
  /** The file name without its extension. */
  title: string
  targetNotebookId: string
  existingNoteId: string | undefined
  policy: 'protect' | 'copy' | 'overwrite'
  localize: Localize
}

interface StoredSync {
  userId: string
  sourcePathHash: string
  noteId: string
  attachmentId: string | null
  sha256: string
  /** Title and text hash of the last import. */
  title: string
  textHash: string
}

interface FileText {
  content: string
  contentText: string
  contentFormat: ContentFormat
  attachmentId?: string
  sourceText?: string
}

interface Imported {
  answer: FolderSyncImportResult
  note: StoredNote
  copy?: StoredNote
}

const maxFileSize = 50 * 2 ** 20
/** Maximum number of characters, about five hundred pages. */
const maxTextLength = 1_000_000
const forLargeText = { bodyLimit: maxNoteBody }

export const folderSyncRoutes: RouteFamily = (app, services) => {
  const { auth, db, files, transaction, realtime } = services
  const library = createLibrary(services)
  const { access } = library
  const attachments = createAttachments(services)
  const pendingFiles = createPendingFiles(services)
  const findRow = db.prepare('SELECT * FROM sync_sources WHERE userId = ? AND sourcePathHash = ?')
  const storeRow = db.prepare(
    `INSERT OR REPLACE INTO sync_sources (userId, sourcePathHash, noteId, attachmentId, sha256, title, textHash)
     VALUES (@userId, @sourcePathHash, @noteId, @attachmentId, @sha256, @title, @textHash)`,
  )
  const dropRow = db.prepare('DELETE FROM sync_sources WHERE userId = ? AND sourcePathHash = ?')

  const rowOf = (user: SignedInUser, hash: string) => findRow.get(user.id, hash) as StoredSync | undefined

  /** Finds the row of a file. For a renamed file, the row of `existingNoteId` gets the new path. */
  function claimRow(user: SignedInUser, { sourcePathHash, existingNoteId }: Source): StoredSync | undefined {
    const row = rowOf(user, sourcePathHash)
    if (row || !existingNoteId) return row
    db.prepare('UPDATE sync_sources SET sourcePathHash = ? WHERE userId = ? AND noteId = ?').run(
      sourcePathHash,
      user.id,
      existingNoteId,
    )
    return rowOf(user, sourcePathHash)
  }

  /** Runs inside a transaction. `read` is only called when the text is needed. */
  function importSource(user: SignedInUser, source: Source, read: () => FileText): Imported {
    const folder = library.notebook(user, source.targetNotebookId, 'write')
    access.requireTransfer(user, folder, 'import')
    const row = claimRow(user, source)
    if (!row) {
      const { attachmentId, sourceText, ...text } = read()
      const place = library.placeFor(user, folder)
      const origin = inheritedFilesFrom(text.content, attachmentId ? [attachmentId] : [])
      const note = insertNote(library, user, { ...text, ...place, title: source.title, origin })
      remember(user, source, note, { attachmentId, sourceText, title: source.title })
      return { note, answer: { created: true, noteId: note.id, attachmentId } }
    }
    const note = library.note(user, row.noteId, 'write')
    const isOwnTitle = note.title !== row.title
    const title = isOwnTitle || note.isLocked ? note.title : source.title
    const summary = source.localize({ en: 'Folder sync', zh: '文件夹同步' })
    if (row.sha256 === source.sha256) {
      const isRenamed = saveText(library, user, note, { title }, note.version, 'edit', summary) === 'saved'
      if (isRenamed) storeRow.run({ ...row, title })
      const attachmentId = row.attachmentId ?? undefined
      return { note, answer: { [isRenamed ? 'updated' : 'skipped']: true, noteId: note.id, attachmentId } }
    }
    requireUnlocked(note)
    let copy: StoredNote | undefined
    if (fingerprint(note) !== row.textHash) {
      if (source.policy === 'protect') {
        throw new HttpError(409, 'SYNC_CONFLICT', {
          en: 'The note was edited since the last import',
          zh: 'Sorna 笔记存在本地编辑',
        })
      }
      if (source.policy === 'copy') copy = copyNote(user, note, source)
      else beginVersion(library, note, 'edit', summary)
    }
    const { attachmentId, sourceText, ...text } = read()
    const origin = inheritedFilesFrom(text.content, attachmentId ? [attachmentId] : [])
    saveText(library, user, note, { ...text, title, origin }, note.version, 'edit', summary)
    remember(user, source, note, { attachmentId, sourceText, title: isOwnTitle ? row.title : title })
    const answer = { updated: true, noteId: note.id, attachmentId, conflictCopyNoteId: copy?.id }
    return { note, copy, answer: note.isTrashed ? { ...answer, isTrashed: true } : answer }
  }

  function remember(
    user: SignedInUser,
    { sourcePathHash, sha256 }: Source,
    note: StoredNote,
    { attachmentId = null, sourceText, title }: { attachmentId?: string | null; sourceText?: string; title: string },
  ): void {
    const textHash = fingerprint(note)
    storeRow.run({ userId: user.id, sourcePathHash, noteId: note.id, attachmentId, sha256, title, textHash })
    if (!attachmentId) return
    db.prepare('UPDATE attachments SET noteId = ? WHERE id = ?').run(note.id, attachmentId)
    keepSourceText(note, attachmentId, sourceText ?? '')
  }

  function keepSourceText(note: StoredNote, attachmentId: string, text: string): void {
    const store = 'INSERT OR REPLACE INTO note_source_texts (noteId, attachmentId, text) VALUES (?, ?, ?)'
    db.prepare(store).run(note.id, attachmentId, text)
    indexNote(db, note)
  }

  /** Copies a note into its own folder, or into the target folder if the user can't write there. */
  function copyNote(user: SignedInUser, note: StoredNote, { targetNotebookId, localize }: Source): StoredNote {
    const { userId, workspaceId, treeParent, content, contentText, contentFormat, isTrashed } = note
    const beside = { userId, workspaceId, parent: treeParent }
    const mayBeBeside = access.may(user, 'write', { ...beside, node: treeParent })
    const copy = insertNote(library, user, {
      ...(mayBeBeside ? beside : library.placeFor(user, library.notebook(user, targetNotebookId, 'write'))),
      title: note.title + localize({ en: ' (conflict copy)', zh: '（冲突副本）' }),
      content,
      contentText,
      contentFormat,
      isTrashed,
      origin: inheritedFilesOf(db, note),
    })
    addTagsByName(db, copy, copy.id, noteTags(db, note.id))
    const source = sourceTextOf(db, note.id)
    if (source) keepSourceText(copy, source.attachmentId, source.text)
    return copy
  }

  function notify(user: SignedInUser, { answer, note, copy }: Imported): FolderSyncImportResult {
    if (answer.updated) realtime.publishNoteUpdated(note, user)
    if (!answer.skipped) library.tellListed(user, note)
    if (copy) library.tellListed(user, copy)
    return answer
  }

  app.post('/folder-sync/import-file', forLargeText, async (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const source = sourceOf(input, request)
    const isHtml = /^\.html?$/i.test(extname(textOf(input, 'filename') ?? ''))
    const content = normalizeLineEndings((textOf(input, 'contentText', anyLength) ?? '').replace(/^\ufeff/, ''))
    const isKnown = rowOf(user, source.sourcePathHash)?.sha256 === source.sha256
    const plainText =
      isHtml && !isKnown ? (await convertText({ text: content, from: 'html', to: 'markdown' })).contentText : ''
    function read(): FileText {
      return isHtml
        ? { content, contentText: plainText, contentFormat: 'html' }
        : { content, contentText: markdownToPlainText(content), contentFormat: 'markdown' }
    }
    return notify(
      user,
      transaction(() => importSource(user, source, read)),
    )
  })

  app.post('/folder-sync/import-attachment', async (request): Promise<FolderSyncImportResult> => {
    const user = auth.requireUser(request)
    const fields: Input = {}
    const id = randomUUID()
    let arrived: ReceivedFile | undefined
    let isKept = false
    pendingFiles.register([id])
    try {
      for await (const part of request.parts({ limits: { fileSize: maxFileSize, files: 1, fields: 10 } })) {
        if (part.type === 'field') {
          fields[part.fieldname] = part.value
          continue
        }
        const filename = part.filename?.replace(/%22/g, '"') || 'file'
        arrived = await attachments.arrive(part.file, {
          id,
          filename,
          mimeType: resolveMimeType(part.mimetype, filename),
        })
        if (part.file.truncated) {
          throw new HttpError(413, 'TOO_LARGE', {
            en: 'This file is too large (max 50 MB).',
            zh: '文件过大 (max 50 MB)',
          })
        }
      }
      if (!arrived) throw invalid('The file is missing.', '缺少文件')
      const file = arrived
      const source = sourceOf(fields, request)
      const isKnown = rowOf(user, source.sourcePathHash)?.sha256 === source.sha256
      const { sourceText, extractionError } =
        fields.extractText === '1' && !isKnown
          ? await textOfFile(file, request)
          : { sourceText: '', extractionError: undefined }
      function read(): FileText {
        file.record(user, { workspaceId: findWorkspace(source.targetNotebookId) })
        pendingFiles.confirm([id])
        isKept = true
        const name = file.filename.replace(/[\\[\]|]/g, '\\$&')
        const content = `[📎 ${name}](/api/attachments/${id})\n`
        const contentText = markdownToPlainText(content)
        return { content, contentText, contentFormat: 'markdown', attachmentId: id, sourceText }
      }
      const imported = transaction(() => importSource(user, source, read))
      if (!isKept) await pendingFiles.discard([id])
      return { ...notify(user, imported), extractionError }
    } catch (error) {
      await pendingFiles.discard([id])
      throw error
    }
  })

  function findWorkspace(notebookId: string): string | null {
    return db.prepare('SELECT workspaceId FROM notebooks WHERE id = ?').pluck().get(notebookId) as string | null
  }

  /** Reads the text of a document. Documents without text, such as scans, aren't an error. */
  async function textOfFile({ id, filename }: { id: string; filename: string }, request: FastifyRequest) {
    try {
      const text = await documentText(await files.localPath(id), filename)
      return { sourceText: text.slice(0, maxTextLength) }
    } catch (error) {
      return { sourceText: '', extractionError: errorAnswer(error as HttpError, request).error }
    }
  }

  app.post('/folder-sync/check-dedup', { config: { runsAgain: true } }, (request) => {
    const user = auth.requireUser(request)
    const sourcePathHashes = textsOf(inputOf(request.body), 'sourcePathHashes')
    if (!sourcePathHashes) throw invalid('The list of files is missing.', '缺少文件列表')
    const rows = db
      .prepare(
        `SELECT sourcePathHash, noteId, sha256 FROM sync_sources
         WHERE userId = ? AND sourcePathHash IN (SELECT value FROM json_each(?))`,
      )
      .all(user.id, JSON.stringify(sourcePathHashes)) as StoredSync[]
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
    const row = rowOf(user, textOf(input, 'sourcePathHash') ?? '')
    if (!row || policy === 'keep') return { success: true }
    const trashed = transaction(() => {
      const note = policy === 'trash' ? library.note(user, row.noteId, 'maintain') : undefined
      if (note && !note.isTrashed) requireUnlocked(note)
      dropRow.run(user.id, row.sourcePathHash)
      if (!note || note.isTrashed) return undefined
      trashNote(db, note.id)
      return findNote(db, note.id)
    })
    if (trashed) {
      realtime.publishNoteDeleted(trashed, user, true)
      library.tellListed(user, trashed)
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

function sourceOf(input: Input, request: FastifyRequest): Source {
  const sourcePathHash = textOf(input, 'sourcePathHash')
  const sha256 = textOf(input, 'sha256')
  const targetNotebookId = idOf(input, 'targetNotebookId')
  const filename = textOf(input, 'filename')?.trim()
  if (!sourcePathHash || !sha256 || !targetNotebookId || !filename) {
    throw invalid('The file does not say where it comes from and where it goes.', '缺少源文件或目标笔记本信息')
  }
  const policy = textOf(input, 'conflictPolicy')
  return {
    sourcePathHash,
    sha256,
    targetNotebookId,
    title: filename.replace(/(?<=.)\.[^.]*$/, ''),
    existingNoteId: idOf(input, 'existingNoteId'),
    policy: policy === 'copy' || policy === 'overwrite' ? policy : 'protect',
    localize: localizerFor(request),
  }
}

/** Hash of a note's text, without block markers and trailing blank lines, which editors add. */
function fingerprint({ content, contentFormat }: Pick<StoredNote, 'content' | 'contentFormat'>): string {
  const text = contentFormat === 'markdown' ? stripBlockMarkers(content).trimEnd() : content
  return createHash('sha256').update(`${contentFormat}\n${text}`).digest('base64')
}
