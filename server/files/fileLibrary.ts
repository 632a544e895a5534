/*
 * Finds the uploaded files that a user may see, and filters, counts and describes them for the
 * file library. Access rules and filters are built as pieces of SQL with their values, which the
 * list and the statistics put into one query on `attachments`. The rows found then go through a
 * second step that adds the notes showing each file, the user's rights and the links. Callers pass
 * in the set of locked folders, and it has to be the same for both steps, or a file could be
 * listed by one rule and described by another.
 */
import type { FileDetails, FileListQuery, FileStats, LibraryFile } from '@/api/routes/files'
import { serverTimestamp } from '../notes/time'
import { countOf } from '../requests/input'
import type { Services } from '../services'
import type { Principal, Resource } from '../types'
import { type Attachments, categoryOf } from './attachments'
import { filesInUse, filesOfNote, textsWithFiles } from './fileUses'
import { canCreateThumbnail } from './thumbnails'

/**
 * A row as selected by `fields`. The results are cast without a check, so the two have to be
 * changed together.
 */
export interface StoredFile {
  id: string
  userId: string
  workspaceId: string | null
  /**
   * The note that the file was uploaded to, which need not be a note that shows it.
   */
  noteId: string | null
  folderId: string | null
  filename: string
  mimeType: string
  size: number
  hash: string | null
  createdAt: string
}

/**
 * A piece of a WHERE clause on `attachments`. Its placeholders are positional, so `values` must
 * follow their order in `sql`, and pieces that are joined need their values joined in the same
 * order.
 */
interface Condition {
  sql: string
  values: unknown[]
}

/**
 * Milliseconds, to turn the grace periods below into dates.
 */
const hour = 3_600_000
/** Hours. */
export const defaultGraceHours = 24
/** Hours for files that no text has referred to yet: the text may wait on a device that is offline. */
const unreferencedGraceHours = 30 * 24

/**
 * ORDER BY can't take a bound value, so the name in the request picks one of these clauses.
 * `rowid` decides between equal values; without it, files with the same time or size could change
 * places between two pages and be shown twice or not at all.
 */
const sortClauses: Record<string, string> = {
  created_desc: 'createdAt DESC, rowid DESC',
  created_asc: 'createdAt, rowid',
  size_desc: 'size DESC, rowid DESC',
  size_asc: 'size, rowid',
  name_asc: 'filename COLLATE NOCASE, rowid',
  name_desc: 'filename COLLATE NOCASE DESC, rowid DESC',
}

const fields =
  'attachments.id, userId, workspaceId, noteId, folderId, filename, mimeType, size, hash, attachments.createdAt'

/** The notes that show a file, including those that it was uploaded to and whose text doesn't refer to it yet. */
const allUses = `SELECT attachmentId, noteId FROM file_uses WHERE noteId IS NOT NULL
  UNION ALL SELECT id, noteId FROM attachments WHERE noteId IS NOT NULL AND isNamed = 0`

/**
 * SQL condition for unused files: not uploaded in the library, not referred to by any text or history, and unused for
 * the grace period, in which a removal can be undone.
 */
export function orphanCondition(graceHours: number): Condition {
  // Creation times are compared as text, so the limit must have the same format as the column.
  const timestampBefore = (hours: number) => serverTimestamp(new Date(Date.now() - hours * hour))
  // IIF() puts the search through all texts last, for files that passed the cheaper checks. The
  // later of `createdAt` and `freeSince` counts, so a file freed yesterday gets its full time
  // however old it is. The first value is for files that a text has named, the second for the
  // others: 24 hours give 24 and 720, while 1000 give 1000 for both. The queries in `filesInUse`
  // must not return NULL, since NOT IN would then be true for no file.
  return {
    sql: `IIF(isDirect = 0 AND MAX(createdAt, COALESCE(freeSince, '')) <= IIF(isNamed, ?, ?)
        AND id NOT IN (${filesInUse.join(' UNION ALL ')}),
      NOT EXISTS (SELECT 1 FROM (${textsWithFiles.join(' UNION ALL ')}) WHERE instr(text, attachments.id) > 0), 0)`,
    values: [timestampBefore(graceHours), timestampBefore(Math.max(graceHours, unreferencedGraceHours))],
  }
}

