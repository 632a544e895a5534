/*
 * Keeps one journal note per day and space, filed in folders by year and month, and tidies up the
 * folders of personal journals. The tables `journals` and `journal_folders` link days and periods
 * to ids; their rows may point to something deleted or moved, so lookups check the target and
 * creation replaces the row. Tidying runs in stages: `organizeJournals` moves notes and records
 * the folders they leave, `previewCleanup` lists the empty ones with a token, `cleanUp` accepts
 * only a matching token, and `undoCleanup` reverses it by the returned id.
 */
import { createHash, randomUUID } from 'node:crypto'
import { HttpError, type Localize, type LocalizedText, notFound } from '../httpError'
import { parseStoredJson } from '../requests/json'
import type { Database, SignedInUser, Space } from '../types'
import { findNotebook, insertNotebook } from './folders'
import type { NodeLibrary } from './nodeLibrary'
import { findNote, insertNote, type StoredNote } from './notes'
import { moveNode, notebookKey, noteKey, spaceIdOf } from './tree'

/** undefined if the note was moved to the recycle bin or to another space. */
export function findJournal(db: Database, space: Space, day: string): StoredNote | undefined {
  const id = db.prepare('SELECT noteId FROM journals WHERE space = ? AND day = ?').pluck().get(spaceIdOf(space), day)
  const note = id ? findNote(db, id as string) : undefined
  // A row whose note fails this test stays in the table; `createJournal` replaces it.
  return note && !note.isTrashed && spaceIdOf(note) === spaceIdOf(space) ? note : undefined
}

/**
 * Doesn't look for an existing journal: a second call for the same day makes another note and
 * points the row to that one. Call `findJournal` first.
 */
export function createJournal(
  library: NodeLibrary,
  user: SignedInUser,
  space: Space,
  day: string,
  localize: Localize,
): StoredNote {
  const { db } = library
  // The first seven characters are the month: "2026-12-05" gives "2026-12".
  const parent = notebookKey(findOrCreateFolder(db, space, day.slice(0, 7), localize))
  const { userId, workspaceId } = space
  const note = insertNote(library, user, { title: day, userId, workspaceId, parent })
  // A row left from a trashed or moved journal would otherwise compete with the new one for the
  // same day.
  db.prepare('DELETE FROM journals WHERE space = ? AND day = ?').run(spaceIdOf(space), day)
  db.prepare('INSERT INTO journals (noteId, userId, workspaceId, day) VALUES (?, ?, ?, ?)').run(
    note.id,
    ownerOf(space),
    workspaceId,
    day,
  )
  return note
}

/** Journals of a workspace have no `userId`. */
const ownerOf = ({ workspaceId, userId }: Space) => (workspaceId ? null : userId)

/** Finds or creates a journal folder. `period`: "2026-12", "2026", or "" for the root. It may have been renamed. */
function findOrCreateFolder(db: Database, space: Space, period: string, localize: Localize): string {
  const folderId = db
    .prepare('SELECT notebookId FROM journal_folders WHERE space = ? AND period = ?')
    .pluck()
    .get(spaceIdOf(space), period) as string | undefined
  const folder = folderId && findNotebook(db, folderId)
  // A usable folder is returned without a look at its parents, so a month folder that was moved
  // elsewhere within the space stays in use. One that is deleted or in another space is replaced
  // by a new folder.
  if (folder && !folder.isDeleted && spaceIdOf(folder) === spaceIdOf(space)) return folder.id
  // Each call handles one level and asks for the one above: "2026-12" needs "2026", which needs
  // "", which has no parent. For "" the split yields an empty year and no month, and the recursion
  // ends.
  const [year = '', month] = period.split('-')
  const parent = period ? notebookKey(findOrCreateFolder(db, space, month ? year : '', localize)) : null
  const id = insertNotebook(db, space, {
    name: localize(folderName(space, year, month)),
    icon: period ? '' : '📔',
    parent,
  })
  db.prepare('DELETE FROM journal_folders WHERE space = ? AND period = ?').run(spaceIdOf(space), period)
  db.prepare('INSERT INTO journal_folders (notebookId, userId, workspaceId, period) VALUES (?, ?, ?, ?)').run(
    id,
    ownerOf(space),
    space.workspaceId,
    period,
  )
  return id
}

