import { spaceFilter, spaceIdOf } from '../notes/tree'
import { createIncrementalReader } from '../scheduling/incrementalReader'
import type { Access, Database, Principal, Space } from '../types'

/**
 * The files of a text copied from a note, an old version or an archive. `referenced`: all files that the source
 * refers to. `shown`: those that it may show. The copy shows no others, since its author didn't add any reference.
 */
export interface InheritedFiles {
  referenced: ReadonlySet<string>
  shown: ReadonlySet<string>
}

export const fileUrlPattern = /\/api\/(?:task-)?attachments\/([0-9a-f]{8}-[0-9a-f-]{27})/gi
const idLength = 36
/** Characters, longer than any match of `fileUrlPattern`. */
const maxUrlLength = 100
/** Characters that are searched without a pause. */
const searchStep = 1_000_000

/**
 * SQL: the files that the note `@noteId` shows. A new upload counts before the note's text is saved. Once any text has
 * referred to the file, only references count: readers of a note must not see files that were removed from it.
 */
export const filesOfNote = `
  SELECT attachmentId FROM file_uses WHERE noteId = @noteId
  UNION SELECT id FROM attachments WHERE noteId = @noteId AND isNamed = 0`

/** One query per kind of resource. Users with the right `needed` on one that shows the file `@id` may read it. */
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
export const filesInUse: readonly string[] = [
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
  return filesInUse.some((select) => db.prepare(`SELECT 1 FROM (${select}) WHERE attachmentId = ?`).get(id))
}

