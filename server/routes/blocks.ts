/*
 * Lets clients work with single blocks of a note: list them, resolve links to them, follow links
 * in both directions, give them a marker and patch them. Reading routes fetch the note with the
 * caller's rights, and those that query links in the database flush the open documents first.
 * Writing routes save inside a transaction and tell other clients only after it has succeeded.
 * Patches of long notes are calculated before the transaction, and their answers are stored so
 * that a retry gets the same one.
 */
import type { FastifyRequest } from 'fastify'
import type { ContentFormat } from '@/api/records'
import type { NoteBlock, NoteLinkResolution } from '@/api/routes/blocks'
import { withDerivedIds } from '@/content/derivedIds'
import { applyMarkdownBlockPatch, MarkdownBlockError, type MarkdownBlockPatchOperation } from '@/content/markdownBlocks'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import { addBlockMarker, listLinkableBlocks, listMarkdownBlocks, listRichTextBlocks } from '@/content/noteBlocks'
import { parseNoteLink } from '@/content/noteLink'
import { applyRichTextPatch, RichTextPatchError } from '@/content/richTextPatch'
import { analyzeTiptapDoc } from '@/editor/analysis/documentAnalysis'
import { HttpError, invalid, notFound } from '../httpError'
import { findNotebook } from '../notes/folders'
import { linkLabel, listBacklinks, listLinkedBlocks, maxBacklinks, readerOf, readGraph } from '../notes/links'
import { isLongNote, parseThenSave } from '../notes/longTexts'
import { refuseIfMovedAway } from '../notes/movedNotes'
import { createNodeLibrary } from '../notes/nodeLibrary'
import { type StoredNote, saveText } from '../notes/notes'
import { clientFolderId } from '../notes/tree'
import { countOf, type Input, inputOf, listOf, numberOf, textOf } from '../requests/input'
import { parseStoredJson } from '../requests/json'
import { forReading, forWriting, type RouteFamily } from '../services'
import type { SignedInUser } from '../types'

interface OneNote {
  Params: { noteId: string }
}

/**
 * Both fields change together: contentText is derived from content, so saving one alone would
 * leave the excerpt out of step with the note.
 */
type PatchedText = Pick<StoredNote, 'content' | 'contentText'>

/** The result of a patch, calculated before the transaction from this version of the note. */
interface PreparedPatch {
  /**
   * The text may be used only while the note still has this version.
   */
  version: number
  text: PatchedText
}

/** Answers kept per note to recognize retries, which follow within a minute. */
const maxStoredAnswers = 5
/**
 * In milliseconds, as it is subtracted from Date.now().
 */
const storedAnswerLifetime = 10 * 60_000

