import { spaceFilter, spaceValue } from '../notes/tree'
import { createIncrementalReader } from '../scheduling/incrementalReader'
import type { Access, Database, Principal, Space } from '../types'

/**
 * The files of a text that was copied from a note, an old version or an archive. `named`: all files that the source
 * refers to. `shown`: those that it may show. The copy shows no others, since its author didn't add any reference.
 */
export interface InheritedFiles {
  named: ReadonlySet<string>
  shown: ReadonlySet<string>
}

export const fileAddress = /\/api\/(?:task-)?attachments\/([0-9a-f]{8}-[0-9a-f-]{27})/gi
const idLength = 36
/** Characters, longer than any match of `fileAddress`. */
const maxAddress = 100
/** Characters that are searched without a pause. */
const portion = 1_000_000

/**
 * SQL: the files that the note `@noteId` shows. A new upload counts before the note's text is saved. Once any text has
 * referred to the file, only references count: readers of a note must not see files that were removed from it.
 */
export const filesOfNote = `
  SELECT attachmentId FROM file_uses WHERE noteId = @noteId
  UNION SELECT id FROM attachments WHERE noteId = @noteId AND isNamed = 0`

/**
 * SQL, one query per kind of resource: the resources that show the file `@id`. Users with the right `needed` on one of them
 * may read the file. Each kind has its own column in `file_uses`.
 */
export const resourcesWithFile: readonly string[] = [
  `SELECT userId, workspaceId, 'note:' || id AS node, 'read' AS needed FROM notes WHERE id IN (
     SELECT noteId FROM file_uses WHERE attachmentId = @id
     UNION SELECT noteId FROM attachments WHERE id = @id AND isNamed = 0)`,
  `SELECT userId, workspaceId, NULL AS node, 'read' AS needed FROM tasks WHERE id IN (
     SELECT taskId FROM file_uses WHERE attachmentId = @id)`,
  `SELECT userId, workspaceId, NULL AS node, 'read' AS needed FROM moments WHERE id IN (
     SELECT momentId FROM file_uses WHERE attachmentId = @id)`,
  // Files of old versions: the history requires the right to write.
  `SELECT userId, workspaceId, 'note:' || id AS node, 'write' AS needed FROM notes WHERE id IN (
     SELECT noteId FROM note_version_files WHERE attachmentId = @id)`,
]

/** SQL: ids of files in use, which the clean-up keeps. Add a query for each new table with references to files. */
export const fileHolders: readonly string[] = [
  'SELECT attachmentId FROM file_uses',
  'SELECT attachmentId FROM note_version_files',
]

/** SQL: texts in small tables whose references aren't recorded. The clean-up searches them for each unused file. */
export const textsWithFiles: readonly string[] = [
  'SELECT items AS text FROM task_templates',
  // References without permission: the owner of the file still sees it in the text.
  'SELECT attachmentId AS text FROM refused_files',
]

export function isFileInUse(db: Database, id: string): boolean {
  return fileHolders.some((select) => db.prepare(`SELECT 1 FROM (${select}) WHERE attachmentId = ?`).get(id))
}

/** The ids of all files that a text refers to. There may be hundreds of thousands. */
export const filesNamedIn = createIncrementalReader<Set<string>>(function* (text) {
  const ids = new Set<string>()
  for (let from = 0; from < text.length; from += portion) {
    if (from > 0) yield
    const found = text.slice(from, from + portion + maxAddress).match(fileAddress) ?? []
    // Twice as fast as `matchAll`.
    for (const address of found) ids.add(address.slice(-idLength).toLowerCase())
  }
  return ids
})

interface TextChange {
  before: string
  after: string
  origin?: InheritedFiles
}

interface FileServices {
  db: Database
  access: Access
}

type Holder = 'noteId' | 'taskId'
type Source = Partial<Record<Holder, string>>

/**
 * Records which files a text shows after a save. A reference is checked when it is added, and only counts if its author
 * may read the file: otherwise users could open any file by its id. Refused references are never checked again: the
 * next save by a user with the right to the file would open it to the author of the reference.
 */
export function recordFileUses(
  { db, access }: FileServices,
  writer: Principal,
  column: Holder,
  holderId: string,
  { before, after, origin }: TextChange,
): void {
  function idsIn(table: string): Set<string> {
    return new Set(
      db.prepare(`SELECT attachmentId FROM ${table} WHERE ${column} = ?`).pluck().all(holderId) as string[],
    )
  }

  const named = filesNamedIn(after)
  const namedBefore = before === after ? named : filesNamedIn(before)
  const shown = idsIn('file_uses')
  if (named.size === 0 && namedBefore.size === 0 && shown.size === 0) return
  const refused = idsIn('refused_files')
  const isUploadedThere = db.prepare('SELECT 1 FROM attachments WHERE id = ? AND noteId = ?')

  function comesAnew(id: string) {
    return (
      origin?.shown.has(id) ||
      (column === 'noteId' && isUploadedThere.get(id, holderId)) ||
      !(refused.has(id) || namedBefore.has(id) || origin?.named.has(id))
    )
  }

  for (const id of shown) {
    if (!named.has(id)) db.prepare(`DELETE FROM file_uses WHERE ${column} = ? AND attachmentId = ?`).run(holderId, id)
  }
  const refuse = db.prepare(
    `INSERT OR IGNORE INTO refused_files (${column}, attachmentId) SELECT ?, id FROM attachments WHERE id = ?`,
  )
  for (const id of existing(db, named, namedBefore)) {
    if (shown.has(id)) continue
    const isFromTemplate = column === 'taskId' && origin?.shown.has(id)
    const isShown = isFromTemplate || (comesAnew(id) && mayShow({ db, access }, writer, column, holderId, id))
    if (named.has(id) && isShown) use(db, column, holderId, id)
    else if (!refused.has(id)) refuse.run(holderId, id)
  }
}