/**
 * Used only when a folder is created, so the name keeps the language of that moment. "2026-12"
 * becomes "2026-12" or "2026年12月".
 */
function folderName({ workspaceId }: Space, year: string, month?: string): LocalizedText {
  if (month) return { en: `${year}-${month}`, zh: `${year}年${month}月` }
  if (year) return { en: year, zh: `${year}年` }
  return workspaceId ? { en: 'Workspace journal', zh: '工作区日记' } : { en: 'Personal journal', zh: '个人日记' }
}

interface ListedJournal {
  id: string
  title: string
  localDate: string
  updatedAt: string
}

/** Without the journals in `locked` folders. */
export function listJournals(db: Database, user: SignedInUser, locked: ReadonlySet<string>): ListedJournal[] {
  // For a personal space the value of `space` is the user's id, hence the same id twice. The
  // locked ids travel as one JSON parameter, whatever their number. Notes without a folder need
  // the `IS NULL` test, because `NULL NOT IN (…)` isn't true once the list has entries.
  return db
    .prepare(
      `SELECT notes.id, notes.title, journals.day AS localDate, notes.updatedAt FROM journals
       JOIN notes ON notes.id = noteId AND notes.isTrashed = 0 AND notes.workspaceId IS NULL AND notes.userId = ?
       WHERE journals.space = ?
         AND (notes.notebookId IS NULL OR notes.notebookId NOT IN (SELECT value FROM json_each(?)))
       ORDER BY day DESC`,
    )
    .all(user.id, user.id, JSON.stringify([...locked])) as ListedJournal[]
}

/**
 * Moves personal journals to the folders of their months. Records the folders they leave, for `previewCleanup`. Those
 * in `locked` folders stay, since other folders would reveal them.
 */
export function organizeJournals(db: Database, user: SignedInUser, locked: ReadonlySet<string>, localize: Localize) {
  const space = { userId: user.id, workspaceId: null }
  const countFolders = db.prepare('SELECT COUNT(*) FROM notebooks WHERE userId = ?').pluck()
  // New folders are counted by difference: 12 before and 15 after the loop make `foldersCreated`
  // 3.
  const before = countFolders.get(user.id) as number
  let moved = 0
  const journals = listJournals(db, user, locked)
  for (const { id, localDate } of journals) {
    const note = findNote(db, id) as StoredNote
    const folder = notebookKey(findOrCreateFolder(db, space, localDate.slice(0, 7), localize))
    // Already in the right month. Such journals are reported as `organized`: of 10 listed with 4
    // moved, that is 6. Those in locked folders appear in neither number.
    if (note.treeParent === folder) continue
    // Recorded only if the folder is the direct parent. A journal that lies below another node
    // doesn't leave the folder itself. Several journals may leave the same folder, which `OR
    // IGNORE` allows.
    if (note.notebookId && notebookKey(note.notebookId) === note.treeParent) {
      db.prepare('INSERT OR IGNORE INTO journal_old_folders (notebookId, userId) VALUES (?, ?)').run(
        note.notebookId,
        user.id,
      )
    }
    moveNode(db, noteKey(id), folder)
    moved += 1
  }
  const foldersCreated = (countFolders.get(user.id) as number) - before
  return {
    moved,
    foldersCreated,
    organized: journals.length - moved,
    skippedInvalidDate: 0,
    skippedWorkspaceJournal: 0,
  }
}

/**
 * Lists empty journal folders, and empty folders that journals were moved out of. Excludes folders with a password,
 * `locked` and shared ones, and those with nodes in the recycle bin.
 */
