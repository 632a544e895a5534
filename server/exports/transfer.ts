/*
 * Checks, previews and carries out the copying or moving of notes into a folder of another space.
 * Preview and execute both start from the same check, which gathers notes, target folder, files
 * and blockers; preview turns it into counts, warnings and versions, while execute throws if there
 * is a blocker or a version differs from the expected one. Execute then copies the files, checks
 * again, stores the new notes portion by portion as provisional records, confirms them in one
 * transaction, and trashes the sources last. Texts are read again by id when they are needed, so
 * the version is what ties them to the check.
 */
import { randomUUID } from 'node:crypto'
import type { NoteTransferPreview, NoteTransferRequest, NoteTransferResult } from '@/api/routes/noteTransfers'
import { replaceIds } from '@/lib/replaceIds'
import { fileIdsIn, inheritedFilesFrom, inheritedFilesOf } from '../files/fileUses'
import { createPendingFiles } from '../files/pendingFiles'
import { HttpError, type Localize, type LocalizedText } from '../httpError'
import { confirmProvisional, markProvisional, rollBackProvisional } from '../imports/provisionalRecords'
import { withStatementCache } from '../imports/statementCache'
import type { StoredNotebook } from '../notes/folderFields'
import { findNotebook } from '../notes/folders'
import { markMoved } from '../notes/movedNotes'
import type { NodeLibrary } from '../notes/nodeLibrary'
import { findNoteHead, firstSortOrder, insertNote, type NoteHead, noteTags, trashNote } from '../notes/notes'
import { addTagsByName } from '../notes/tags'
import { serverTimestamp } from '../notes/time'
import { isSameSpace, moveNode, noteKey } from '../notes/tree'
import { createFairSemaphore } from '../scheduling/fairQueue'
import type { Services } from '../services'
import type { Resource, SignedInUser, Space } from '../types'

export interface TransferContext {
  user: SignedInUser
  /** Ids of folders that the user hasn't unlocked. */
  locked: ReadonlySet<string>
  localize: Localize
}

/** A note without its text, since all texts together may exceed the memory. */
interface SourceNote extends NoteHead {
  /** Bytes of the text. */
  size: number
}

/**
 * What the check found, even if it ends in a refusal: `notes` also holds readable notes that have
 * a blocker, so that the preview can count them. An undefined `target` comes with at least one
 * blocker.
 */
interface CheckResult {
  notes: SourceNote[]
  target: StoredNotebook | undefined
  files: StoredFile[]
  blockers: { code: string; text: LocalizedText }[]
}

/**
 * A row as findFiles selects it. storeFiles passes the same fields on as named parameters, so a
 * renamed field has to change in both statements.
 */
interface StoredFile {
  id: string
  filename: string
  mimeType: string
  size: number
  hash: string | null
}

/**
 * Limits the distinct messages, not the notes that are checked. Further blockers are dropped, but
 * the list isn't empty then, so the transfer stays refused.
 */
const maxBlockers = 100
/** Concurrent transfers, since each keeps a list of its notes in memory. */
const maxConcurrent = 2