/** The ids with a record. Avoids one query per id, since a text may contain hundreds of thousands of invented ones. */
function existing(db: Database, ...named: readonly ReadonlySet<string>[]): string[] {
  const most = named.reduce((sum, { size }) => sum + size, 0)
  const isNamed = (id: string) => named.some((ids) => ids.has(id))
  const count = db.prepare('SELECT COUNT(*) FROM attachments').pluck().get() as number
  if (count < most) return (db.prepare('SELECT id FROM attachments').pluck().all() as string[]).filter(isNamed)
  const find = db.prepare('SELECT 1 FROM attachments WHERE id = ?')
  return [...new Set(named.flatMap((ids) => [...ids]))].filter((id) => find.get(id))
}

/** For a text that was generated from tasks: the files in it that tasks of the space show. */
export function shownByTasks(db: Database, space: Space, text: string): string[] {
  const find = db.prepare(
    `SELECT 1 FROM file_uses JOIN tasks ON tasks.id = taskId
     WHERE attachmentId = ? AND ${spaceFilter(space, 'tasks.')} LIMIT 1`,
  )
  return [...filesNamedIn(text)].filter((id) => find.get(id, spaceValue(space)))
}

/**
 * For a new task with text of a note or of another task, which another user may have written. The task shows the files that
 * the source shows and that its author may share.
 */
export function inheritedFilesForTask(services: FileServices, writer: Principal, text: string, from: Source) {
  const shown = filesShownIn(services.db, from).filter((id) => mayShow(services, writer, 'taskId', '', id))
  return inheritedFilesFrom(text, shown)
}

/** Also for deleted notes and tasks, since clients may still have their text. */
export function filesShownIn(db: Database, { noteId, taskId }: Source): string[] {
  const find = taskId === undefined ? filesOfNote : 'SELECT attachmentId FROM file_uses WHERE taskId = @taskId'
  const deletedUses = 'SELECT attachmentId FROM gone_file_uses WHERE thing = COALESCE(@taskId, @noteId)'
  return db
    .prepare(`${find} UNION ${deletedUses}`)
    .pluck()
    .all({ noteId: noteId ?? null, taskId: taskId ?? null }) as string[]
}

/** Whether the reference was refused. The file's owner still sees it in the text, but exports and copies leave it out. */
export function isOnlyNamed(db: Database, column: Holder, holderId: string, id: string): boolean {
  const has = (table: string) =>
    !!db.prepare(`SELECT 1 FROM ${table} WHERE ${column} = ? AND attachmentId = ?`).get(holderId, id)
  return has('refused_files') && !has('file_uses')
}

/** Returns false if the author may not show the file there. */
export function recordFileUse(
  services: FileServices,
  writer: Principal,
  column: Holder,
  holderId: string,
  id: string,
): boolean {
  if (!mayShow(services, writer, column, holderId, id)) return false
  use(services.db, column, holderId, id)
  return true
}

function use(db: Database, column: Holder, holderId: string, id: string): void {
  db.prepare(`INSERT OR IGNORE INTO file_uses (${column}, attachmentId) VALUES (?, ?)`).run(holderId, id)
}

function mayShow(
  { db, access }: FileServices,
  writer: Principal,
  column: Holder,
  holderId: string,
  id: string,
): boolean {
  const right = access.fileRight(writer, id)
  if (right === 'none') return false
  if (right === 'download' || isMedia(db, id)) return true
  // A document without the right to download must not be added to a note that allows downloads.
  const note = column === 'noteId' ? access.noteResource(holderId) : undefined
  return note !== undefined && !access.mayDownload(writer, note)
}

/** For a copy of a note or of one of its versions. */
export function inheritedFilesOf(db: Database, { id, content }: { id: string; content: string }): InheritedFiles {
  const refused = db.prepare('SELECT attachmentId FROM refused_files WHERE noteId = ?').pluck().all(id) as string[]
  const shown = db.prepare(filesOfNote).pluck().all({ noteId: id }) as string[]
  return { named: new Set([...filesNamedIn(content), ...refused]), shown: new Set(shown) }
}

/** For an imported text, with the files that were imported with it. */
export function inheritedFilesFrom(text: string, shown: Iterable<string> = []): InheritedFiles {
  return { named: filesNamedIn(text), shown: new Set(shown) }
}

/** Whether texts display the file itself. Also true for deleted files, so that requests for them get 404. */
export function isMedia(db: Database, id: string): boolean {
  const type = db.prepare('SELECT mimeType FROM attachments WHERE id = ?').pluck().get(id) as string | undefined
  return type === undefined || /^(?:image|video|audio)\//.test(type)
}