/**
 * One pair of file and note, so a file shown by three notes has three of these. The notebook's
 * fields are null for a note without one.
 */
interface FileUse {
  attachmentId: string
  noteId: string
  title: string
  isTrashed: 0 | 1
  updatedAt: string
  notebookId: string | null
  notebookName: string | null
  notebookIcon: string | null
}

export function createFileLibrary({ db, access }: Services, { signedUrlsFor, directUrl }: Attachments) {
  /** The user's own files, those of readable notes, and the workspace's. Leaves out those in `locked` folders. */
  function visibleInSpace(user: Principal, space: Resource, locked: ReadonlySet<string>): Condition {
    // `readable` below is left open at its end: each use appends the column that holds the id of
    // the note. The query stands in two alternatives, which is why the values of `notes` are added
    // twice.
    const notes = access.rowFilter(user, space, 'read', { locked })
    // Correlated, so that SQLite checks single files and doesn't list all notes first.
    const readable = `SELECT 1 FROM notes WHERE ${notes.where} AND notes.id`
    const excludesLocked = `AND id NOT IN (SELECT attachmentId FROM (${allUses}) WHERE noteId IN (
      SELECT id FROM notes WHERE notebookId IN (SELECT value FROM json_each(?))))`
    // The cheapest condition first: it is true for most files.
    const alternatives = [
      `(userId = ? AND workspaceId IS ? ${locked.size > 0 ? excludesLocked : ''})`,
      `EXISTS (SELECT 1 FROM file_uses WHERE attachmentId = attachments.id AND EXISTS (${readable} = file_uses.noteId))`,
      `(isNamed = 0 AND EXISTS (${readable} = attachments.noteId))`,
    ]
    // In the order of the placeholders above. The workspace is null in the personal space, which
    // `IS ?` matches and `= ?` would not.
    const values: unknown[] = [user.id, space.workspaceId]
    // The ids travel as one JSON value, so the SQL needs a single placeholder however many folders
    // are locked. A file of the user is left out as soon as one note in such a folder uses it,
    // even if other notes show it too.
    if (locked.size > 0) values.push(JSON.stringify([...locked]))
    values.push(...notes.values, ...notes.values)
    // Files uploaded to the library of a workspace have no note that could give access, so the
    // space itself does.
    if (space.workspaceId) {
      alternatives.push('(workspaceId = ? AND isDirect = 1)')
      values.push(space.workspaceId)
    }
    // In IIF(), or the query planner would collect the files of all notes first.
    return { sql: `IIF(${alternatives.join(' OR ')}, 1, 0)`, values }
  }

  // Returns one page, and the number of files on all pages. Pages count from 1: page 3 with 50
  // files each skips (3 - 1) × 50 = 100 rows. `user` is needed for the filter on own uploads; what
  // may be seen is decided by `visible`.
  function list(user: Principal, visible: Condition, query: FileListQuery) {
    const filterConditions = createFilters(user, query)
    const pageSize = countOf(query.pageSize, 50, 200)
    const page = countOf(query.page, 1)
    const conditions = [visible, ...filterConditions]
    const where = conditions.map(({ sql }) => sql).join(' AND ')
    const values = conditions.flatMap(({ values }) => values)
    const rows = db
      .prepare(
        `SELECT ${fields} FROM attachments WHERE ${where}
         ORDER BY ${sortClauses[query.sort ?? ''] ?? sortClauses.created_desc} LIMIT ? OFFSET ?`,
      )
      .all(...values, pageSize, (page - 1) * pageSize) as StoredFile[]
    return { rows, total: count(where, values) }
  }

  // Grows with each row that this connection inserts, updates or deletes. Changes made through
  // another connection don't show in it.
  const countChanges = db.prepare('SELECT total_changes()').pluck()
  let cachedCount = { cacheKey: '', total: 0 }

  /** Caches the last result, since each page of a list needs the same total. */
  function count(where: string, values: readonly unknown[]): number {
    // Any write through `db` changes the first part and so makes the cached total outdated. The
    // values belong in the key because they tell users and filters apart: the same SQL with
    // another user's id is another list.
    const cacheKey = JSON.stringify([countChanges.get(), where, values])
    if (cachedCount.cacheKey !== cacheKey) {
      const total = db
        .prepare(`SELECT COUNT(*) FROM attachments WHERE ${where}`)
        .pluck()
        .get(...values)
      cachedCount = { cacheKey, total: total as number }
    }
    return cachedCount.total
  }

  // Gets all numbers in one pass: the inner query marks each visible file, the outer one adds up
  // the marks. "Mine" are the user's own uploads to the library, and "referenced" those that a
  // note shows; tasks and moments don't count. COALESCE is needed because SUM() gives NULL when
  // there are no files.
  function stats(user: Principal, visible: Condition): Omit<FileStats, 'storage'> {
    // The same grace period as in the filter for unused files, so that this number fits that list.
    const orphan = orphanCondition(defaultGraceHours)
    const count = db
      .prepare(
        `SELECT COUNT(*) AS total, COALESCE(SUM(size), 0) AS totalBytes,
           COALESCE(SUM(mimeType GLOB 'image/*'), 0) AS images,
           COALESCE(SUM(isMine), 0) AS mine, COALESCE(SUM(isMine AND isNamedNow), 0) AS referenced,
           COALESCE(SUM(isOrphan), 0) AS orphans
         FROM (SELECT size, mimeType, isDirect = 1 AND userId = ? AS isMine, ${orphan.sql} AS isOrphan,
             id IN (SELECT attachmentId FROM file_uses WHERE noteId IS NOT NULL) AS isNamedNow
           FROM attachments WHERE ${visible.sql})`,
      )
      .get(user.id, ...orphan.values, ...visible.values) as Record<string, number>
    const { total = 0, totalBytes = 0, images = 0, mine = 0, referenced = 0, orphans: orphaned = 0 } = count
    return {
      total,
      totalBytes,
      images: { count: images },
      files: { count: total - images },
      myUploads: { total: mine, referenced, unreferenced: mine - referenced },
      unreferenced: { count: orphaned },
    }
  }

  /** The readable notes that show these files. The note that a file was uploaded to comes first. */
  function usesOf(user: Principal, rows: readonly StoredFile[], locked: ReadonlySet<string>): Map<string, FileUse[]> {
    // One query serves the whole page. Its UNION without ALL drops the double entry of a file that
    // was uploaded to a note and is also recorded as used there.
    const ids = JSON.stringify(rows.map(({ id }) => id))
    const found = db
      .prepare(
        `SELECT uses.attachmentId, notes.id AS noteId, notes.title, notes.isTrashed, notes.updatedAt, notes.notebookId,
           notebooks.name AS notebookName, notebooks.icon AS notebookIcon
         FROM (SELECT attachmentId, noteId FROM file_uses WHERE attachmentId IN (SELECT value FROM json_each(@ids))
           UNION SELECT id, noteId FROM attachments
             WHERE isNamed = 0 AND id IN (SELECT value FROM json_each(@ids))) AS uses
         JOIN notes ON notes.id = uses.noteId LEFT JOIN notebooks ON notebooks.id = notes.notebookId
         ORDER BY notes.createdAt, notes.id`,
      )
      .all({ ids }) as FileUse[]
    // Remembers the answer for each note, as many files of a page may belong to the same one.
    const readable = new Map<string, boolean>()
    function mayRead({ noteId, notebookId }: FileUse): boolean {
      const cached = readable.get(noteId)
      if (cached !== undefined) return cached
      const resource = access.noteResource(noteId)
      const isReadable = resource !== undefined && !locked.has(notebookId ?? '') && access.may(user, 'read', resource)
      readable.set(noteId, isReadable)
      return isReadable
    }
    // Every file gets an entry, so a file without readable notes has an empty list and not a
    // missing one.
    const uses = new Map<string, FileUse[]>(rows.map(({ id }) => [id, []]))
    for (const use of found) if (mayRead(use)) uses.get(use.attachmentId)?.push(use)
    // Sorting is stable, so the other notes stay in order of creation: if a file was uploaded to
    // C, then A, B, C become C, A, B. For files without such a note nothing moves.
    for (const { id, noteId } of rows) uses.get(id)?.sort((a, b) => +(b.noteId === noteId) - +(a.noteId === noteId))
    return uses
  }

  /** The tasks and moments that show the file. `hasHiddenUses`: there are uses that the user may not see. */
  function otherUsesOf(user: Principal, { id, references = [] }: FileDetails) {
    // Moments have no title, so the first 200 characters of their text stand in for it.
    const found = db
      .prepare(
        `SELECT id, 'task' AS kind, title AS text, createdAt, userId, workspaceId FROM tasks
           WHERE id IN (SELECT taskId FROM file_uses WHERE attachmentId = @id)
         UNION ALL SELECT id, 'moment', substr(contentText, 1, 200), createdAt, userId, workspaceId FROM moments
           WHERE id IN (SELECT momentId FROM file_uses WHERE attachmentId = @id)
         ORDER BY createdAt`,
      )
      .all({ id }) as (NonNullable<FileDetails['otherUses']>[number] & Pick<Resource, 'userId' | 'workspaceId'>)[]
    // The ids of user and workspace are fetched for this check and removed again before the result
    // goes out.
    const otherUses = found
      .filter(({ userId, workspaceId }) => access.may(user, 'read', { userId, workspaceId, node: null }))
      .map(({ userId: _, workspaceId: __, ...use }) => use)
    const notes = db.prepare(`SELECT COUNT(DISTINCT noteId) FROM (${allUses}) WHERE attachmentId = ?`).pluck().get(id)
    // `references` has to be the list that describe() made for this user. With two notes of which
    // the user may read one, and one visible task, 2 + 1 is more than 1 + 1, so there are hidden
    // uses.
    return { otherUses, hasHiddenUses: Number(notes) + found.length > references.length + otherUses.length }
  }

  /** Whether the user may rename and delete the file: its uploader with write access, or a manager of the space. */
  function mayChange(user: Principal, file: StoredFile): boolean {
    // The note that the file was uploaded to decides about the rights. If there is none, the
    // file's own user and workspace do.
    const note = file.noteId ? access.noteResource(file.noteId) : undefined
    const resource = note ?? { userId: file.userId, workspaceId: file.workspaceId, node: null }
    // Having uploaded the file isn't enough: whoever loses write access to the note can't change
    // its files any longer.
    const isOwn = file.userId === user.id && access.may(user, 'write', resource)
    // `node: null` asks about the space as a whole, so managing a single note doesn't count here.
    return isOwn || access.may(user, 'manage', { ...resource, node: null })
  }

  // Loads the uses of all rows at once and then builds the entries side by side; Promise.all()
  // keeps the order of `rows`, and with it the sorting.
  async function describe(
    user: Principal,
    rows: readonly StoredFile[],
    locked: ReadonlySet<string>,
  ): Promise<FileDetails[]> {
    const uses = usesOf(user, rows, locked)
    return Promise.all(
      rows.map(async (row): Promise<FileDetails> => {
        const { id, filename, mimeType, size, hash, createdAt, noteId, userId, folderId } = row
        const mayDownload = access.fileRight(user, id) === 'download'
        // The first use becomes `primaryNote`, and the same one is marked `isPrimary` in
        // `references`. A file without readable notes has neither.
        const [first] = uses.get(id) ?? []
        const url = `/api/attachments/${id}`
        // Spreading a false or null value adds nothing, so optional fields such as `hash` and
        // `directUrl` are absent when they don't apply.
        return {
          id,
          filename,
          mimeType,
          size,
          createdAt,
          noteId,
          url,
          category: categoryOf(mimeType),
          // Each user has their own folders.
          folderId: userId === user.id ? folderId : null,
          ...(hash && { hash }),
          ...((await canCreateThumbnail(mimeType)) && { thumbnailUrl: `${url}?size=480` }),
          mayChange: mayChange(user, row),
          ...(mayDownload && { directUrl: directUrl(id, user) }),
          ...(first && {
            primaryNote: {
              id: first.noteId,
              title: first.title,
              notebookId: first.notebookId,
              notebookName: first.notebookName,
              notebookIcon: first.notebookIcon,
            },
          }),
          accessUrls: signedUrlsFor(user, [id]),
          references: (uses.get(id) ?? []).map((use, index) => ({
            id: use.noteId,
            title: use.title,
            isPrimary: index === 0,
            isTrashed: use.isTrashed,
            ...(use.notebookName && { notebookName: use.notebookName }),
            ...(use.notebookIcon && { notebookIcon: use.notebookIcon }),
            updatedAt: use.updatedAt,
          })),
        }
      }),
    )
  }

  /** For lists: without `references`, and with the signed URLs of all files in one object. */
  async function describePage(user: Principal, rows: readonly StoredFile[], locked: ReadonlySet<string>) {
    const files = await describe(user, rows, locked)
    // The empty object at the start of the merge makes a page without files return {} for its
    // URLs.
    return {
      items: files.map(({ references: _, accessUrls: __, ...file }): LibraryFile => file),
      accessUrls: Object.assign({}, ...files.map(({ accessUrls }) => accessUrls)) as Record<string, string>,
    }
  }

  // Looks at no rights, so callers have to check them before they show or change the file.
  function find(id: string): StoredFile | undefined {
    return db.prepare(`SELECT ${fields} FROM attachments WHERE id = ?`).get(id) as StoredFile | undefined
  }

  return { visibleInSpace, usedInNote, list, stats, mayChange, describe, describePage, otherUsesOf, find }
}