/** The ids of all files that a text refers to. There may be hundreds of thousands. */
export const fileIdsIn = createIncrementalReader<Set<string>>(function* (text) {
  const ids = new Set<string>()
  for (let from = 0; from < text.length; from += searchStep) {
    if (from > 0) yield
    const found = text.slice(from, from + searchStep + maxUrlLength).match(fileUrlPattern) ?? []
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

type ResourceColumn = 'noteId' | 'taskId'
type TextSource = Partial<Record<ResourceColumn, string>>

/**
 * A reference only counts if its author may read the file: otherwise users could open any file by its id. Refused ones
 * aren't checked again: a save by a user with the right would open the file to the first author.
 */
export function recordFileUses(
  { db, access }: FileServices,
  writer: Principal,
  column: ResourceColumn,
  resourceId: string,
  { before, after, origin }: TextChange,
): void {
  function findFileIds(table: string): Set<string> {
    return new Set(
      db.prepare(`SELECT attachmentId FROM ${table} WHERE ${column} = ?`).pluck().all(resourceId) as string[],
    )
  }

  const referenced = fileIdsIn(after)
  const referencedBefore = before === after ? referenced : fileIdsIn(before)
  const shown = findFileIds('file_uses')
  if (referenced.size === 0 && referencedBefore.size === 0 && shown.size === 0) return
  const refused = findFileIds('refused_files')
  const isUploadedThere = db.prepare('SELECT 1 FROM attachments WHERE id = ? AND noteId = ?')

  function isNewReference(id: string) {
    return (
      origin?.shown.has(id) ||
      (column === 'noteId' && isUploadedThere.get(id, resourceId)) ||
      !(refused.has(id) || referencedBefore.has(id) || origin?.referenced.has(id))
    )
  }

  for (const id of shown) {
    if (!referenced.has(id))
      db.prepare(`DELETE FROM file_uses WHERE ${column} = ? AND attachmentId = ?`).run(resourceId, id)
  }
  const insertRefused = db.prepare(
    `INSERT OR IGNORE INTO refused_files (${column}, attachmentId) SELECT ?, id FROM attachments WHERE id = ?`,
  )
  for (const id of findExistingFiles(db, referenced, referencedBefore)) {
    if (shown.has(id)) continue
    const isFromTemplate = column === 'taskId' && origin?.shown.has(id)
    const isShown = isFromTemplate || (isNewReference(id) && mayShow({ db, access }, writer, column, resourceId, id))
    if (referenced.has(id) && isShown) insertFileUse(db, column, resourceId, id)
    else if (!refused.has(id)) insertRefused.run(resourceId, id)
  }
}

/** The ids with a record. Avoids one query per id, since a text may contain hundreds of thousands of invented ones. */
function findExistingFiles(db: Database, ...referenced: readonly ReadonlySet<string>[]): string[] {
  const maxCount = referenced.reduce((sum, { size }) => sum + size, 0)
  const isNamed = (id: string) => referenced.some((ids) => ids.has(id))
  const count = db.prepare('SELECT COUNT(*) FROM attachments').pluck().get() as number
  if (count < maxCount) return (db.prepare('SELECT id FROM attachments').pluck().all() as string[]).filter(isNamed)
  const find = db.prepare('SELECT 1 FROM attachments WHERE id = ?')
  return [...new Set(referenced.flatMap((ids) => [...ids]))].filter((id) => find.get(id))
}

/** For a text that was generated from tasks: the files in it that tasks of the space show. */
export function findTaskFiles(db: Database, space: Space, text: string): string[] {
  const find = db.prepare(
    `SELECT 1 FROM file_uses JOIN tasks ON tasks.id = taskId
     WHERE attachmentId = ? AND ${spaceFilter(space, 'tasks.')} LIMIT 1`,
  )
  return [...fileIdsIn(text)].filter((id) => find.get(id, spaceIdOf(space)))
}

/** A task with text of a note or another task only shows those of its files that its author may share. */
export function inheritedFilesForTask(services: FileServices, writer: Principal, text: string, from: TextSource) {
  const shown = findFilesShownIn(services.db, from).filter((id) => mayShow(services, writer, 'taskId', '', id))
  return inheritedFilesFrom(text, shown)
}

/** Also for deleted notes and tasks, since clients may still have their text. */
export function findFilesShownIn(db: Database, { noteId, taskId }: TextSource): string[] {
  const uses = taskId === undefined ? filesOfNote : 'SELECT attachmentId FROM file_uses WHERE taskId = @taskId'
  const deletedUses = 'SELECT attachmentId FROM gone_file_uses WHERE thing = COALESCE(@taskId, @noteId)'
  return db
    .prepare(`${uses} UNION ${deletedUses}`)
    .pluck()
    .all({ noteId: noteId ?? null, taskId: taskId ?? null }) as string[]
}

/** Whether the reference was refused. The file's owner still sees it there, but exports and copies leave it out. */
export function isFileRefused(db: Database, column: ResourceColumn, resourceId: string, id: string): boolean {
  const has = (table: string) =>
    !!db.prepare(`SELECT 1 FROM ${table} WHERE ${column} = ? AND attachmentId = ?`).get(resourceId, id)
  return has('refused_files') && !has('file_uses')
}

/** Returns false if the author may not show the file there. */
export function recordFileUse(
  services: FileServices,
  writer: Principal,
  column: ResourceColumn,
  resourceId: string,
  id: string,
): boolean {
  if (!mayShow(services, writer, column, resourceId, id)) return false
  insertFileUse(services.db, column, resourceId, id)
  return true
}

function insertFileUse(db: Database, column: ResourceColumn, resourceId: string, id: string): void {
  db.prepare(`INSERT OR IGNORE INTO file_uses (${column}, attachmentId) VALUES (?, ?)`).run(resourceId, id)
}

function mayShow(
  { db, access }: FileServices,
  writer: Principal,
  column: ResourceColumn,
  resourceId: string,
  id: string,
): boolean {
  const right = access.fileRight(writer, id)
  if (right === 'none') return false
  if (right === 'download' || isMedia(db, id)) return true
  // A document without the right to download must not be added to a note that allows downloads.
  const note = column === 'noteId' ? access.noteResource(resourceId) : undefined
  return note !== undefined && !access.mayDownload(writer, note)
}

/** For a copy of a note or of one of its versions. */
export function inheritedFilesOf(db: Database, { id, content }: { id: string; content: string }): InheritedFiles {
  const refused = db.prepare('SELECT attachmentId FROM refused_files WHERE noteId = ?').pluck().all(id) as string[]
  const shown = db.prepare(filesOfNote).pluck().all({ noteId: id }) as string[]
  return { referenced: new Set([...fileIdsIn(content), ...refused]), shown: new Set(shown) }
}

/** For an imported text, with the files that were imported with it. */
export function inheritedFilesFrom(text: string, shown: Iterable<string> = []): InheritedFiles {
  return { referenced: fileIdsIn(text), shown: new Set(shown) }
}

/** Whether texts display the file itself. Also true for deleted files, so that requests for them get 404. */
export function isMedia(db: Database, id: string): boolean {
  const type = db.prepare('SELECT mimeType FROM attachments WHERE id = ?').pluck().get(id) as string | undefined
  return type === undefined || /^(?:image|video|audio)\//.test(type)
}
