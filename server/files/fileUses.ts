import { spaceFilter, spaceValue } from '../notes/tree'
import { createIncrementalReader } from '../scheduling/incrementalReader'
import type { Access, Database, Principal, Space } from '../types'

/**
 * For a text that was taken from elsewhere, such as a note that is copied, an old version or an archive: the files that it
 * named there, and those that it showed. Only the latter come along; the writer has put in none of them.
 */
export interface InheritedFiles {
  named: ReadonlySet<string>
  shown: ReadonlySet<string>
}

export const fileAddress = /\/api\/(?:task-)?attachments\/([0-9a-f]{8}-[0-9a-f-]{27})/gi
const idLength = 36
/** More than any takes. */
const maxAddress = 100
/** Characters. */
const stretch = 1_000_000

/**
 * A note also shows what was uploaded to it a moment before its text says so. Once any text has named a file, only texts
 * count: what was taken out of a note is not for its readers.
 */
export const filesOfNote = `
  SELECT attachmentId FROM file_uses WHERE noteId = @noteId
  UNION SELECT id FROM attachments WHERE noteId = @noteId AND isNamed = 0`

/**
 * One line for each kind of thing that shows files, each with a column of its own in `file_uses`: the things that show
 * the file `@id`. Whoever holds `needed` on one of them may read the file.
 */
export const resourcesWithFile: readonly string[] = [
  `SELECT userId, workspaceId, 'note:' || id AS node, 'read' AS needed FROM notes WHERE id IN (
     SELECT noteId FROM file_uses WHERE attachmentId = @id
     UNION SELECT noteId FROM attachments WHERE id = @id AND isNamed = 0)`,
  `SELECT userId, workspaceId, NULL AS node, 'read' AS needed FROM tasks WHERE id IN (
     SELECT taskId FROM file_uses WHERE attachmentId = @id)`,
  `SELECT userId, workspaceId, NULL AS node, 'read' AS needed FROM moments WHERE id IN (
     SELECT momentId FROM file_uses WHERE attachmentId = @id)`,
  // Its history is open to whoever may write in a note.
  `SELECT userId, workspaceId, 'note:' || id AS node, 'write' AS needed FROM notes WHERE id IN (
     SELECT noteId FROM note_version_files WHERE attachmentId = @id)`,
]

/** The ids of files in use, which nothing may clean up. Whoever keeps uses in a table of their own adds a line. */
export const fileHolders: readonly string[] = [
  'SELECT attachmentId FROM file_uses',
  'SELECT attachmentId FROM note_version_files',
]

/**
 * Short texts in small tables that may name files without a use of their own. A clean-up looks through them for each file
 * that nothing else holds.
 */
export const textsWithFiles: readonly string[] = [
  'SELECT items AS text FROM task_templates',
  // Named where they don't count: their owner sees them there all the same.
  'SELECT attachmentId AS text FROM refused_files',
]

export function isFileInUse(db: Database, id: string): boolean {
  return fileHolders.some((select) => db.prepare(`SELECT 1 FROM (${select}) WHERE attachmentId = ?`).get(id))
}

/** A text may name hundreds of thousands. */
export const filesNamedIn = createIncrementalReader<Set<string>>(function* (text) {
  const ids = new Set<string>()
  for (let from = 0; from < text.length; from += stretch) {
    if (from > 0) yield
    const found = text.slice(from, from + stretch + maxAddress).match(fileAddress) ?? []
    // Each match with its parts would take twice as long.
    for (const address of found) ids.add(address.slice(-idLength).toLowerCase())
  }
  return ids
})

interface TextChange {
  before: string
  after: string
  origin?: InheritedFiles
}

interface Judges {
  db: Database
  access: Access
}

type Holder = 'noteId' | 'taskId'
type Source = Partial<Record<Holder, string>>

/**
 * Keeps which files a text shows. An address counts when it comes into the text, and only if its writer may read the file:
 * otherwise anybody could open any file by naming it. What was refused once stays so, or the next who saves or moves the
 * paragraph would open a file of theirs to whoever has named it.
 */
