import type { ImportBatch, PackageReport } from '@/api/routes/packageImports'
import { removeDeletedFiles } from '../../files/attachments'
import { isFileInUse } from '../../files/fileUses'
import { forbidden, HttpError, type Localize, type LocalizedText, notFound } from '../../httpError'
import { writeFolderContent } from '../../notes/folderFields'
import { findNotebook } from '../../notes/folders'
import type { Library } from '../../notes/library'
import { deleteNote, type NoteFields, type StoredNote, saveText } from '../../notes/notes'
import { serverTimestamp } from '../../notes/time'
import { notebookKey, noteKey, promoteChildren } from '../../notes/tree'
import { beginVersion } from '../../notes/versions'
import { parseStoredJson } from '../../requests/json'
import { createInvitationLimits } from '../../rights/invitationLimits'
import type { Services } from '../../services'
import type { NodeKey, Principal, SignedInUser } from '../../types'
import { withStatementCache } from '../statementCache'
import { lastChanges, type StoredChange } from './changes'

interface StoredBatch extends Omit<ImportBatch, 'counts' | 'result' | 'undo'> {
  userId: string
  counts: string
  result: string
}

interface UndoProgress {
  gone: string[]
  restored: StoredNote[]
  /** Rolls back an import that didn't complete. This needs no rights on its nodes. */
  isRollback: boolean
  /** Ids of nodes that stay, since they were changed after the import. */
  kept: Set<string>
  stays: LocalizedText[]
}

const undoDays = 30
/** Changes per transaction. */
const maxAtOnce = 50
const maxNamed = 100