function usedInNote(user: Principal, noteId: string): Condition {
  return {
    sql: `id IN (${filesOfNote.replaceAll('@noteId', '?')}
      UNION SELECT id FROM attachments WHERE noteId = ? AND userId = ?)`,
    values: [noteId, noteId, noteId, user.id],
  }
}

/**
 * Each parameter that is present adds one condition, and list() joins them with AND, so filters
 * narrow each other down. Absent or empty parameters add nothing.
 */
function createFilters(user: Principal, query: FileListQuery): Condition[] {
  const conditions: Condition[] = []
  const add = (sql: string, ...values: unknown[]) => conditions.push({ sql, values })
  const isReferenced = 'id IN (SELECT attachmentId FROM file_uses WHERE noteId IS NOT NULL)'
  if (query.category === 'image') add("mimeType GLOB 'image/*'")
  if (query.category === 'file') add("mimeType NOT GLOB 'image/*'")
  // Stricter than "no note shows it": these are the files that a cleanup with the default grace
  // period may remove.
  if (query.filter === 'unreferenced') conditions.push(orphanCondition(defaultGraceHours))
  if (query.filter === 'myUploads') {
    add('isDirect = 1 AND userId = ?', user.id)
    // NOT binds more loosely than IN in SQL, so it negates the whole test. Any value other than
    // "referenced" means the unreferenced ones.
    if (query.myUploadsRef) add(query.myUploadsRef === 'referenced' ? isReferenced : `NOT ${isReferenced}`)
  }
  if (query.mime) add('mimeType = ?', query.mime.toLowerCase())
  if (query.folderId) add('folderId = ?', query.folderId)
  // Goes by `file_uses` alone, so a file that was uploaded to a note but isn't recorded there yet
  // is not found by its notebook.
  if (query.notebookId) {
    add(
      `id IN (SELECT attachmentId FROM file_uses WHERE noteId IN (SELECT id FROM notes WHERE notebookId = ?))`,
      query.notebookId,
    )
  }
  // Not LIKE, in which "%" would be a wildcard.
  const q = query.q?.trim()
  // Both sides are lowered, so "ROOF" finds roof.png, and "100%" is looked for literally. A search
  // of mere spaces is empty after trimming and filters nothing.
  if (q) add('instr(lower(filename), lower(?)) > 0', q)
  return conditions
}