export function recordFileUses(
  { db, access }: Judges,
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

/** Anybody can name hundreds of thousands that never were: to ask for each of those would take seconds. */
function existing(db: Database, ...named: readonly ReadonlySet<string>[]): string[] {
  const most = named.reduce((sum, { size }) => sum + size, 0)
  const isNamed = (id: string) => named.some((ids) => ids.has(id))
  const count = db.prepare('SELECT COUNT(*) FROM attachments').pluck().get() as number
  if (count < most) return (db.prepare('SELECT id FROM attachments').pluck().all() as string[]).filter(isNamed)
  const find = db.prepare('SELECT 1 FROM attachments WHERE id = ?')
  return [...new Set(named.flatMap((ids) => [...ids]))].filter((id) => find.get(id))
}

/** For a text made of tasks, whoever wrote them: of the files that it names, those that tasks of its space show. */
export function shownByTasks(db: Database, space: Space, text: string): string[] {
  const find = db.prepare(
    `SELECT 1 FROM file_uses JOIN tasks ON tasks.id = taskId
     WHERE attachmentId = ? AND ${spaceFilter(space, 'tasks.')} LIMIT 1`,
  )
  return [...filesNamedIn(text)].filter((id) => find.get(id, spaceValue(space)))
}

/**
 * For a new task with words of a note or of another task: anybody may have written them. Of their files, it shows those
 * that are shown there, as far as its writer may show them.
 */
export function inheritedFilesForTask(judges: Judges, writer: Principal, words: string, from: Source) {
  const shown = filesShownIn(judges.db, from).filter((id) => mayShow(judges, writer, 'taskId', '', id))
  return inheritedFilesFrom(words, shown)
}

/** Also by one that is gone: people may still have its text before them. */
export function filesShownIn(db: Database, { noteId, taskId }: Source): string[] {
  const find = taskId === undefined ? filesOfNote : 'SELECT attachmentId FROM file_uses WHERE taskId = @taskId'
  const gone = 'SELECT attachmentId FROM gone_file_uses WHERE thing = COALESCE(@taskId, @noteId)'
  return db
    .prepare(`${find} UNION ${gone}`)
    .pluck()
    .all({ noteId: noteId ?? null, taskId: taskId ?? null }) as string[]
}

/** Whether somebody has only named it there: its owner sees it all the same, but what is made of the text leaves it out. */
export function isOnlyNamed(db: Database, column: Holder, holderId: string, id: string): boolean {
  const has = (table: string) =>
    !!db.prepare(`SELECT 1 FROM ${table} WHERE ${column} = ? AND attachmentId = ?`).get(holderId, id)
  return has('refused_files') && !has('file_uses')
}

/** false: the writer may not show it there. */
export function recordFileUse(
  judges: Judges,
  writer: Principal,
  column: Holder,
  holderId: string,
  id: string,
): boolean {
  if (!mayShow(judges, writer, column, holderId, id)) return false
  use(judges.db, column, holderId, id)
  return true
}

function use(db: Database, column: Holder, holderId: string, id: string): void {
  db.prepare(`INSERT OR IGNORE INTO file_uses (${column}, attachmentId) VALUES (?, ?)`).run(holderId, id)
}

function mayShow({ db, access }: Judges, writer: Principal, column: Holder, holderId: string, id: string): boolean {
  const held = access.heldOnFile(writer, id)
  if (held === 'nothing') return false
  if (held === 'download' || isMedia(db, id)) return true
  // Nobody gets at a document by naming it where they may download.
  const note = column === 'noteId' ? access.noteThing(holderId) : undefined
  return note !== undefined && !access.mayDownload(writer, note)
}

/** For a copy of a note, or of what it said once. */
export function inheritedFilesOf(db: Database, { id, content }: { id: string; content: string }): InheritedFiles {
  const refused = db.prepare('SELECT attachmentId FROM refused_files WHERE noteId = ?').pluck().all(id) as string[]
  const shown = db.prepare(filesOfNote).pluck().all({ noteId: id }) as string[]
  return { named: new Set([...filesNamedIn(content), ...refused]), shown: new Set(shown) }
}

/** For a text from outside, with the files that came with it. */
export function inheritedFilesFrom(text: string, shown: Iterable<string> = []): InheritedFiles {
  return { named: filesNamedIn(text), shown: new Set(shown) }
}

/** What a text shows by itself: whoever sees it has it. A file that is gone counts, so that its absence is told. */
export function isMedia(db: Database, id: string): boolean {
  const type = db.prepare('SELECT mimeType FROM attachments WHERE id = ?').pluck().get(id) as string | undefined
  return type === undefined || /^(?:image|video|audio)\//.test(type)
}
