import { inflateSync } from 'node:zlib'
import type { ImportBatch, PackageReport } from '@/api/routes/packageImports'
import { removeGoneFiles } from '../../attachments'
import { isFileInUse } from '../../fileUses'
import { createInvitationLimits } from '../../invitationLimits'
import { parseOwn } from '../../json'
import { findNotebook } from '../../notes/folders'
import type { Library } from '../../notes/library'
import { deleteNote, findNote, type NoteFields, type StoredNote, saveText } from '../../notes/notes'
import { serverTimestamp } from '../../notes/time'
import { notebookKey, noteKey, promoteChildren } from '../../notes/tree'
import { beginVersion } from '../../notes/versions'
import { forbidden, notFound, Refusal, type Said, type Say } from '../../refusal'
import type { Services } from '../../services'
import type { Asker, NodeKey, SignedInUser } from '../../types'
import type { Change } from './write'

interface StoredBatch extends Omit<ImportBatch, 'counts' | 'result' | 'undo'> {
  userId: string
  counts: string
  result: string
}

interface StoredChange extends Omit<Change, 'before' | 'after'> {
  before: Record<string, unknown> | null
  after: Record<string, unknown>
}

const undoDays = 30

/** The packages that somebody has imported, and the way back. */
export function createHistory(services: Services, library: Library) {
  const { db, transaction, realtime } = services
  const limits = createInvitationLimits(services)
  const findBatch = db.prepare('SELECT * FROM import_batches WHERE id = ?')

  function list(user: Asker, limit: number): ImportBatch[] {
    const rows = db
      .prepare('SELECT * FROM import_batches WHERE userId = ? ORDER BY createdAt DESC, rowid DESC LIMIT ?')
      .all(user.id, limit) as StoredBatch[]
    return rows.map(({ userId: _, result: __, ...row }) => ({ ...row, counts: parseOwn(row.counts) }))
  }

  function rowOf(user: Asker, id: string): StoredBatch {
    const row = findBatch.get(id) as StoredBatch | undefined
    if (row?.userId !== user.id) throw notFound()
    return row
  }

  function get(user: Asker, id: string, say: Say): ImportBatch {
    const { userId: _, counts, result, ...row } = rowOf(user, id)
    return { ...row, counts: parseOwn(counts), result: parseOwn<PackageReport>(result), undo: undoOf(row, say) }
  }

  /** Everything goes back to what it was, or, when somebody has gone on from there, nothing does. */
  async function undo(user: SignedInUser, id: string, say: Say): Promise<ImportBatch> {
    const row = rowOf(user, id)
    const space = { userId: user.id, workspaceId: row.workspaceId ?? null, node: null }
    const { gone, restored } = transaction(() => {
      const state = undoOf(rowOf(user, id), say)
      if (!state.available) {
        throw new Refusal(409, 'UNDO_UNAVAILABLE', { en: state.reason ?? '', zh: state.reason ?? '' })
      }
      const changes = readChanges(id)
      // Whoever brought members may have lost their say in them since.
      const hasMembers = changes.some(({ kind }) => kind === 'member' || kind === 'grant')
      if (hasMembers) library.access.require(user, 'manage', space)
      const conflicts = findConflicts(user, id, changes, say)
      if (conflicts.length > 0) {
        const said = {
          en: 'Some of it has changed since the import, so nothing was undone.',
          zh: '导入后已有新的本地修改，未执行撤销',
        }
        throw new Refusal(409, 'UNDO_CONFLICT', said, { conflicts })
      }
      const done = takeBack(user, row, changes)
      db.prepare("UPDATE import_batches SET status = 'undone', undoneAt = ? WHERE id = ?").run(serverTimestamp(), id)
      db.prepare('DELETE FROM import_changes WHERE batchId = ?').run(id)
      return done
    })
    await removeGoneFiles(services)
    realtime.publishNotesDeleted(space, gone, user)
    for (const note of restored) realtime.publishNoteUpdated(note, user)
    realtime.publishNotesImported(space, 'import-undone')
    return get(user, id, say)
  }

  function readChanges(batchId: string): StoredChange[] {
    const rows = db.prepare('SELECT * FROM import_changes WHERE batchId = ? ORDER BY position').all(batchId) as {
      kind: Change['kind']
      thing: string
      before: Buffer | null
      after: string
    }[]
    return rows.map(({ kind, thing, before, after }) => ({
      kind,
      thing,
      before: before && parseOwn(inflateSync(before).toString()),
      after: parseOwn(after),
    }))
  }

  function findConflicts(user: Asker, batchId: string, changes: readonly StoredChange[], say: Say): string[] {
    const conflicts: string[] = []
    const object = (en: string, zh: string) => conflicts.push(say({ en, zh }))
    const own = new Set(changes.map(({ thing }) => thing))
    const isCommented = db.prepare('SELECT 1 FROM note_comments WHERE noteId = ? LIMIT 1')
    const isShared = db.prepare('SELECT 1 FROM note_shares WHERE noteId = ? LIMIT 1')
    const findLater = db.prepare(
      `SELECT 1 FROM import_changes JOIN import_batches ON import_batches.id = batchId
       WHERE thing = ? AND batchId <> ? AND status = 'completed'
         AND import_batches.rowid > (SELECT rowid FROM import_batches WHERE id = ?)`,
    )
    const findInside = db.prepare(
      `SELECT id, name, 'notebook:' || id AS node FROM notebooks WHERE treeParent = @key AND isDeleted = 0
       UNION ALL SELECT id, title, 'note:' || id FROM notes WHERE treeParent = @key AND isTrashed = 0`,
    )
    for (const { kind, thing, before, after } of changes) {
      if (kind !== 'note' && kind !== 'notebook') continue
      const here = kind === 'note' ? library.find(thing) : findNotebook(db, thing)
      if (!here) {
        // What was deleted needs no undoing, unless an old text was to come back.
        if (before) object('Something that the import changed has been deleted.', '导入时更新过的内容已被删除')
        continue
      }
      const isNote = 'isTrashed' in here
      const name = (isNote ? here.title : here.name) || '—'
      if (!library.access.may(user, 'maintain', here)) throw forbidden()
      if (isNote ? here.version !== after.version : here.name !== after.name || here.icon !== after.icon) {
        object(`“${name}” has been changed since.`, `「${name}」在导入后被修改`)
      } else if (here.treeParent !== after.treeParent) {
        object(`“${name}” has been moved since.`, `「${name}」在导入后被移动`)
      } else if (findLater.get(thing, batchId, batchId)) {
        object(
          `A later import has changed “${name}”. Undo that one first.`,
          `之后的导入更新了「${name}」，请先撤销那次导入`,
        )
      }
      if (before) continue
      if (isNote && isCommented.get(thing)) object(`“${name}” has comments.`, `「${name}」已有评论`)
      if (isNote && isShared.get(thing)) object(`“${name}” has share links.`, `「${name}」已有分享链接`)
      const inside = findInside.all({ key: here.node }) as { id: string; name: string; node: NodeKey }[]
      for (const { id, name: itsName, node } of inside) {
        if (own.has(id)) continue
        const shown = (library.access.may(user, 'read', { ...here, node }) && itsName) || '—'
        object(`“${name}” holds something new: “${shown}”.`, `「${name}」中有新的内容：「${shown}」`)
      }
    }
    return conflicts
  }

  /** In reverse: what hangs on something goes before it. */
  function takeBack(user: SignedInUser, { workspaceId }: StoredBatch, changes: readonly StoredChange[]) {
    const gone: string[] = []
    const restored: StoredNote[] = []
    const reversed = [...changes].reverse()
    const followVersion = db.prepare(
      `UPDATE import_changes SET after = json_set(after, '$.version', ?)
       WHERE kind = 'note' AND thing = ? AND json_extract(after, '$.version') = ?`,
    )
    const keepOrigin = db.prepare('UPDATE import_origins SET sourceState = ?, storedState = ? WHERE node = ?')
    for (const { kind, thing, before, after } of reversed) {
      const origin = before?.origin as Record<'sourceState' | 'storedState', string> | undefined
      if (kind === 'note' && before) {
        const note = library.find(thing) as StoredNote
        beginVersion(library, note, 'edit')
        const { addedTags, origin: _, version, ...text } = before
        saveText(library, user, note, text as NoteFields, note.version)
        // For the imports before this one, nobody has touched it.
        followVersion.run(note.version, thing, version ?? null)
        for (const tagId of addedTags as string[]) {
          db.prepare('DELETE FROM note_tags WHERE noteId = ? AND tagId = ?').run(thing, tagId)
        }
        if (origin) keepOrigin.run(origin.sourceState, origin.storedState, noteKey(thing))
        restored.push(note)
      } else if (kind === 'note' && findNote(db, thing)) {
        deleteNote(db, thing)
        gone.push(thing)
      } else if (kind === 'notebook' && before) {
        db.prepare('UPDATE notebooks SET name = ?, icon = ? WHERE id = ?').run(before.name, before.icon, thing)
        if (origin) keepOrigin.run(origin.sourceState, origin.storedState, notebookKey(thing))
      } else if (kind === 'notebook') {
        // Only what lies in the trash is left in it.
        promoteChildren(db, notebookKey(thing))
        db.prepare('DELETE FROM notebooks WHERE id = ?').run(thing)
      } else if (kind === 'member' && workspaceId) {
        const change = before
          ? 'UPDATE workspace_members SET role = @before WHERE workspaceId = @workspaceId AND userId = @thing AND role = @after'
          : 'DELETE FROM workspace_members WHERE workspaceId = @workspaceId AND userId = @thing AND role = @after'
        const { changes: taken } = db
          .prepare(change)
          .run({ workspaceId, thing, before: before?.role ?? null, after: after.role })
        if (taken > 0) {
          limits.limitInWorkspace(thing, workspaceId)
          limits.endOwnLinks(thing)
        }
      } else if (kind === 'grant') {
        const [userId, node] = thing.split(' ')
        db.prepare('DELETE FROM node_grants WHERE userId = ? AND node = ? AND right = ?').run(userId, node, after.right)
      }
    }
    for (const { kind, thing } of reversed) {
      // Others may have put them to use.
      if (kind === 'file' && !isFileInUse(db, thing)) db.prepare('DELETE FROM attachments WHERE id = ?').run(thing)
      if (kind === 'tag') {
        db.prepare('DELETE FROM tags WHERE id = ? AND id NOT IN (SELECT tagId FROM note_tags)').run(thing)
      }
    }
    return { gone, restored }
  }

  /** Once, when the server starts. */
  function settleInterrupted(): void {
    const result = { errors: [{ type: 'interrupted', message: 'The server was stopped during the import.' }] }
    db.prepare("UPDATE import_batches SET status = 'failed', result = ? WHERE status = 'running'").run(
      JSON.stringify(result),
    )
    db.prepare(
      `DELETE FROM import_changes WHERE batchId IN (
         SELECT id FROM import_batches WHERE completedAt < datetime('now', '-${undoDays + 1} days'))`,
    ).run()
  }

  return { list, get, undo, settleInterrupted }
}

function undoOf({ status, completedAt }: Pick<StoredBatch, 'status' | 'completedAt'>, say: Say) {
  const end = new Date(Date.parse(`${(completedAt ?? '').replace(' ', 'T')}Z`) + undoDays * 86_400_000)
  if (status !== 'completed' || Number.isNaN(end.getTime())) {
    const reasons: Record<string, Said> = {
      undone: { en: 'This import has been undone.', zh: '本批次已撤销。' },
      failed: { en: 'This import failed, so nothing of it is here.', zh: '本次导入失败，没有写入任何内容。' },
    }
    const running = { en: 'The import is still running.', zh: '导入仍在进行。' }
    return { available: false, reason: say(reasons[status] ?? running) }
  }
  const expiresAt = serverTimestamp(end)
  if (expiresAt > serverTimestamp()) return { available: true, expiresAt }
  const reason = say({ en: 'An import can be undone for 30 days.', zh: '导入超过 30 天，不能再撤销。' })
  return { available: false, expiresAt, reason }
}