/** Lists the packages that a user has imported, and undoes imports. */
export function createHistory(services: Services, library: Library) {
  const { db, transaction, realtime, scheduler } = services
  const cached = withStatementCache(library)
  const limits = createInvitationLimits(services)
  const activeUndos = new Set<string>()
  const findBatch = db.prepare('SELECT * FROM import_batches WHERE id = ?')
  const findLater = db.prepare(
    `SELECT 1 FROM import_changes JOIN import_batches ON import_batches.id = batchId
     WHERE thing = ? AND batchId <> ? AND status = 'completed'
       AND import_batches.rowid > (SELECT rowid FROM import_batches WHERE id = ?)`,
  )
  const isCommented = db.prepare('SELECT 1 FROM note_comments WHERE noteId = ? LIMIT 1')
  const isShared = db.prepare('SELECT 1 FROM note_shares WHERE noteId = ? LIMIT 1')
  const findInside = db.prepare(
    `SELECT id, name, 'notebook:' || id AS node FROM notebooks WHERE treeParent = @key AND isDeleted = 0
     UNION ALL SELECT id, title, 'note:' || id FROM notes WHERE treeParent = @key AND isTrashed = 0`,
  )
  const isOwn = db.prepare('SELECT 1 FROM import_changes WHERE thing = ? AND batchId = ?')
  const dropChanges = db.prepare('DELETE FROM import_changes WHERE batchId = ? AND position >= ?')

  function list(user: Principal, limit: number): ImportBatch[] {
    const rows = db
      .prepare('SELECT * FROM import_batches WHERE userId = ? ORDER BY createdAt DESC, rowid DESC LIMIT ?')
      .all(user.id, limit) as StoredBatch[]
    return rows.map(({ userId: _, result: __, ...row }) => ({ ...row, counts: parseStoredJson(row.counts) }))
  }

  function rowOf(user: Principal, id: string): StoredBatch {
    const row = findBatch.get(id) as StoredBatch | undefined
    if (row?.userId !== user.id) throw notFound()
    return row
  }

  function get(user: Principal, id: string, localize: Localize): ImportBatch {
    const { userId: _, counts, result, ...row } = rowOf(user, id)
    const undo = undoOf(row, activeUndos.has(id), localize)
    return { ...row, counts: parseStoredJson(counts), result: parseStoredJson<PackageReport>(result), undo }
  }

  /**
   * Undoes an import completely. Throws without changing anything if its records were changed since. Runs in several
   * transactions: records that are changed in the meantime stay, and are listed in the report.
   */
  async function undo(user: SignedInUser, id: string, localize: Localize): Promise<ImportBatch> {
    const batch = rowOf(user, id)
    const { available, reason = '' } = undoOf(batch, activeUndos.has(id), localize)
    if (!available) throw new HttpError(409, 'UNDO_UNAVAILABLE', { en: reason, zh: reason })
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
      db.prepare("UPDATE import_batches SET status = 'running' WHERE id = ?").run(id)
      await revertAll(user, batch, localize)
    } finally {
      activeUndos.delete(id)
    }
    return get(user, id, localize)
  }

  async function findConflicts(user: Principal, { id, workspaceId = null }: StoredBatch): Promise<LocalizedText[]> {
    const conflicts: LocalizedText[] = []
    let below: number | undefined
    do {
      below = await scheduler.runTask(user.id, () => {
        const changes = lastChanges(cached.db, id, maxAtOnce, below)
        for (const change of changes) {
          // The user may have lost the right to manage members since the import.
          if (change.kind === 'member' || change.kind === 'grant') {
            library.access.require(user, 'manage', { userId: user.id, workspaceId, node: null })
          }
          if (conflicts.length < maxNamed) conflicts.push(...objectionsTo(user, id, change))
        }
        return changes.at(-1)?.position
      })
    } while (below !== undefined)
    return conflicts.reverse()
  }

  /** Reasons why a folder or note can't be restored or deleted. Other records never prevent an undo. */
  function objectionsTo(
    user: Principal,
    batchId: string,
    { kind, thing: key, before, after }: StoredChange,
    { isRollback, kept }: Pick<UndoProgress, 'isRollback' | 'kept'> = { isRollback: false, kept: new Set() },
  ): LocalizedText[] {
    if (kind !== 'note' && kind !== 'notebook') return []
    const here = kind === 'note' ? library.find(key) : findNotebook(cached.db, key)
    // A deleted node is only a conflict if its former text has to be restored.
    if (!here) {
      const message = {
        en: 'Content that the import updated has been deleted.',
        zh: '导入时更新过的内容已被删除',
      }
      return before ? [message] : []
    }
    const objections: LocalizedText[] = []
    const object = (en: string, zh: string) => objections.push({ en, zh })
    const isNote = 'isTrashed' in here
    const name = (isNote ? here.title : here.name) || '—'
    if (!isRollback && !library.access.may(user, 'maintain', here)) throw forbidden()
    if (isNote ? here.version !== after.version : here.name !== after.name || here.icon !== after.icon) {
      object(`“${name}” has been changed since.`, `「${name}」在导入后被修改`)
    } else if (here.treeParent !== after.treeParent) {
      object(`“${name}” has been moved since.`, `「${name}」在导入后被移动`)
    } else if (findLater.get(key, batchId, batchId)) {
      object(
        `A later import has changed “${name}”. Undo that one first.`,
        `之后的导入更新了「${name}」，请先撤销那次导入`,
      )
    }
    if (before) return objections
    if (isNote && isCommented.get(key)) object(`“${name}” has comments.`, `「${name}」已有评论`)
    if (isNote && isShared.get(key)) object(`“${name}” has share links.`, `「${name}」已有分享链接`)
    const inside = findInside.all({ key: here.node }) as { id: string; name: string; node: NodeKey }[]
    for (const { id, name: itsName, node } of inside) {
      if (kept.has(id) || isOwn.get(id, batchId)) continue
      const shown = (library.access.may(user, 'read', { ...here, node }) && itsName) || '—'
      object(`“${name}” holds something new: “${shown}”.`, `「${name}」中有新的内容：「${shown}」`)
    }
    return objections
  }

  /**
   * Reverts the changes of an import, newest first, in several transactions. Also used for imports that failed, and for
   * imports and undos that a restart has interrupted. `error`: why the import failed.
   */
  async function revertAll(
    user: Principal,
    batch: StoredBatch,
    localize: Localize,
    error?: LocalizedText,
  ): Promise<void> {
    const { id, workspaceId = null } = batch
    const progress: UndoProgress = {
      isRollback: error !== undefined,
      gone: [],
      restored: [],
      kept: new Set(),
      stays: [],
    }
    let isDone = false
    while (!isDone) {
      isDone = await scheduler.runTask(user.id, () =>
        transaction(() => {
          const changes = lastChanges(cached.db, id, maxAtOnce)
          for (const change of changes) revertChange(user, batch, change, progress)
          const last = changes.at(-1)
          if (last) dropChanges.run(id, last.position)
          else settle(id, progress, localize, error)
          return !last
        }),
      )
    }
    await removeDeletedFiles(services)
    const space = { userId: user.id, workspaceId, node: null }
    const actor = { connectionId: null, ...user }
    realtime.publishNotesDeleted(space, progress.gone, actor)
    for (const note of progress.restored) realtime.publishNoteUpdated(note, actor)
    realtime.publishNotesImported(space, 'import-undone')
  }

  function settle(id: string, { stays }: UndoProgress, localize: Localize, error: LocalizedText | undefined): void {
    const { result } = findBatch.get(id) as StoredBatch
    const report = error ? { errors: [{ message: localize(error) }] } : parseStoredJson<PackageReport>(result)
    const warnings = stays.map((message) => ({ type: 'kept', message: localize(message) }))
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
    const { db } = cached
    if (kind === 'member') {
      if (workspaceId) removeMember(key, workspaceId, before, after)
    } else if (kind === 'grant') {
      const [userId, node] = key.split(' ')
      // Exclusions stay until their node is deleted.
      if (after.right === 'none') return
      db.prepare('DELETE FROM node_grants WHERE userId = ? AND node = ? AND right = ?').run(userId, node, after.right)
    } else if (kind === 'file') {
      // Other notes may use the file by now.
      if (!isFileInUse(db, key)) db.prepare('DELETE FROM attachments WHERE id = ?').run(key)
    } else if (kind === 'tag') {
      db.prepare('DELETE FROM tags WHERE id = ? AND id NOT IN (SELECT tagId FROM note_tags)').run(key)
    } else {
      const objections = objectionsWhile(user, batchId, change, progress)
      if (!objections) revertNode(user, change, progress)
      else {
        progress.kept.add(key)
        progress.stays.push(...objections.slice(0, maxNamed - progress.stays.length))
      }
    }
  }

  /** undefined: the node can be reverted. An empty list: a folder that stays only because of its content. */
  function objectionsWhile(
    user: Principal,
    batchId: string,
    change: StoredChange,
    progress: UndoProgress,
  ): LocalizedText[] | undefined {
    try {
      const objections = objectionsTo(user, batchId, change, progress)
      if (objections.length > 0) return objections
    } catch (error) {
      if (!(error instanceof HttpError)) throw error
      return [error.text]
    }
    const isFolder = change.kind === 'notebook' && !change.before
    return isFolder && findInside.get({ key: notebookKey(change.thing) }) ? [] : undefined
  }

  function revertNode(user: Principal, { kind, thing: nodeKey, before }: StoredChange, progress: UndoProgress): void {
    const { db } = cached
    const origin = before?.origin as Record<'sourceState' | 'storedState', string> | undefined
    const keepOrigin = (key: NodeKey) =>
      origin &&
      db
        .prepare('UPDATE import_origins SET sourceState = ?, storedState = ? WHERE node = ?')
        .run(origin.sourceState, origin.storedState, key)
    if (kind === 'note' && before) {
      const note = library.find(nodeKey) as StoredNote
      beginVersion(library, note, 'edit')
      const { addedTags, origin: _, version, ...text } = before
      saveText(library, user, note, text as NoteFields, note.version)
      // Earlier imports have to find their own version of the note, or they couldn't be undone any more.
      db.prepare(
        `UPDATE import_changes SET after = json_set(after, '$.version', ?)
         WHERE kind = 'note' AND thing = ? AND json_extract(after, '$.version') = ?`,
      ).run(note.version, nodeKey, version ?? null)
      for (const tagId of addedTags as string[]) {
        db.prepare('DELETE FROM note_tags WHERE noteId = ? AND tagId = ?').run(nodeKey, tagId)
      }
      keepOrigin(noteKey(nodeKey))
      progress.restored.push(note)
    } else if (kind === 'note') {
      deleteNote(db, nodeKey)
      progress.gone.push(nodeKey)
    } else if (before) {
      writeFolderContent(db, nodeKey, before)
      keepOrigin(notebookKey(nodeKey))
    } else {
      // The folder only contains deleted nodes now.
      promoteChildren(db, notebookKey(nodeKey))
      db.prepare('DELETE FROM notebooks WHERE id = ?').run(nodeKey)
    }
  }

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
    if (changes === 0) return
    limits.limitInWorkspace(userId, workspaceId)
    limits.endOwnLinks(userId)
  }

  async function giveUp(user: Principal, id: string, localize: Localize, error: LocalizedText): Promise<void> {
    await revertAll(user, rowOf(user, id), localize, error)
  }

  /** Rolls back interrupted imports, and completes interrupted undos. Call once, when the server starts. */
  function rollBackInterrupted(): void {
    db.prepare(
      `DELETE FROM import_changes WHERE batchId IN (
         SELECT id FROM import_batches WHERE completedAt < datetime('now', '-${undoDays + 1} days'))`,
    ).run()
    const batches = db.prepare("SELECT * FROM import_batches WHERE status = 'running'").all() as StoredBatch[]
    for (const batch of batches) {
      activeUndos.add(batch.id)
      const error = batch.completedAt ? undefined : interrupted
      revertAll({ id: batch.userId }, batch, ({ en }) => en, error)
        .catch((error) => {
          if (db.open) console.error('An import will be rolled back at the next start:', error)
        })
        .finally(() => activeUndos.delete(batch.id))
    }
  }

  return { list, get, undo, giveUp, rollBackInterrupted }
}

