/*
 * Cuts one note into several at its headings and can reverse that later. `splitNote` checks the
 * request, has the text cut up, inserts the new notes, gives the source its remaining text and
 * stores a row in `note_splits` with the previous text and the versions of all notes involved.
 * `undoSplit` reads that row back and uses the versions to tell whether anything was edited since.
 * Both write in several steps, so an error halfway relies on the caller's transaction to roll back
 * the earlier ones.
 */
import { randomUUID } from 'node:crypto'
import { deflateSync, inflateSync } from 'node:zlib'
import type { NoteSplitResult } from '@/api/records'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import { richTextToPlainText } from '@/content/noteBlocks'
import { inheritedFilesOf } from '../files/fileUses'
import { HttpError, invalid, type Localize, notFound } from '../httpError'
import { type Input, idOf, numberOf, textOf, valuesOf } from '../requests/input'
import { parseStoredJson } from '../requests/json'
import type { NodeKey, SignedInUser, Space } from '../types'
import { countBlockLinks, type Reader } from './links'
import { crossWorkspace, type NodeLibrary } from './nodeLibrary'
import { insertNote, type StoredNote, saveText, trashNote } from './notes'
import { movePassages, restorePassages } from './passages'
import { type SectionRange, type SplitTexts, splitText } from './sectionTexts'
import { serverTimestamp } from './time'
import { clientFolderId, copyGrants, isSameSpace } from './tree'
import { beginVersion } from './versions'

/* Splits a note at its headings into several notes, and undoes that. Call inside a transaction. */

/** All new notes are created in one transaction, which blocks the server. */
const maxCreated = 1000

interface StoredSplit {
  operationId: string
  /** Version of the source note after the split. */
  noteVersion: number
  /**
   * JSON of `CreatedNote[]`, in the order of the chapters.
   */
  createdNotes: string
  retainedSectionCount: number
  blockLinkWarningCount: number
  /** Content and plain text of the source note before the split: deflated JSON. */
  text: Buffer
  isUndone: 0 | 1
}

interface Split {
  source: StoredNote
  /** Empty if this operation was done before. */
  created: StoredNote[]
  result: Omit<NoteSplitResult, 'sourceNote'>
}

type SplitReader = Reader & { user: SignedInUser; localize: Localize }