export function previewCleanup(db: Database, user: SignedInUser, locked: ReadonlySet<string>) {
  // Notes and subfolders count even when trashed or deleted, so a year folder isn't empty while a
  // deleted month folder still lies in it. `UNION` lists a folder once if both tables name it, and
  // the order by id keeps the token below stable.
  const folders = db
    .prepare(
      `SELECT id, name, treeParent,
         EXISTS (SELECT 1 FROM notes WHERE notes.treeParent = 'notebook:' || notebooks.id
           OR notes.notebookId = notebooks.id) AS hasNotes,
         EXISTS (SELECT 1 FROM notebooks AS below WHERE below.treeParent = 'notebook:' || notebooks.id) AS hasFolders,
         EXISTS (SELECT 1 FROM node_grants WHERE node = 'notebook:' || notebooks.id) OR passwordHash IS NOT NULL
           AS isClosed
       FROM notebooks WHERE userId = ? AND workspaceId IS NULL AND isDeleted = 0 AND id IN (
         SELECT notebookId FROM journal_old_folders WHERE userId = ?
         UNION SELECT notebookId FROM journal_folders WHERE space = ?) ORDER BY id`,
    )
    .all(user.id, user.id, user.id) as {
    id: string
    name: string
    hasNotes: number
    hasFolders: number
    isClosed: number
  }[]
  const isJournalFolder = db.prepare('SELECT 1 FROM journal_folders WHERE notebookId = ?')
  const isRemovable = ({ id, hasNotes, hasFolders, isClosed }: (typeof folders)[number]) =>
    !hasNotes && !hasFolders && !isClosed && !locked.has(id)
  const candidates = folders.filter(isRemovable).map(({ id, name }) => ({ id, name }))
  // Journal folders in use are expected, so only the other folders that can't be removed are
  // reported as blocked.
  const blocked = folders.filter((folder) => !isRemovable(folder) && !isJournalFolder.get(folder.id))
  // The token is a hash of the candidates' ids in order. It changes when a candidate is added or
  // drops out, but not when one is renamed.
  return {
    candidateCount: candidates.length,
    blockedCount: blocked.length,
    candidates,
    previewToken: createHash('sha256')
      .update(candidates.map(({ id }) => id).join(' '))
      .digest('hex'),
  }
}

export function cleanUp(
  db: Database,
  user: SignedInUser,
  locked: ReadonlySet<string>,
  previewToken: string,
  ids: readonly string[],
): { cleaned: number; cleanupId: string } {
  const preview = previewCleanup(db, user, locked)
  const allowed = new Set(preview.candidates.map(({ id }) => id))
  // The ids may be a part of the candidates, but the whole list must be as it was in the preview.
  // After a, b and c were shown and a and b removed, removing c takes a new preview.
  if (preview.previewToken !== previewToken || !ids.every((id) => allowed.has(id))) {
    throw new HttpError(409, 'STALE_PREVIEW', {
      en: 'The folders were changed in the meantime.',
      zh: '目录状态已经变化',
    })
  }
  // Only marks the folders, which is what lets `undoCleanup` bring them back.
  for (const id of ids) db.prepare('UPDATE notebooks SET isDeleted = 1 WHERE id = ?').run(id)
  const cleanupId = randomUUID()
  db.prepare('INSERT INTO journal_cleanups (id, userId, notebookIds) VALUES (?, ?, ?)').run(
    cleanupId,
    user.id,
    JSON.stringify(ids),
  )
  return { cleaned: ids.length, cleanupId }
}

export function undoCleanup(
  db: Database,
  user: SignedInUser,
  cleanupId: string,
): { restored: number; alreadyActive: number } {
  const stored = db
    .prepare('SELECT notebookIds FROM journal_cleanups WHERE id = ? AND userId = ?')
    .pluck()
    .get(cleanupId, user.id) as string | undefined
  if (!stored) throw notFound()
  // Folders that no longer exist drop out here. The undo fails only if none is left.
  const folders = parseStoredJson<string[]>(stored).flatMap((id) => findNotebook(db, id) ?? [])
  if (folders.length === 0) {
    throw new HttpError(410, 'GONE', {
      en: 'These folders were deleted permanently.',
      zh: '这些目录已被永久删除，无法恢复',
    })
  }
  // The stored row is kept, so an undo can be repeated. Of three folders with one gone for good
  // and one active again, `restored` is 1 and `alreadyActive` is 1.
  const deleted = folders.filter(({ isDeleted }) => isDeleted)
  for (const { id } of deleted) db.prepare('UPDATE notebooks SET isDeleted = 0 WHERE id = ?').run(id)
  return { restored: deleted.length, alreadyActive: folders.length - deleted.length }
}