const interrupted: LocalizedText = {
  en: 'The server was stopped during the import.',
  zh: '导入期间服务器已停止',
}

function undoOf(
  { status, completedAt }: Pick<StoredBatch, 'status' | 'completedAt'>,
  isUnderWay: boolean,
  localize: Localize,
): NonNullable<ImportBatch['undo']> {
  const end = new Date(Date.parse(`${(completedAt ?? '').replace(' ', 'T')}Z`) + undoDays * 86_400_000)
  // 'running' without an active undo: an interrupted one, which can continue.
  const isStored = status === 'completed' || status === 'running'
  if (!isStored || isUnderWay || Number.isNaN(end.getTime())) {
    const reasons: Record<string, LocalizedText> = {
      undone: { en: 'This import has been undone.', zh: '本批次已撤销。' },
      failed: { en: 'This import failed, and nothing was imported.', zh: '本次导入失败，没有写入任何内容。' },
    }
    const running = { en: 'The import is still running.', zh: '导入仍在进行。' }
    return { available: false, reason: localize(reasons[status] ?? running) }
  }
  const expiresAt = serverTimestamp(end)
  if (expiresAt > serverTimestamp()) return { available: true, expiresAt }
  const reason = localize({ en: 'An import can be undone for 30 days.', zh: '导入超过 30 天，不能再撤销。' })
  return { available: false, expiresAt, reason }
}