/** Idempotent: a repeated `operationId` returns the first result. */
export function splitNote(library: NodeLibrary, reader: SplitReader, noteId: string, input: Input): Split {
  const { db, access } = library
  const { user, localize } = reader
  const source = library.note(user, noteId, 'write')
  // Without an id from the client a random one is stored. A repeat of such a request isn't
  // recognised and fails at the version check below.
  const operationId = textOf(input, 'operationId') || randomUUID()
  if (operationId.length > 100) throw invalid('The operation id is too long.', '操作标识过长')
  const earlier = findSplit(library, source.id, operationId)
  // Has to come before the checks below: a repeated request still carries the version from before
  // the split, which no longer matches. A split that was undone since is found too, so its id
  // doesn't split the note again.
  if (earlier) return { source, created: [], result: resultOf(earlier) }

  requireEditable(source)
  if (numberOf(input, 'version') !== source.version) {
    const text = {
      en: 'This note has been changed elsewhere in the meantime. Please open the dialog again.',
      zh: '笔记已在其他地方被修改，请重新打开拆分窗口',
    }
    throw new HttpError(409, 'VERSION_CONFLICT', text, { currentVersion: source.version })
  }
  const place = findTargetLocation(library, user, source, idOf(input, 'targetNotebookId'))
  const texts = splitByInput(source, input, localize)
  const blockLinks = countBlockLinks(db, access, reader, source.id, texts.movedBlocks)
  // Only a literal `true` gets past this. With 3 links and no consent the client gets a 409 with
  // `blockLinkCount: 3`; with consent the split goes on and the 3 is stored as the warning count.
  if (blockLinks > 0 && input.acknowledgeBlockLinkRisk !== true) {
    const text = {
      en: 'Other notes link to blocks in these sections.',
      zh: '所选章节被其他笔记通过块链接引用，需要确认',
    }
    throw new HttpError(409, 'BLOCK_LINKS_REQUIRE_CONFIRMATION', text, { blockLinkCount: blockLinks })
  }

  // Taken before `saveSource`, while `source` still holds the whole text. `undoSplit` unpacks the
  // pair in this same order.
  const previousText = deflateSync(JSON.stringify([source.content, source.contentText]))
  const { contentFormat } = source

  // `splitByInput` has refused other formats, so whatever isn't Markdown here is rich text stored
  // as JSON.
  function plainText(content: string): string {
    return contentFormat === 'markdown'
      ? markdownToPlainText(content, reader.linkLabel)
      : richTextToPlainText(parseStoredJson(content))
  }

  // Reversed, because each new note is inserted at the top of its folder.
  const origin = inheritedFilesOf(db, source)
  // The second reversal restores the order of the chapters: A, B, C are inserted as C, B, A and
  // returned as A, B, C. The copy keeps `texts.chapters` itself unreversed, since the pairing by
  // index below depends on it. A chapter's own `place` is a section range and is dropped; the
  // `place` spread into the note is the target location.
  const created = [...texts.chapters]
    .reverse()
    .map(({ place: _, ...chapter }) =>
      insertNote(library, user, {
        ...chapter,
        ...place,
        contentFormat,
        origin,
        contentText: plainText(chapter.content),
      }),
    )
    .reverse()
  copyGrants(
    db,
    source.node,
    created.map(({ node }) => node),
  )
  const chapters = created.map((note, index) => ({ note, place: texts.chapters[index]!.place }))
  movePassages(db, source, chapters)
  const count = created.length
  saveSource(
    library,
    reader,
    source,
    { content: texts.source, contentText: plainText(texts.source) },
    localize({ en: `Split into ${count} notes`, zh: `按标题拆分出 ${count} 篇笔记` }),
  )
  // Built after `saveSource`, so that `source.version` is the number the source got from it. With
  // the earlier number, `undoSplit` would take the split itself for a later change.
  const row: StoredSplit = {
    operationId,
    noteVersion: source.version,
    createdNotes: JSON.stringify(
      chapters.map(({ note: { id, title, version }, place }): CreatedNote => ({ id, title, version, place })),
    ),
    retainedSectionCount: texts.retainedSectionCount,
    blockLinkWarningCount: blockLinks,
    text: previousText,
    isUndone: 0,
  }
  db.prepare(
    `INSERT INTO note_splits (noteId, operationId, noteVersion, createdNotes, retainedSectionCount,
       blockLinkWarningCount, text, isUndone, createdAt)
     VALUES (@noteId, @operationId, @noteVersion, @createdNotes, @retainedSectionCount,
       @blockLinkWarningCount, @text, @isUndone, @createdAt)`,
  ).run({ ...row, noteId: source.id, createdAt: serverTimestamp() })
  return { source, created, result: resultOf(row) }
}

/**
 * An entry of `StoredSplit.createdNotes`. If the note's version differs from `version` at the time
 * of an undo, it counts as changed.
 */
interface CreatedNote {
  id: string
  title: string
  version: number
  /** The section in the source note. Missing in old rows. */
  place?: SectionRange
}

/** Restores the source note's text and moves the new notes to the recycle bin. Refuses if any of them was changed. */
export function undoSplit(
  library: NodeLibrary,
  reader: SplitReader,
  noteId: string,
  operationId: string,
): { source: StoredNote; trashed: StoredNote[] } {
  const { db, access } = library
  const source = library.note(reader.user, noteId, 'write')
  const split = findSplit(library, source.id, operationId)
  if (!split) throw notFound()
  // Comes before the version check, which a repeated undo would fail, because the first one saved
  // the source again.
  if (split.isUndone) return { source, trashed: [] }
  requireEditable(source)
  const created = parseStoredJson<CreatedNote[]>(split.createdNotes)
  // Notes that `find` no longer returns drop out and don't block the undo. Uploads are looked up
  // separately, so an attached file counts as a change even if the version is the same.
  const remaining = created.flatMap(({ id, version, place }) => {
    const note = library.find(id)
    return note ? [{ note, place, isChanged: note.version !== version || hasUploads(library, id) }] : []
  })
  // Writing the old text back would overwrite later edits. If the split left the source at version
  // 8 and it is now at 9, the undo stops here, before its first write.
  if (source.version !== split.noteVersion || remaining.some(({ isChanged }) => isChanged)) {
    throw new HttpError(409, 'NOTE_SPLIT_CHANGED', {
      en: "One of these notes was changed in the meantime, so the split can't be undone automatically. The full text is in the history.",
      zh: '拆分后的笔记已有改动，无法自动撤销。完整正文仍在版本历史中',
    })
  }
  const [content = '', contentText = ''] = parseStoredJson<string[]>(inflateSync(split.text).toString())
  saveSource(
    library,
    reader,
    source,
    { content, contentText },
    reader.localize({ en: 'Undid a split', zh: '撤销按标题拆分' }),
  )
  // Write access is required for each remaining note before the first one is trashed.
  const trashed = remaining
    .map(({ note }) => access.require(reader.user, 'write', note))
    .filter(({ isTrashed }) => !isTrashed)
  for (const { id } of trashed) trashNote(db, id)
  // Goes through `remaining` rather than `trashed`, so notes that were already in the recycle bin
  // are included.
  for (const { note, place } of remaining) restorePassages(db, note, source, place)
  db.prepare('UPDATE note_splits SET isUndone = 1 WHERE noteId = ? AND operationId = ?').run(source.id, operationId)
  return { source, trashed }
}

