/*
 * Lists a user's package imports and takes imports back. Each batch has change records with the
 * state before and after, and they are reverted from newest to oldest, so the contents of an
 * imported folder go before the folder itself. An undo by the user first searches all records for
 * conflicts and stops if there are some; the reverting then runs in small transactions that check
 * each node once more. Rolling back a failed or interrupted import takes the same reverting path,
 * without the first search and without checking rights on nodes. The stored status 'running' and
 * the in-memory set of active undos together tell work in progress from work that was cut off.
 */
import type { ImportBatch, PackageReport } from '@/api/routes/packageImports'
import { removeDeletedFiles } from '../../files/attachments'
import { isFileInUse } from '../../files/fileUses'
import { forbidden, HttpError, type Localize, type LocalizedText, notFound } from '../../httpError'
import { writeFolderContent } from '../../notes/folderFields'
import { findNotebook } from '../../notes/folders'
import type { NodeLibrary } from '../../notes/nodeLibrary'
import { deleteNote, type NoteFields, type StoredNote, saveText } from '../../notes/notes'
import { serverTimestamp } from '../../notes/time'
import { notebookKey, noteKey, promoteChildren } from '../../notes/tree'
import { beginVersion } from '../../notes/versions'
import { parseStoredJson } from '../../requests/json'
import { createInvitationLimits } from '../../rights/invitationLimits'
import type { Services } from '../../services'
import type { NodeKey, Principal, SignedInUser } from '../../types'
import { withStatementCache } from '../statementCache'
import { readLatestChanges, type StoredChange } from './changes'

/**
 * The row as the database holds it: `counts` and `result` are JSON text that has to be parsed
 * before it leaves this module, and `undo` is computed on request instead of being stored.
 */
interface StoredBatch extends Omit<ImportBatch, 'counts' | 'result' | 'undo'> {
  userId: string
  counts: string
  result: string
}

/**
 * Collects results across all transactions of one `revertAll` call. It lives only in memory, so
 * realtime events are sent from it after the last transaction.
 */
interface UndoProgress {
  deletedNoteIds: string[]
  restored: StoredNote[]
  /** Rolls back an import that didn't complete. This needs no rights on its nodes. */
  isRollback: boolean
  /** Ids of nodes that stay, since they were changed after the import. */
  keptIds: Set<string>
  /**
   * Holds at most `maxReasons` entries. `finishBatch` adds them to the report as warnings.
   */
  reasonsKept: LocalizedText[]
}

/**
 * Also decides how long change records are kept: `rollBackInterrupted` waits one day longer before
 * it deletes them.
 */
const undoDays = 30
/** Changes per transaction. */
const maxChangesAtOnce = 50
/**
 * Limits the kept reasons exactly. For conflicts the limit is checked before a change is examined,
 * so the last change may push the list slightly above 100.
 */
const maxReasons = 100