export const blockRoutes: RouteFamily = (app, services) => {
  const { access, auth, db, transaction, realtime } = services
  const library = createNodeLibrary(services)

  /** Notes in locked folders are answered with 404, like in the search. */
  function unlockedNote(request: FastifyRequest, noteId: string): StoredNote {
    // The note is fetched with the reader's rights first, then its folder is checked. A note
    // outside any folder can't be hidden this way.
    const { user, locked } = readerOf(services, request)
    const note = library.note(user, noteId, 'read')
    if (note.notebookId && locked.has(note.notebookId)) throw notFound()
    return note
  }

  app.get<OneNote & { Querystring: { limit?: string } }>('/blocks/note/:noteId', forReading, (request) => {
    const user = auth.requireUser(request)
    const note = unlockedNote(request, request.params.noteId)
    // Only someone who could add a marker is offered blocks for which one may still have to be
    // added. Locked notes, other formats and users without write access get the blocks as blocksOf
    // finds them.
    const canAddMarkers =
      note.contentFormat === 'markdown' && !note.isLocked && access.forFeature('notes').may(user, 'write', note)
    const label = linkLabel(request)
    const limit = countOf(request.query.limit, 500)
    return {
      blocks: canAddMarkers
        ? listLinkableBlocks(note.content, note.id, limit, label)
        : blocksOf(note, label).slice(0, limit),
    }
  })

  app.get<OneNote>('/blocks/note/:noteId/linked', forReading, (request) => {
    const { id } = library.note(auth.requireUser(request), request.params.noteId, 'read')
    // Must precede the query, which reads the database and would otherwise miss changes still
    // pending in open documents.
    library.documents.flush()
    return { blockIds: listLinkedBlocks(db, id) }
  })

  app.get<{ Querystring: { link?: string } }>('/blocks/resolve', forReading, (request): NoteLinkResolution => {
    const user = auth.requireUser(request)
    const target = parseNoteLink(request.query.link ?? '')
    if (!target) throw invalid('This is not a link to a note.', '这不是笔记链接')
    const note = unlockedNote(request, target.noteId)
    // A link into the trash is answered like a link to a note that doesn't exist.
    if (note.isTrashed) throw notFound()
    const folder = findNotebook(db, note.notebookId ?? '')
    // block is null if the link names none or the block is gone. The note is still returned, so
    // the link remains usable.
    return {
      note: {
        id: note.id,
        title: note.title,
        // The folder name is hidden from users who may only read this note.
        notebookName: folder && access.may(user, 'read', folder) ? folder.name : undefined,
        excerpt: note.contentText.slice(0, 300),
      },
      block:
        (target.blockId && blocksOf(note, linkLabel(request)).find(({ blockId }) => blockId === target.blockId)) ||
        null,
      redirect: { redirected: false },
    }
  })

  app.get<{ Params: { noteId: string; blockId: string } }>('/blocks/:noteId/:blockId', forReading, (request) => {
    const note = unlockedNote(request, request.params.noteId)
    // Damaged rich text has no blocks, so it ends in the same 404 as an unknown id.
    const block = blocksOf(note, linkLabel(request)).find(({ blockId }) => blockId === request.params.blockId)
    if (!block) throw notFound()
    return block
  })

  app.get<{ Params: { noteId: string; blockId: string } }>(
    '/blocks/:noteId/:blockId/backlinks',
    forReading,
    (request) => {
      const reader = readerOf(services, request)
      // Fetched for the access check and the id: whoever may not read the note must not learn what
      // links to it.
      const { id: noteId } = library.note(reader.user, request.params.noteId, 'read')
      const target = { noteId, blockId: request.params.blockId }
      library.documents.flush()
      return { backlinks: listBacklinks(db, access, reader, target, maxBacklinks) }
    },
  )

  /** Adding a block marker isn't an edit, so the note keeps its date. */
  app.post<{ Params: { noteId: string; blockId: string } }>(
    '/blocks/:noteId/:blockId/anchor',
    { config: { scope: 'notes:write', skipsIdempotency: true } },
    (request) => {
      const user = auth.requireUser(request)
      const { note, isNew } = transaction(() => {
        const note = library.note(user, request.params.noteId, 'write')
        // A note that can't take a marker is answered like a missing block, with 404.
        const isEditable = note.contentFormat === 'markdown' && !note.isLocked && !note.isTrashed
        const content = isEditable ? addBlockMarker(note.content, note.id, request.params.blockId) : null
        if (content === null) throw notFound()
        const fields = { content, updatedAt: note.updatedAt }
        // If the save changed nothing, the note is returned without notifying anyone.
        return { note, isNew: saveText(services, user, note, fields, note.version) === 'saved' }
      })
      // Outside the transaction, so other clients never hear of a change that was rolled back.
      if (isNew) {
        realtime.publishNoteUpdated(note, user)
        library.publishListItem(user, note)
      }
      return library.toResponse(user, note)
    },
  )

  app.get<{ Querystring: { noteId?: string } }>('/blocks/graph', forReading, (request) => {
    const reader = readerOf(services, request)
    const { noteId } = request.query
    // The result isn't needed. The call throws if the user may not read the note around which the
    // graph is drawn.
    if (noteId) library.note(reader.user, noteId, 'read')
    library.documents.flush()
    return readGraph(db, access, reader, noteId)
  })

  app.post<OneNote>('/blocks/:noteId/patch', forWriting, (request) => {
    const user = auth.requireUser(request)
    const { noteId } = request.params
    const input = inputOf(request.body)
    const label = linkLabel(request)
    // Saves and then publishes, with or without a prepared text. For a repeated operation isNew is
    // false, so other clients aren't notified twice.
    function save(prepared?: PreparedPatch) {
      const { note, answer, isNew } = transaction(() => patchNote(user, noteId, input, label, prepared))
      if (isNew) {
        realtime.publishNoteUpdated(note, user)
        library.publishListItem(user, note)
      }
      return answer
    }
    // Short notes are patched inside the transaction. For long ones the slow calculation is done
    // first, so it doesn't hold up the database.
    if (!isLongNote(db, noteId)) return save()
    const before = library.note(user, noteId, 'write')
    // Otherwise the patch is rejected or was already applied.
    if (numberOf(input, 'expectedNoteVersion') !== before.version) return save()
    const text = patchText(before, input, label)
    // The note may change before save runs, so the version goes along and patchNote compares it.
    return parseThenSave(services, user, before, text, () => save({ version: before.version, text }))
  })

  /** Applies a patch. A repeated operation gets the same answer and isn't applied twice. */
  function patchNote(user: SignedInUser, noteId: string, input: Input, linkLabel?: string, prepared?: PreparedPatch) {
    // Write access is checked before the stored answer is looked up, so someone who has lost it no
    // longer gets the note's text through a retry.
    const note = library.note(user, noteId, 'write')
    const operationId = textOf(input, 'operationId')
    if (!operationId || operationId.length > 100) throw patchRefusal('INVALID_BLOCK_PATCH')
    // Operation ids are only unique within a note.
    const operationKey = `${noteId} ${operationId}`
    // Must come before the version check. A retry still carries the old expectedNoteVersion and
    // would be refused as a conflict, although its patch was applied.
    const earlier = db.prepare('SELECT answer FROM block_patches WHERE operationId = ?').pluck().get(operationKey) as
      | string
      | undefined
    if (earlier) return { note, answer: parseStoredJson<object>(earlier), isNew: false }
    // Suppose the patch was prepared for version 7 and the note is now at 8: the prepared text is
    // dropped, and patchText refuses the expected version 7 with a 409 that names 8.
    const text = prepared?.version === note.version ? prepared.text : patchText(note, input, linkLabel)
    saveText(services, user, note, text, note.version)
    // Has to run in the same transaction as the save, so that a refusal undoes it.
    refuseIfMovedAway(db, noteId)
    // Taken from the note after saving, so the answer describes the saved state.
    const { title, content, contentText, contentFormat, version, updatedAt } = note
    const notebookId = clientFolderId(note)
    const answer = { title, content, contentText, contentFormat, notebookId, version, updatedAt }
    const now = Date.now()
    // Stored in the transaction of the save: there is no applied patch without an answer, and no
    // answer for a patch that was rolled back.
    db.prepare('INSERT INTO block_patches (operationId, noteId, version, answer, storedAt) VALUES (?, ?, ?, ?, ?)').run(
      operationKey,
      noteId,
      version,
      JSON.stringify(answer),
      now,
    )
    // At version 12 this deletes the answers up to 7 and keeps 8 to 12. Other edits raise the
    // version too, so fewer than five may remain.
    db.prepare('DELETE FROM block_patches WHERE noteId = ? AND version <= ?').run(noteId, version - maxStoredAnswers)
    // Not limited to this note, so answers of notes that are no longer patched disappear as well.
    db.prepare('DELETE FROM block_patches WHERE storedAt < ?').run(now - storedAnswerLifetime)
    return { note, answer, isNew: true }
  }
}