/** Moves and copies notes from one space to another. */
export function createTransfers(services: Services, library: NodeLibrary) {
  const { db, files, transaction, scheduler, realtime } = services
  const { access } = library
  const pendingFiles = createPendingFiles(services)
  // Preview and execute share these slots, so two long previews make an execute wait as well.
  const withSlot = createFairSemaphore(maxConcurrent)
  const findSize = db
    .prepare('SELECT octet_length(content) + octet_length(contentText) FROM notes WHERE id = ?')
    .pluck()

  // The flush has to come before the read, so that version and size are taken from the note as it
  // is after it. isUnchanged relies on this too.
  function findSource(id: string): SourceNote | undefined {
    library.documents.flush(id)
    const note = findNoteHead(db, id)
    return note && { ...note, size: findSize.get(id) as number }
  }

  async function checkTransfer({ user, locked }: TransferContext, request: NoteTransferRequest): Promise<CheckResult> {
    const blockers: CheckResult['blockers'] = []
    const reportedTexts = new Set<string>()
    // Duplicates are found by the English text, not by the code: two notes with different titles
    // give two SOURCE_FORBIDDEN entries, while two notes with the same title and problem give one.
    function block(code: string, en: string, zh: string): void {
      if (reportedTexts.has(en) || reportedTexts.size >= maxBlockers) return
      reportedTexts.add(en)
      blockers.push({ code, text: { en, zh } })
    }
    const space: Space = { userId: user.id, workspaceId: request.targetWorkspaceId }
    const folder = findNotebook(db, request.targetNotebookId)
    // A folder that is missing, deleted or outside the requested space becomes undefined here, and
    // is reported just like one without the right to write.
    const target = folder && !folder.isDeleted && isSameSpace(folder, space) ? folder : undefined
    if (!target || !access.may(user, 'write', target)) {
      block('TARGET_FORBIDDEN', 'You may not write in the chosen folder.', '你没有目标笔记本的写入权限')
    } else if (locked.has(target.id)) {
      block('TARGET_LOCKED', 'The chosen folder is locked. Open it first.', '目标笔记本已锁定，请先解锁')
    }
    const notes: SourceNote[] = []
    // The order of the cases matters. Missing, trashed and unreadable notes get the same answer
    // without a title, and notes in locked folders are left out too, so neither shows up in counts
    // or versions. Notes that fail a later case stay in the list. At most one blocker arises per
    // note.
    function checkNote(id: string): void {
      const note = findSource(id)
      if (!note || note.isTrashed || !access.may(user, 'read', note)) {
        block('SOURCE_NOT_FOUND', 'A chosen note no longer exists.', '所选笔记中有一篇已不存在')
      } else if (note.notebookId && locked.has(note.notebookId)) {
        block('SOURCE_FOLDER_LOCKED', 'A chosen note lies in a locked folder.', '所选笔记中有一篇位于已锁定的文件夹')
      } else {
        notes.push(note)
        const title = note.title || '—'
        if (isSameSpace(note, space)) {
          block('SAME_SPACE', `“${title}” is in the chosen space already.`, `「${title}」已在目标空间中`)
        } else if (!access.mayDownload(user, note)) {
          block('SOURCE_FORBIDDEN', `“${title}” may not be copied.`, `你没有带走「${title}」的权限`)
        } else if (request.mode === 'move' && !access.may(user, 'maintain', note)) {
          block(
            'SOURCE_FORBIDDEN',
            `You may not move “${title}”, only copy it.`,
            `你没有移动「${title}」的权限，只能复制`,
          )
        } else if (request.mode === 'move' && note.isLocked) {
          block('SOURCE_LOCKED', `“${title}” is locked. Unlock it before moving.`, `「${title}」已锁定，请先解锁再移动`)
        }
      }
    }
    // The set drops repeated ids, which would otherwise be copied twice: a, b, a gives two notes.
    await scheduler.runInPortions(user.id, [...new Set(request.sourceNoteIds)], (portion) => portion.forEach(checkNote))
    return { notes, target, files: await findFiles(user, notes), blockers }
  }

  // Finds the files that the notes really show and the user may download. Naming a file in a text
  // isn't enough: its id must also be in the note's `shown` set. A file in several notes is listed
  // once.
  async function findFiles(user: SignedInUser, notes: readonly SourceNote[]): Promise<StoredFile[]> {
    const fileIds = new Set<string>()
    function collect(portion: readonly SourceNote[]): void {
      for (const { id } of portion) {
        const note = library.find(id)
        const { shown } = note ? inheritedFilesOf(db, note) : { shown: new Set<string>() }
        for (const id of fileIdsIn(note?.content ?? '')) if (shown.has(id)) fileIds.add(id)
      }
    }
    await scheduler.runInPortions(user.id, notes, collect, sizeOf)
    const find = db.prepare('SELECT id, filename, mimeType, size, hash FROM attachments WHERE id = ?')
    const downloadable: StoredFile[] = []
    await scheduler.runInPortions(user.id, [...fileIds], (portion) => {
      for (const id of portion) {
        const file = find.get(id) as StoredFile | undefined
        if (file && access.fileRight(user, id) === 'download') downloadable.push(file)
      }
    })
    return downloadable
  }

  async function preview(context: TransferContext, request: NoteTransferRequest): Promise<NoteTransferPreview> {
    const checkResult = await checkTransfer(context, request)
    const { notes, files: shown, blockers } = checkResult
    const copied = request.includeAttachments ? shown : []
    // Counts names rather than tag rows: two notes tagged “work” through different rows give 1.
    // The ids travel as one JSON parameter, so their number doesn't change the statement.
    const tagCount = db
      .prepare(
        `SELECT COUNT(DISTINCT name) FROM tags JOIN note_tags ON tagId = tags.id
         WHERE noteId IN (SELECT value FROM json_each(?))`,
      )
      .pluck()
      .get(JSON.stringify(notes.map(({ id }) => id))) as number
    return {
      canExecute: blockers.length === 0 && notes.length > 0,
      noteCount: notes.length,
      tagCount: request.includeTags ? tagCount : 0,
      attachmentCount: copied.length,
      attachmentBytes: copied.reduce((sum, { size }) => sum + size, 0),
      blockers: blockers.map(({ code, text: message }) => ({ code, message: context.localize(message) })),
      warnings: warningsOf(context.user, checkResult, request).map(context.localize),
      sourceVersions: Object.fromEntries(notes.map(({ id, version }) => [id, version])),
    }
  }

  // Warnings never prevent a transfer; they tell what will be missing or broken afterwards. They
  // depend on the request, so the check itself doesn't contain them.
  function warningsOf(
    user: SignedInUser,
    { notes, files: shown }: CheckResult,
    request: NoteTransferRequest,
  ): LocalizedText[] {
    const warnings: LocalizedText[] = []
    const ids = notes.map(({ id }) => id)
    // Links inside the selection don't count, since storeCopies points them at the new notes. With
    // A and B selected, A→B and A→C give 1.
    const outgoingLinkCount = db
      .prepare(
        `WITH moving AS (SELECT value FROM json_each(?))
         SELECT COUNT(*) FROM note_links WHERE sourceNoteId IN moving AND targetNoteId NOT IN moving`,
      )
      .pluck()
      .get(JSON.stringify(ids)) as number
    if (outgoingLinkCount > 0) {
      warnings.push({
        en: `Links to notes that are not included: ${outgoingLinkCount}. They are kept, but some members may not be able to open them.`,
        zh: `有 ${outgoingLinkCount} 个链接指向未一起转移的笔记；链接会保留，但目标空间的成员可能无法打开`,
      })
    }
    // After a copy the originals are still there, so links to them keep working and nothing is
    // counted.
    const incomingLinkCount = request.mode === 'move' ? countLinkingNotes(user, ids) : 0
    if (incomingLinkCount > 0) {
      warnings.push({
        en: `Other notes that link to the moved ones: ${incomingLinkCount}. These links will stop working.`,
        zh: `有 ${incomingLinkCount} 篇留下的笔记链接到要移动的内容，移动后这些链接将无法打开`,
      })
    }
    // `rows` must already contain a WHERE, because the condition on the ids is appended with AND.
    // This is why the entries below without a condition of their own say `WHERE 1`.
    function exists(rows: string): boolean {
      return !!db
        .prepare(`SELECT 1 FROM ${rows} AND noteId IN (SELECT value FROM json_each(?))`)
        .get(JSON.stringify(ids))
    }
    const notTransferred = [
      { rows: 'note_versions WHERE textHash IS NOT NULL', en: 'earlier versions', zh: '历史版本' },
      { rows: 'note_comments WHERE 1', en: 'comments', zh: '评论' },
      { rows: 'note_shares WHERE 1', en: 'share links', zh: '分享链接' },
    ].filter(({ rows }) => exists(rows))
    if (notTransferred.length > 0) {
      warnings.push({
        en: `These stay with the source: ${notTransferred.map(({ en }) => en).join(', ')}.`,
        zh: `${notTransferred.map(({ zh }) => zh).join('、')}会留在源笔记，不会一起转移`,
      })
    }
    if (!request.includeAttachments && shown.length > 0) {
      warnings.push({
        en: `Files that are not copied: ${shown.length}. The new notes show them as missing.`,
        zh: `有 ${shown.length} 个附件不会复制，新笔记中会显示为缺失`,
      })
    }
    return warnings
  }

  /** Number of other notes with links to these, among those that the user may read. */
  function countLinkingNotes(user: SignedInUser, ids: readonly string[]): number {
    // The query yields notes, not links, so a note with three links to moved ones counts once.
    // Access is checked row by row afterwards, as the query doesn't know the user's rights.
    const linking = db
      .prepare(
        `WITH moving AS (SELECT value FROM json_each(?))
         SELECT userId, workspaceId, 'note:' || id AS node FROM notes
         WHERE isTrashed = 0 AND id NOT IN moving
           AND id IN (SELECT sourceNoteId FROM note_links WHERE targetNoteId IN moving)`,
      )
      .all(JSON.stringify(ids)) as Resource[]
    return linking.filter((note) => access.may(user, 'read', note)).length
  }

  /** Checks everything again, and then transfers all notes or none. */
  async function execute(context: TransferContext, request: NoteTransferRequest): Promise<NoteTransferResult> {
    const { files: shown } = await requireUnchanged(context, request)
    // All references get new ids, also those to files that aren't copied: the old ones would open the original files.
    const newIds = new Map(shown.map(({ id }) => [id, randomUUID() as string]))
    const copied: StoredFile[] = []
    // All new ids are registered before the first copy, so that the discard below covers a failure
    // in the middle of the loop.
    pendingFiles.register(newIds.values())
    try {
      for (const file of request.includeAttachments ? shown : []) {
        // Missing on this server. The copy shows it as missing as well.
        if ((await files.findSize(file.id)) !== file.size) continue
        await files.copy(file.id, newIds.get(file.id) as string)
        copied.push(file)
      }
      // Copying files takes time in which notes, rights or the folder may change, so everything is
      // checked a second time. From here on the notes and the target of this second check are
      // used.
      const { notes, target } = await requireUnchanged(context, request)
      const createdNotes = await storeCopies(context.user, request, notes, target, copied, newIds)
      // Must follow storeCopies, which returns only after the copies are confirmed. If it throws,
      // no original has been touched.
      const moved = request.mode === 'move' ? await trashSources(context.user, notes) : []
      const [first] = moved
      if (first) {
        const ids = moved.map(({ id }) => id)
        realtime.publishNotesTrashed(first, ids, context.user)
      }
      realtime.publishTreeChanged(target, 'notes-imported')
      return {
        mode: request.mode,
        copiedNoteCount: notes.length,
        copiedAttachmentCount: copied.length,
        movedSourceNoteCount: moved.length,
        notes: createdNotes,
      }
    } catch (error) {
      await pendingFiles.discard(newIds.values())
      throw error
    }
  }

  // Turns the result of a check into an error or into a target that is certain to exist. The first
  // blocker gives the code and message of the error, and the details list them all.
  async function requireUnchanged(context: TransferContext, request: NoteTransferRequest) {
    const { notes, target, files: shown, blockers } = await checkTransfer(context, request)
    const [first] = blockers
    if (first || !target || notes.length === 0) {
      const message = first?.text ?? { en: 'No notes are selected.', zh: '没有选择笔记' }
      const details = blockers.map(({ code, text: message }) => ({ code, message: context.localize(message) }))
      throw new HttpError(409, first?.code ?? 'NO_NOTES', message, { details: { blockers: details } })
    }
    // The expected versions have the form of the preview's `sourceVersions`. A note without an
    // entry counts as changed, for example one that the preview didn't list.
    const changed = notes.find(({ id, version }) => request.expectedVersions?.[id] !== version)
    if (changed) throw versionConflict(changed)
    return { notes, target, files: shown }
  }

  const isUnchanged = ({ id, version }: SourceNote) => {
    const current = findSource(id)
    return current?.version === version && !current.isTrashed
  }

  /** Stores the copies in portions. They stay provisional until all are stored, and are deleted after a failure. */
  async function storeCopies(
    user: SignedInUser,
    request: NoteTransferRequest,
    notes: readonly SourceNote[],
    target: StoredNotebook,
    copied: readonly StoredFile[],
    newIds: Map<string, string>,
  ): Promise<{ id: string }[]> {
    // Files and notes share one map, so a single replacement per text redirects both. It is
    // complete before the first portion, because a note may link to one that is stored later. Ids
    // that aren't in it stay as they are.
    const ids = new Map(newIds)
    for (const { id } of notes) ids.set(id, randomUUID())
    const newIdOf = ({ id }: SourceNote) => ids.get(id) as string
    const copiedFileIds = new Set(copied.map(({ id }) => ids.get(id) as string))
    const cachedLibrary = withStatementCache(library)
    const provisional: string[] = []
    let nextSortOrder = 0

    // Runs within the transaction of the first portion, so the rows of the files are stored
    // together with the first notes or not at all.
    function storeFiles(space: Space): void {
      const now = serverTimestamp()
      const insertFile = db.prepare(
        `INSERT INTO attachments (id, userId, workspaceId, filename, mimeType, size, hash, createdAt)
         VALUES (@newId, @userId, @workspaceId, @filename, @mimeType, @size, @hash, @now)`,
      )
      for (const file of copied) {
        insertFile.run({ ...file, newId: ids.get(file.id), userId: user.id, workspaceId: space.workspaceId, now })
      }
      pendingFiles.confirm(newIds.values())
    }

    function storePortion(portion: readonly SourceNote[]): string[] {
      // The folder is looked up again for each portion, including the right to write, since other
      // work may run between portions.
      const { parent, ...location } = library.locationForNewNode(user, library.notebook(user, target.id, 'write'))
      // `provisional` grows only after a portion's transaction has returned, so it is still empty
      // throughout the first one.
      const isFirst = provisional.length === 0
      if (isFirst) {
        storeFiles(location)
        // Reserves a run of numbers that ends at the first sort order, which keeps the order of
        // the request. With three notes and a first sort order of 10, the copies get 8, 9 and 10,
        // also across portions.
        nextSortOrder = firstSortOrder(db, location) - notes.length + 1
      }
      // A file belongs to the first copy that shows it; `noteId IS NULL` keeps later copies from
      // taking it over.
      const assignFile = db.prepare('UPDATE attachments SET noteId = ? WHERE id = ? AND noteId IS NULL')
      // Takes over the icon that this user chose. Icons of other users for the same note aren't
      // copied.
      const copyIcon = db.prepare(
        'INSERT INTO note_icons (userId, noteId, icon) SELECT userId, ?, icon FROM note_icons WHERE noteId = ? AND userId = ?',
      )
      for (const note of portion) {
        const storedNote = library.find(note.id)
        // The text is read only now, so it may be newer than the checked head. A note that has
        // vanished fails here too. The error undoes this portion, and the catch below removes the
        // earlier ones.
        if (storedNote?.version !== note.version) throw versionConflict(note)
        const { title, contentFormat, createdAt, updatedAt, isPinned, isFavorite, isLocked, isArchived } = note
        const id = newIdOf(note)
        const content = replaceIds(storedNote.content, ids)
        const contentText = replaceIds(storedNote.contentText, ids)
        const flags = { isPinned, isFavorite, isLocked, isArchived }
        const times = { createdAt, updatedAt }
        insertNote(cachedLibrary, user, {
          id,
          title,
          content,
          contentText,
          contentFormat,
          sortOrder: nextSortOrder,
          parent,
          origin: inheritedFilesFrom(content, copiedFileIds),
          ...flags,
          ...times,
          ...location,
        })
        nextSortOrder += 1
        for (const file of fileIdsIn(content)) if (copiedFileIds.has(file)) assignFile.run(id, file)
        copyIcon.run(id, note.id, user.id)
        if (request.includeTags) addTagsByName(db, location, id, noteTags(db, note.id))
      }
      const createdKeys = [
        ...(isFirst ? [...copiedFileIds].map((id) => `file:${id}`) : []),
        ...portion.map(newIdOf).map(noteKey),
      ]
      // Marked in the transaction that creates the records, so no copy is ever stored without its
      // mark.
      markProvisional(db, createdKeys)
      return createdKeys
    }

    /** Restores the hierarchy of notes below notes, if both were transferred. */
    function restoreHierarchy(portion: readonly SourceNote[]): void {
      for (const note of portion) {
        // “note:abc” gives “abc”. If that parent wasn't transferred, the map has no entry and the
        // copy stays directly where it was inserted.
        const newParentId = note.treeParent?.startsWith('note:') && ids.get(note.treeParent.slice(5))
        if (newParentId) moveNode(db, noteKey(newIdOf(note)), noteKey(newParentId))
      }
    }

    try {
      const storeNext = (portion: readonly SourceNote[]) =>
        void provisional.push(...transaction(() => storePortion(portion)))
      await scheduler.runInPortions(user.id, notes, storeNext, sizeOf)
      // Needs all copies in place, since a parent may have been stored in a later portion than its
      // child.
      await scheduler.runInPortions(user.id, notes, (portion) => transaction(() => restoreHierarchy(portion)))
      // Earlier portions may have been edited while later ones were stored. Such an edit makes the
      // whole transfer fail before anything is confirmed.
      await scheduler.runInPortions(user.id, notes, (portion) => {
        const changed = portion.find((note) => !isUnchanged(note))
        if (changed) throw versionConflict(changed)
      })
      transaction(() => confirmProvisional(db, provisional))
    } catch (error) {
      await rollBackProvisional(services, user, provisional)
      throw error
    }
    return notes.map((note) => ({ id: newIdOf(note) }))
  }

  /** Moves the originals to the trash after their copies are stored. Notes that were edited in the meantime stay. */
  async function trashSources(user: SignedInUser, notes: readonly SourceNote[]): Promise<SourceNote[]> {
    const moved: SourceNote[] = []
    await scheduler.runInPortions(user.id, notes, (portion) =>
      transaction(() => {
        // Comparing and trashing share a transaction, so no edit comes between them. A changed
        // note is skipped without an error, which is why fewer notes may be moved than copied.
        const unchanged = portion.filter(isUnchanged)
        for (const { id } of unchanged) {
          trashNote(db, id)
          markMoved(db, id)
        }
        moved.push(...unchanged)
      }),
    )
    return moved
  }

  return {
    preview: (context: TransferContext, request: NoteTransferRequest) =>
      withSlot(context.user.id, () => preview(context, request)),
    execute: (context: TransferContext, request: NoteTransferRequest) =>
      withSlot(context.user.id, () => execute(context, request)),
  }
}

/**
 * Weighs the portions in the two steps that read whole texts. The other steps pass no weight.
 */
const sizeOf = ({ size }: SourceNote) => size

function versionConflict({ title }: Pick<SourceNote, 'title'>): HttpError {
  return new HttpError(409, 'SOURCE_VERSION_CONFLICT', {
    en: `“${title || '—'}” has changed since the check. Please check again.`,
    zh: `「${title || '—'}」在预检后已被修改，请重新预检`,
  })
}