/** Lists the packages that a user has imported, and undoes imports. */
export function createImportHistory(services: Services, library: NodeLibrary) {
  const { db, transaction, realtime, scheduler } = services
  const cachedLibrary = withStatementCache(library)
  const limits = createInvitationLimits(services)
  // Ids of batches that this process is reverting now. The set is empty after a restart, which is
  // how a batch that is still 'running' is recognised as interrupted.
  const activeUndos = new Set<string>()
  const findBatch = db.prepare('SELECT * FROM import_batches WHERE id = ?')
  // Batches are compared by rowid, so the order of insertion decides which import is later. Failed
  // and undone imports don't count.
  const findLaterImport = db.prepare(
    `SELECT 1 FROM import_changes JOIN import_batches ON import_batches.id = batchId
     WHERE thing = ? AND batchId <> ? AND status = 'completed'
       AND import_batches.rowid > (SELECT rowid FROM import_batches WHERE id = ?)`,
  )
  const isCommented = db.prepare('SELECT 1 FROM note_comments WHERE noteId = ? LIMIT 1')
  const isShared = db.prepare('SELECT 1 FROM note_shares WHERE noteId = ? LIMIT 1')
  // Finds direct children that are neither deleted nor in the trash. A note's title is returned as
  // `name`, since a UNION takes its column names from the first SELECT.
  const findChildren = db.prepare(
    `SELECT id, name, 'notebook:' || id AS node FROM notebooks WHERE treeParent = @key AND isDeleted = 0
     UNION ALL SELECT id, title, 'note:' || id FROM notes WHERE treeParent = @key AND isTrashed = 0`,
  )
  // Works only while the change record exists. Records are deleted as the undo proceeds, so
  // children that stay have to be remembered in `keptIds` as well.
  const isFromBatch = db.prepare('SELECT 1 FROM import_changes WHERE thing = ? AND batchId = ?')
  // Removes a whole page at once: changes are read from the newest down, so everything from the
  // last position read upwards has been handled.
  const deleteChanges = db.prepare('DELETE FROM import_changes WHERE batchId = ? AND position >= ?')

  function list(user: Principal, limit: number): ImportBatch[] {
    const rows = db
      .prepare('SELECT * FROM import_batches WHERE userId = ? ORDER BY createdAt DESC, rowid DESC LIMIT ?')
      .all(user.id, limit) as StoredBatch[]
    // Drops the owner and the possibly long report. Callers who need the report or the undo state
    // use `get`.
    return rows.map(({ userId: _, result: __, ...row }) => ({ ...row, counts: parseStoredJson(row.counts) }))
  }

  function requireBatch(user: Principal, id: string): StoredBatch {
    const row = findBatch.get(id) as StoredBatch | undefined
    // An unknown id gives undefined, which differs from the user's id too. Both cases therefore
    // end in the same "not found", and nobody learns that another user's batch exists.
    if (row?.userId !== user.id) throw notFound()
    return row
  }

  function get(user: Principal, id: string, localize: Localize): ImportBatch {
    const { userId: _, counts, result, ...row } = requireBatch(user, id)
    const undo = describeUndo(row, activeUndos.has(id), localize)
    return { ...row, counts: parseStoredJson(counts), result: parseStoredJson<PackageReport>(result), undo }
  }

  /**
   * Undoes an import completely. Throws without changing anything if its records were changed since. Runs in several
   * transactions: records that are changed in the meantime stay, and are listed in the report.
   */
  async function undo(user: SignedInUser, id: string, localize: Localize): Promise<ImportBatch> {
    const batch = requireBatch(user, id)
    const { available, reason = '' } = describeUndo(batch, activeUndos.has(id), localize)
    // The reason has already been localized by `describeUndo`, so the same text fills both
    // languages.
    if (!available) throw new HttpError(409, 'UNDO_UNAVAILABLE', { en: reason, zh: reason })
    // There is no await between the check above and this line, so a second request for the same
    // batch can't slip in between and revert it twice.
    activeUndos.add(id)
    try {
      const conflicts = await findConflicts(user, batch)
      if (conflicts.length > 0) {
        const message = {
          en: 'Some content was changed after the import, so nothing was undone.',
          zh: '导入后已有新的本地修改，未执行撤销',
        }
        throw new HttpError(409, 'UNDO_CONFLICT', message, {
          conflicts: conflicts.map((conflict) => localize(conflict)),
        })
      }
      // Stored before the first change is reverted. If the server stops halfway,
      // `rollBackInterrupted` finds the batch by this status and continues.
      db.prepare("UPDATE import_batches SET status = 'running' WHERE id = ?").run(id)
      await revertAll(user, batch, localize)
    } finally {
      // After an error the status is still 'running', but the batch is no longer active.
      // `describeUndo` then offers the undo again, and it resumes with the records that are left.
      activeUndos.delete(id)
    }
    return get(user, id, localize)
  }

  // Pages through the records from newest to oldest, with one scheduler task per page so that
  // other work can run in between. Nothing is written here, so the position of the last record
  // read is needed to reach the next page.
  async function findConflicts(user: Principal, { id, workspaceId = null }: StoredBatch): Promise<LocalizedText[]> {
    const conflicts: LocalizedText[] = []
    let beforePosition: number | undefined
    do {
      beforePosition = await scheduler.runTask(user.id, () => {
        const changes = readLatestChanges(cachedLibrary.db, id, maxChangesAtOnce, beforePosition)
        for (const change of changes) {
          // The user may have lost the right to manage members since the import.
          if (change.kind === 'member' || change.kind === 'grant') {
            // Throws and thereby ends the whole undo before anything has been changed.
            library.access.require(user, 'manage', { userId: user.id, workspaceId, node: null })
          }
          // The loop goes on after the limit is reached, because the checks of the manage right
          // still have to cover the remaining records.
          if (conflicts.length < maxReasons) conflicts.push(...findObjections(user, id, change))
        }
        return changes.at(-1)?.position
      })
    } while (beforePosition !== undefined)
    // Records were read newest first; reversing puts the conflicts in the order of the import.
    return conflicts.reverse()
  }

  /** Reasons why a folder or note can't be restored or deleted. Other records never prevent an undo. */
  function findObjections(
    user: Principal,
    batchId: string,
    { kind, thing: key, before, after }: StoredChange,
    { isRollback, keptIds }: Pick<UndoProgress, 'isRollback' | 'keptIds'> = { isRollback: false, keptIds: new Set() },
  ): LocalizedText[] {
    if (kind !== 'note' && kind !== 'notebook') return []
    const existing = kind === 'note' ? library.find(key) : findNotebook(cachedLibrary.db, key)
    // A deleted node is only a conflict if its former text has to be restored.
    if (!existing) {
      const message = {
        en: 'Content that the import updated has been deleted.',
        zh: '导入时更新过的内容已被删除',
      }
      // If the import created the node and it is gone, the undo has already got what it wants. If
      // the import updated it, there is nothing left to write the former text to.
      return before ? [message] : []
    }
    const objections: LocalizedText[] = []
    const addObjection = (en: string, zh: string) => objections.push({ en, zh })
    const isNote = 'isTrashed' in existing
    const name = (isNote ? existing.title : existing.name) || '—'
    // The error ends the search in `findConflicts`, but `findCurrentObjections` turns it into a
    // reason for keeping this one node.
    if (!isRollback && !library.access.may(user, 'maintain', existing)) throw forbidden()
    // Notes are compared by version, so any edit that raises it counts: a note stored with version
    // 1 and now at 2 has changed. Folders are compared by name and icon.
    if (isNote ? existing.version !== after.version : existing.name !== after.name || existing.icon !== after.icon) {
      addObjection(`“${name}” has been changed since.`, `「${name}」在导入后被修改`)
    } else if (existing.treeParent !== after.treeParent) {
      addObjection(`“${name}” has been moved since.`, `「${name}」在导入后被移动`)
    } else if (findLaterImport.get(key, batchId, batchId)) {
      addObjection(
        `A later import has changed “${name}”. Undo that one first.`,
        `之后的导入更新了「${name}」，请先撤销那次导入`,
      )
    }
    // An updated node survives the undo with its comments, links and children, so those matter
    // only for nodes that would be deleted.
    if (before) return objections
    if (isNote && isCommented.get(key)) addObjection(`“${name}” has comments.`, `「${name}」已有评论`)
    if (isNote && isShared.get(key)) addObjection(`“${name}” has share links.`, `「${name}」已有分享链接`)
    const children = findChildren.all({ key: existing.node }) as { id: string; name: string; node: NodeKey }[]
    for (const { id, name: childName, node } of children) {
      // Children of the same import are judged by their own records. Those that had to stay are no
      // news either, though their records may be gone by now.
      if (keptIds.has(id) || isFromBatch.get(id, batchId)) continue
      // The user may lack the right to read a child that somebody else put into the folder. Its
      // name is then replaced by a dash.
      const visibleName = (library.access.may(user, 'read', { ...existing, node }) && childName) || '—'
      addObjection(`“${name}” holds something new: “${visibleName}”.`, `「${name}」中有新的内容：「${visibleName}」`)
    }
    return objections
  }

  /** Reverts the changes, newest first, in several transactions. `error`: why the import failed. */
  async function revertAll(
    user: Principal,
    batch: StoredBatch,
    localize: Localize,
    error?: LocalizedText,
  ): Promise<void> {
    const { id, workspaceId = null } = batch
    const progress: UndoProgress = {
      isRollback: error !== undefined,
      deletedNoteIds: [],
      restored: [],
      keptIds: new Set(),
      reasonsKept: [],
    }
    let isDone = false
    while (!isDone) {
      // Each round handles up to 50 changes. The round that finds none left finishes the batch, so
      // a batch without any changes is finished in the first round.
      isDone = await scheduler.runTask(user.id, () =>
        transaction(() => {
          const changes = readLatestChanges(cachedLibrary.db, id, maxChangesAtOnce)
          for (const change of changes) revertChange(user, batch, change, progress)
          const last = changes.at(-1)
          // Part of the same transaction as the reverts. After a crash, a change is either
          // reverted with its record gone, or untouched with its record still there.
          if (last) deleteChanges.run(id, last.position)
          else finishBatch(id, progress, localize, error)
          return !last
        }),
      )
    }
    await removeDeletedFiles(services)
    const space = { userId: user.id, workspaceId, node: null }
    // The null comes first, so a connection id that `user` brings along at runtime replaces it.
    const actor = { connectionId: null, ...user }
    realtime.publishNotesDeleted(space, progress.deletedNoteIds, actor)
    for (const note of progress.restored) realtime.publishNoteUpdated(note, actor)
    realtime.publishTreeChanged(space, 'import-undone')
  }

  function finishBatch(
    id: string,
    { reasonsKept }: UndoProgress,
    localize: Localize,
    error: LocalizedText | undefined,
  ): void {
    const { result } = findBatch.get(id) as StoredBatch
    // A rollback replaces the report with its error, while an undo keeps the import's own report
    // and extends its warnings.
    const report = error ? { errors: [{ message: localize(error) }] } : parseStoredJson<PackageReport>(result)
    const warnings = reasonsKept.map((message) => ({ type: 'kept', message: localize(message) }))
    db.prepare('UPDATE import_batches SET status = ?, undoneAt = ?, result = ? WHERE id = ?').run(
      error ? 'failed' : 'undone',
      error ? null : serverTimestamp(),
      JSON.stringify({ ...report, warnings: [...(report.warnings ?? []), ...warnings] }),
      id,
    )
  }

  function revertChange(
    user: Principal,
    { id: batchId, workspaceId }: StoredBatch,
    change: StoredChange,
    progress: UndoProgress,
  ): void {
    const { kind, thing: key, before, after } = change
    const { db } = cachedLibrary
    if (kind === 'member') {
      if (workspaceId) removeMember(key, workspaceId, before, after)
    } else if (kind === 'grant') {
      // For grants, `thing` holds the user id and the node key, separated by a space.
      const [userId, node] = key.split(' ')
      // Exclusions stay until their node is deleted.
      if (after.right === 'none') return
      // Comparing the right leaves a grant alone if it was given another right after the import.
      db.prepare('DELETE FROM node_grants WHERE userId = ? AND node = ? AND right = ?').run(userId, node, after.right)
    } else if (kind === 'file') {
      // Other notes may use the file by now.
      if (!isFileInUse(db, key)) db.prepare('DELETE FROM attachments WHERE id = ?').run(key)
    } else if (kind === 'tag') {
      // A tag that some note still uses stays, including notes that were tagged after the import
      // or couldn't be reverted.
      db.prepare('DELETE FROM tags WHERE id = ? AND id NOT IN (SELECT tagId FROM note_tags)').run(key)
    } else {
      const objections = findCurrentObjections(user, batchId, change, progress)
      if (!objections) revertNode(user, change, progress)
      else {
        // Also done when the list of reasons is empty. A folder that stays for its content thus
        // isn't reported as something new in its parent folder.
        progress.keptIds.add(key)
        // With 97 reasons collected, three more fit; at 100 the slice is empty.
        progress.reasonsKept.push(...objections.slice(0, maxReasons - progress.reasonsKept.length))
      }
    }
  }

  /** undefined: the node can be reverted. An empty list: a folder that stays only because of its content. */
  function findCurrentObjections(
    user: Principal,
    batchId: string,
    change: StoredChange,
    progress: UndoProgress,
  ): LocalizedText[] | undefined {
    try {
      const objections = findObjections(user, batchId, change, progress)
      if (objections.length > 0) return objections
    } catch (error) {
      // Only expected refusals, such as a missing right, may keep a node. Other errors must
      // escape, so that the transaction is rolled back.
      if (!(error instanceof HttpError)) throw error
      return [error.text]
    }
    const isFolder = change.kind === 'notebook' && !change.before
    // The contents were handled earlier, so children found now are ones that stayed. Deleting
    // their folder would take away their place, so it stays too, without a reason of its own.
    return isFolder && findChildren.get({ key: notebookKey(change.thing) }) ? [] : undefined
  }

  function revertNode(user: Principal, { kind, thing: nodeId, before }: StoredChange, progress: UndoProgress): void {
    const { db } = cachedLibrary
    const origin = before?.origin as Record<'sourceState' | 'storedState', string> | undefined
    const restoreOrigin = (key: NodeKey) =>
      origin &&
      db
        .prepare('UPDATE import_origins SET sourceState = ?, storedState = ? WHERE node = ?')
        .run(origin.sourceState, origin.storedState, key)
    if (kind === 'note' && before) {
      // The note exists here: `findObjections` reports a missing node as a conflict whenever there
      // is a former text to restore.
      const note = library.find(nodeId) as StoredNote
      beginVersion(library, note, 'edit')
      const { addedTags, origin: _, version, ...text } = before
      // Restoring is a new save, so the note gets a new version instead of its old number. Say
      // import A left version 1, import B made it 2, and undoing B makes it 3: the update below
      // changes A's record from 1 to 3, so A still matches the note.
      saveText(library, user, note, text as NoteFields, note.version)
      // Earlier imports have to find their own version of the note, or they couldn't be undone any more.
      db.prepare(
        `UPDATE import_changes SET after = json_set(after, '$.version', ?)
         WHERE kind = 'note' AND thing = ? AND json_extract(after, '$.version') = ?`,
      ).run(note.version, nodeId, version ?? null)
      // Tags that the note already had before the import aren't in this list and stay.
      for (const tagId of addedTags as string[]) {
        db.prepare('DELETE FROM note_tags WHERE noteId = ? AND tagId = ?').run(nodeId, tagId)
      }
      restoreOrigin(noteKey(nodeId))
      progress.restored.push(note)
    } else if (kind === 'note') {
      deleteNote(db, nodeId)
      progress.deletedNoteIds.push(nodeId)
    } else if (before) {
      writeFolderContent(db, nodeId, before)
      restoreOrigin(notebookKey(nodeId))
    } else {
      // The folder only contains deleted nodes now.
      promoteChildren(db, notebookKey(nodeId))
      db.prepare('DELETE FROM notebooks WHERE id = ?').run(nodeId)
    }
  }

  // Restores the former role, or removes the membership if the import created it. Both statements
  // require the role that the import set, so a role changed later is left as it is.
  function removeMember(
    userId: string,
    workspaceId: string,
    before: StoredChange['before'],
    after: StoredChange['after'],
  ): void {
    const change = before
      ? 'UPDATE workspace_members SET role = @before WHERE workspaceId = @workspaceId AND userId = @userId AND role = @after'
      : 'DELETE FROM workspace_members WHERE workspaceId = @workspaceId AND userId = @userId AND role = @after'
    const { changes } = db.prepare(change).run({ workspaceId, userId, before: before?.role ?? null, after: after.role })
    // Nothing was changed, so the user's invitation links must not be limited either.
    if (changes === 0) return
    limits.limitInWorkspace(userId, workspaceId)
    limits.endOwnLinks(userId)
  }

  // An error is what makes `revertAll` a rollback: rights on nodes aren't checked, and the batch
  // ends as 'failed' instead of 'undone'.
  async function rollBackFailed(user: Principal, id: string, localize: Localize, error: LocalizedText): Promise<void> {
    await revertAll(user, requireBatch(user, id), localize, error)
  }

  /** Rolls back interrupted imports, and completes interrupted undos. Call once, when the server starts. */
  function rollBackInterrupted(): void {
    // An import that never completed has no `completedAt`. The comparison with NULL isn't true, so
    // its records remain available for the rollback below.
    db.prepare(
      `DELETE FROM import_changes WHERE batchId IN (
         SELECT id FROM import_batches WHERE completedAt < datetime('now', '-${undoDays + 1} days'))`,
    ).run()
    const batches = db.prepare("SELECT * FROM import_batches WHERE status = 'running'").all() as StoredBatch[]
    for (const batch of batches) {
      activeUndos.add(batch.id)
      // `completedAt` is set by the import's last transaction. If it is there, an undo was
      // interrupted and is completed; otherwise the import itself was cut off and is rolled back.
      const error = batch.completedAt ? undefined : interrupted
      // Not awaited, so the server can start meanwhile. No request supplies a language here, so
      // reports are stored in English.
      revertAll({ id: batch.userId }, batch, ({ en }) => en, error)
        .catch((error) => {
          // A closed database means that the server is stopping again. The batch stays 'running'
          // in either case, so the next start retries it.
          if (db.open) console.error('An import will be rolled back at the next start:', error)
        })
        .finally(() => activeUndos.delete(batch.id))
    }
  }

  return { list, get, undo, rollBackFailed, rollBackInterrupted }
}