/**
 * Checks the format, then the version, then the number of operations, and reports the first
 * problem. A missing expectedNoteVersion counts as a conflict.
 */
function patchText({ contentFormat, content, version }: StoredNote, input: Input, linkLabel?: string): PatchedText {
  const patch = patchers[contentFormat]
  if (!patch) throw patchRefusal('BLOCK_FORMAT_UNSUPPORTED')
  if (numberOf(input, 'expectedNoteVersion') !== version) {
    throw patchRefusal('VERSION_CONFLICT', 409, { currentVersion: version })
  }
  const operations = listOf(input, 'operations')
  if (operations.length < 1 || operations.length > 100) throw patchRefusal('INVALID_BLOCK_PATCH')
  return runPatch(() => patch(content, operations, linkLabel))
}

/** Patch functions by format. They return the text after all operations, and throw if one of them doesn't apply. */
const patchers: Partial<
  Record<ContentFormat, (content: string, operations: readonly unknown[], linkLabel?: string) => PatchedText>
> = {
  markdown(stored, operations, linkLabel) {
    const { content } = applyMarkdownBlockPatch(stored, operations as MarkdownBlockPatchOperation[])
    // The label is used for the plain text only and never gets into the stored content.
    return { content, contentText: markdownToPlainText(content, linkLabel) }
  },
  'tiptap-json'(stored, operations) {
    // The patched document is analyzed as an object, which saves parsing the new JSON again.
    const document = applyRichTextPatch(stored, operations)
    return { content: JSON.stringify(document), contentText: analyzeTiptapDoc(document).plainText }
  },
}

/**
 * The messages of the two patch errors are sent to the client as error codes, so they must stay
 * short identifiers. Other errors pass through unchanged.
 */
function runPatch(patch: () => PatchedText): PatchedText {
  try {
    return patch()
  } catch (error) {
    if (error instanceof MarkdownBlockError || error instanceof RichTextPatchError) throw patchRefusal(error.message)
    throw error
  }
}

/**
 * The text is the same for every refusal; clients tell them apart by code, and by details such as
 * currentVersion.
 */
function patchRefusal(code: string, status = 400, details = {}): HttpError {
  const message = { en: 'This change no longer fits the note.', zh: '笔记已变化，无法按块保存' }
  return new HttpError(status, code, message, details)
}

/**
 * Listing, resolving and fetching a block all use this, so an id from one is found by the others.
 * Formats other than markdown and rich text have no blocks.
 */
function blocksOf(note: StoredNote, label: string | undefined): NoteBlock[] {
  if (note.contentFormat === 'markdown') return listMarkdownBlocks(note.content, label)
  if (note.contentFormat !== 'tiptap-json' || !note.content) return []
  try {
    // The note's id goes into the derived ids, so it has to be passed here in the same way each
    // time, or links to such blocks would no longer match.
    return listRichTextBlocks(withDerivedIds(note.id, parseStoredJson(note.content)))
  } catch {
    return [] // damaged text has no blocks to point to
  }
}