function findSplit({ db }: NodeLibrary, noteId: string, operationId: string): StoredSplit | undefined {
  return db.prepare('SELECT * FROM note_splits WHERE noteId = ? AND operationId = ?').get(noteId, operationId) as
    | StoredSplit
    | undefined
}

/**
 * Serves new and stored rows alike, so a repeated request gets the same answer. A count of 0
 * leaves the property out, because spreading `false` adds nothing.
 */
function resultOf({ operationId, createdNotes, retainedSectionCount, blockLinkWarningCount }: StoredSplit) {
  const notes = parseStoredJson<CreatedNote[]>(createdNotes)
  return {
    operationId,
    createdNotes: notes.map(({ id, title }) => ({ id, title })),
    retainedSectionCount,
    ...(blockLinkWarningCount > 0 && { blockLinkWarningCount }),
  }
}

/**
 * A note that is both trashed and locked is reported as `NOTE_TRASHED`.
 */
function requireEditable({ isTrashed, isLocked }: StoredNote): void {
  if (!isTrashed && !isLocked) return
  throw new HttpError(409, isTrashed ? 'NOTE_TRASHED' : 'NOTE_LOCKED', {
    en: `This note is ${isTrashed ? 'in the recycle bin' : 'locked'} and can't be changed.`,
    zh: isTrashed ? '笔记在回收站中，无法修改' : '笔记已锁定，无法修改',
  })
}

function findTargetLocation(
  library: NodeLibrary,
  user: SignedInUser,
  source: StoredNote,
  notebookId: string | undefined,
): Space & { parent: NodeKey | null } {
  // No folder, or the one that `clientFolderId` gives for the source, stands for the source's own
  // `notebookId`. That folder needs the write right as well.
  const folder = !notebookId || notebookId === clientFolderId(source) ? source.notebookId : notebookId
  const parent = folder ? library.notebook(user, folder, 'write') : undefined
  const place = library.locationForNewNode(user, parent, source.workspaceId)
  if (!isSameSpace(place, source)) throw crossWorkspace()
  return place
}

function splitByInput(source: StoredNote, input: Input, localize: Localize): SplitTexts {
  if (source.contentFormat !== 'markdown' && source.contentFormat !== 'tiptap-json') {
    throw invalid("Notes in this format can't be split at headings.", '当前笔记格式不支持按标题拆分')
  }
  const { headingLevel } = input
  const sectionIndexes = valuesOf(input, 'sectionIndexes')
  if (sectionIndexes && sectionIndexes.length > maxCreated) {
    throw invalid('Please choose at most 1000 sections at a time.', '每次最多拆分 1000 个章节')
  }
  // The level must be the number 1 or 2; the string "2" is refused. An unusable choice isn't
  // reported here but falls through to the error for missing sections.
  const isChoice = (headingLevel === 1 || headingLevel === 2) && sectionIndexes
  // Duplicates are removed, so `[3, 1, 3]` becomes `[3, 1]`; the limit above counts them still.
  // The preamble is preserved unless the input says exactly `false`.
  const choice = isChoice && {
    level: headingLevel as 1 | 2,
    sectionIndexes: [...new Set(sectionIndexes as number[])],
    preservePreamble: input.preservePreamble !== false,
    untitled: (number: number) => localize({ en: `Section ${number}`, zh: `第 ${number} 节` }),
  }
  const texts = choice && splitText(source, choice, randomUUID)
  if (!texts) throw invalid('This note has no such sections.', '笔记中没有所选的章节')
  return texts
}

/** Saves the source note, and always keeps its previous text in the history. */
function saveSource(
  library: NodeLibrary,
  { user }: SplitReader,
  source: StoredNote,
  fields: Pick<StoredNote, 'content' | 'contentText'>,
  summary: string,
): void {
  // Must precede `saveText`, while `source` still has the text that belongs in the history.
  beginVersion(library, source, 'edit', summary)
  saveText(library, user, source, fields, source.version, 'edit', summary)
}

function hasUploads({ db }: NodeLibrary, noteId: string): boolean {
  return !!db.prepare('SELECT 1 FROM attachments WHERE noteId = ? LIMIT 1').get(noteId)
}