const interrupted: LocalizedText = {
  en: 'The server was stopped during the import.',
  zh: '导入期间服务器已停止',
}

/**
 * Decides from the stored row and the active set whether an undo is possible. `undo` relies on
 * this as well, so what is displayed and what is enforced can't differ.
 */
function describeUndo(
  { status, completedAt }: Pick<StoredBatch, 'status' | 'completedAt'>,
  isActive: boolean,
  localize: Localize,
): NonNullable<ImportBatch['undo']> {
  // The stored time has a space and no zone; it is turned into ISO form and read as UTC. The
  // window adds 30 × 86,400,000 = 2,592,000,000 ms.
  const expiry = new Date(Date.parse(`${(completedAt ?? '').replace(' ', 'T')}Z`) + undoDays * 86_400_000)
  // 'running' without an active undo: an interrupted one, which can continue.
  const isStored = status === 'completed' || status === 'running'
  // An import that is still being written is 'running' as well, but without `completedAt` its
  // expiry is NaN, so it can't be undone halfway.
  if (!isStored || isActive || Number.isNaN(expiry.getTime())) {
    const reasons: Record<string, LocalizedText> = {
      undone: { en: 'This import has been undone.', zh: '本批次已撤销。' },
      failed: { en: 'This import failed, and nothing was imported.', zh: '本次导入失败，没有写入任何内容。' },
    }
    const running = { en: 'The import is still running.', zh: '导入仍在进行。' }
    return { available: false, reason: localize(reasons[status] ?? running) }
  }
  const expiresAt = serverTimestamp(expiry)
  // Both values come from `serverTimestamp` and are compared as text.
  if (expiresAt > serverTimestamp()) return { available: true, expiresAt }
  const reason = localize({ en: 'An import can be undone for 30 days.', zh: '导入超过 30 天，不能再撤销。' })
  return { available: false, expiresAt, reason }
}
