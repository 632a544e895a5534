/*
 * Writes the folders, tags, notes and file list of a space as lines of JSON into a temporary
 * folder and streams them, with the stored files, as one zip. `pack` first refuses locked folders,
 * then waits for its slots and lets `createPackage` read the records from a read-only snapshot of
 * the database. The snapshot is closed before the zip is read, so what comes from it must be on
 * disk or in memory by then. Cleanup hangs on the returned stream: its `close` event releases the
 * user's slot, allows removals of stored files again and deletes the temporary folder.
 */
import { createHash, randomUUID } from 'node:crypto'
import { createReadStream, createWriteStream } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { finished, pipeline } from 'node:stream/promises'
import { setImmediate as yieldToOthers } from 'node:timers/promises'
import SqliteDatabase from 'better-sqlite3'
import { forEachConcurrent } from '@/lib/forEachConcurrent'
import { sliceText } from '@/lib/sliceText'
import { readSetting, writeSetting } from '../data/siteSettings'
import { isCompressed, type ZipPart, zipStream } from '../files/zip'
import { HttpError } from '../httpError'
import { packagedColumns } from '../notes/folderFields'
import { notebookKey, noteKey, spaceFilter, spaceIdOf, subtree } from '../notes/tree'
import {
  filePathOf,
  newestFormatVersion,
  type PackageFile,
  type PackageManifest,
  type PackageNote,
  type PackageNotebook,
  type PackagePermissions,
  type PackageTag,
  permissionsFile,
  recordFileNames,
} from '../packageFormat'
import { createClientSemaphore, createFairSemaphore } from '../scheduling/fairQueue'
import type { Services } from '../services'
import type { Database, NodeKey, Resource, SignedInUser } from '../types'
import { openWorkFolder } from './workFolder'

interface PackageRequest {
  user: SignedInUser
  space: Resource
  /** Ids of folders that the user hasn't unlocked. */
  locked: ReadonlySet<string>
  includesPermissions?: boolean
  /** Limits the package to this folder, with or without its subfolders. */
  notebook?: { id: string; includesFoldersBelow: boolean }
}

interface MissingFiles {
  failed: number
  failures: { src: string; noteTitle?: string }[]
}

const maxNamedFiles = 4
/** Records after which other requests can run. */
const recordsPerTurn = 100
const maxPerUser = 2
const maxConcurrent = 2

/** Exports a space as a package, in one stream. Contains a consistent snapshot, without blocking other users. */
export function createPackages({ settings, db, access, files, documents, scheduler }: Services) {
  const workFolder = openWorkFolder(settings.dataFolder, 'packages')

  /** A slot is occupied until the download ends, since it needs disk space and postpones the removal of files. */
  const acquireDownload = createClientSemaphore(maxPerUser)
  const withSlot = createFairSemaphore(maxConcurrent)

  // Rejects for a locked folder before any slot is taken. The two limits differ in length:
  // `withSlot` wraps only the creation of the package, while the slot from `acquireDownload` is
  // given back when the stream closes. If creation fails, there is no stream to close, so `catch`
  // releases it.
  async function pack(request: PackageRequest): Promise<{ stream: Readable; missing: MissingFiles }> {
    refuseLocked(request)
    const release = await acquireDownload(request.user.id)
    try {
      const packed = await withSlot(request.user.id, () => createPackage(request))
      packed.stream.once('close', release)
      return packed
    } catch (error) {
      release()
      throw error
    }
  }

  async function createPackage(request: PackageRequest): Promise<{ stream: Readable; missing: MissingFiles }> {
    const folder = join(workFolder, randomUUID())
    await mkdir(folder, { mode: 0o700 })
    const deleteFolder = () => rm(folder, { recursive: true, force: true })
    // A separate connection, whose transaction is the snapshot. It doesn't block writes.
    documents.flush()
    // The flush has to come before this, since the snapshot doesn't show what is written after it
    // began.
    const snapshot = new SqliteDatabase(db.name, { readonly: true })
    // Files that the snapshot refers to must not be deleted before they are packed.
    const allowRemovals = files.postponeRemovals()
    try {
      // A plain BEGIN in SQLite doesn't read yet. The snapshot starts with the first query in
      // `writeRecords`, when removals are already postponed, and the later queries on this
      // connection see the same state.
      snapshot.exec('BEGIN')
      const { manifest, exportedFiles, missing } = await writeRecords(snapshot, request, folder)
      // `createParts` is a generator, so its code runs while the zip is being produced, possibly
      // after `snapshot` was closed. It must not query the snapshot.
      const stream = zipStream(createParts(folder, manifest, exportedFiles, request))
      stream.once('close', () => {
        allowRemovals()
        deleteFolder().catch((error) => console.error('Temporary files of an export could not be deleted:', error))
      })
      return { stream, missing }
    } catch (error) {
      allowRemovals()
      await deleteFolder()
      throw error
    } finally {
      // Runs before the caller gets the stream. Otherwise the read transaction would stay open for
      // as long as a slow download takes.
      snapshot.close()
    }
  }

  /** Refuses the export while a folder in it is locked: the package would look complete without it. */
  function refuseLocked({ user, space, locked, notebook }: PackageRequest): void {
    const { where, values } = access.rowFilter({ id: user.id }, space, 'read', { table: 'notebooks' })
    // Folders with a password of their own sort first, as `IS NULL` gives 0 for them, so `find`
    // prefers them among the locked ones when it picks the name for the message.
    const folders = db
      .prepare(
        `SELECT id, name FROM notebooks WHERE ${where} AND isDeleted = 0 ORDER BY passwordHash IS NULL, sortOrder`,
      )
      .all(...values) as { id: string; name: string }[]
    const includedNodes = notebook && new Set(subtree(db, notebookKey(notebook.id)))
    const lockedFolder = folders.find(({ id }) => locked.has(id) && (includedNodes?.has(notebookKey(id)) ?? true))
    if (!lockedFolder) return
    if (user.token) {
      throw new HttpError(403, 'FOLDER_UNLOCK_REQUIRED', {
        en: 'One of the folders has a password, and access tokens can’t unlock it. Export the other folders one by one.',
        zh: '其中有文件夹设有密码，访问令牌无法解锁，请逐个导出其他文件夹',
      })
    }
    throw new HttpError(403, 'FOLDER_UNLOCK_REQUIRED', {
      en: `The folder "${lockedFolder.name}" is locked. Open it with its password first, then export again.`,
      zh: `文件夹「${lockedFolder.name}」已锁定，请先输入密码解锁后再导出`,
    })
  }

  async function writeRecords(snapshot: Database, request: PackageRequest, folder: string) {
    const { user, space, notebook } = request
    const rightsOn = access.rightsInTree({ id: user.id }, space)
    const includedNodes = notebook && findNodes(snapshot, notebook)
    // Being allowed to read isn't enough here: the node must also be downloadable and, if a folder
    // was chosen, belong to it.
    const isExported = (key: NodeKey) => rightsOn(key)?.mayDownload === true && (includedNodes?.has(key) ?? true)

    // `table` and `deleted` go straight into the SQL text, so they may only be names fixed in the
    // code. The id as second sort key keeps the order stable when two rows have the same
    // `sortOrder`.
    function findIds(table: 'notebooks' | 'notes', deleted: string, toKey: (id: string) => NodeKey): string[] {
      const { where, values } = access.rowFilter(user, space, 'read', { table })
      const all = snapshot.prepare(`SELECT id FROM ${table} WHERE ${where} AND ${deleted} = 0 ORDER BY sortOrder, id`)
      return (all.pluck().all(...values) as string[]).filter((id) => isExported(toKey(id)))
    }

    const notebookIds = findIds('notebooks', 'isDeleted', notebookKey)
    const noteIds = findIds('notes', 'isTrashed', noteKey)
    const nodes = new Set<string>([...notebookIds.map(notebookKey), ...noteIds.map(noteKey)])

    // Clears a parent that isn't in the package, so that no record points to an absent one. If
    // only the folder Days inside Trip is exported, Days gets `parent: null`, while notes directly
    // in Days keep it as their parent.
    function withExportedParent<T extends { parent: NodeKey | null }>(row: T): T {
      return row.parent && !nodes.has(row.parent) ? { ...row, parent: null } : row
    }

    // The first matching WHEN counts, so a password wins over a grant of `none`. If neither
    // applies, `wasClosed` is NULL and the callback below leaves it out of the record.
    const findNotebook = snapshot.prepare(
      `SELECT id, treeParent AS parent, ${packagedColumns},
         CASE WHEN passwordHash IS NOT NULL THEN 'password'
           WHEN EXISTS (SELECT 1 FROM node_grants WHERE node = 'notebook:' || notebooks.id AND right = 'none') THEN 'members'
         END AS wasClosed
       FROM notebooks WHERE id = ?`,
    )
    const runTask = <T>(work: () => T) => scheduler.runTask(user.id, work)
    await writeLines(runTask, join(folder, recordFileNames.notebooks), notebookIds, (id) => {
      const { wasClosed, ...notebook } = withExportedParent(findNotebook.get(id) as PackageNotebook)
      return wasClosed ? { ...notebook, wasClosed } : notebook
    })

    const tags = readTags(snapshot, request, noteIds)
    await writeLines(runTask, join(folder, recordFileNames.tags), tags, (tag) => tag)

    // Filled while the notes are written, so the manifest must be built after that `writeLines`
    // call has finished.
    const formatStats = { markdown: 0, richText: 0, html: 0 }
    const tagIds = new Set(tags.map(({ id }) => id))
    const findNote = snapshot.prepare(
      `SELECT id, title, treeParent AS parent, sortOrder, isPinned, isFavorite, isLocked, isArchived, createdAt, updatedAt,
         (SELECT icon FROM note_icons WHERE noteId = notes.id AND userId = ?) AS icon, contentFormat, contentText, content
       FROM notes WHERE id = ?`,
    )
    const findNoteTags = snapshot.prepare('SELECT tagId FROM note_tags WHERE noteId = ?').pluck()
    await writeLines(runTask, join(folder, recordFileNames.notes), noteIds, (id) => {
      // The user id fills the first placeholder, in the icon subquery, since icons are stored per
      // user.
      const { contentFormat, contentText, content, ...note } = findNote.get(user.id, id) as PackageNote
      formatStats[contentFormat === 'tiptap-json' ? 'richText' : contentFormat] += 1
      // Tags that `readTags` didn't return, for example because the user may not read them, are
      // dropped. Each id here therefore has a record in the tags file.
      const ownTags = (findNoteTags.all(id) as string[]).filter((tag) => tagIds.has(tag))
      return { ...withExportedParent(note), tagIds: ownTags, contentFormat, contentText, content }
    })

    const exportedFiles = await listFiles(snapshot, request, noteIds)
    await writeLines(runTask, join(folder, recordFileNames.files), exportedFiles, (file) => file)

    const manifest: PackageManifest = {
      format: 'sorna-package',
      app: 'sorna-note',
      formatVersion: newestFormatVersion,
      packageKind: 'sorna',
      schemaVersion: 1,
      exportedAt: new Date().toISOString(),
      sourceInstanceId: instanceId(db),
      exportBatchId: randomUUID(),
      counts: {
        notebooks: notebookIds.length,
        notes: noteIds.length,
        tags: tags.length,
        attachments: exportedFiles.length,
      },
      formatStats,
    }
    return { manifest, exportedFiles, missing: describeMissingFiles(snapshot, exportedFiles, noteIds) }
  }

  /** The tags of the exported notes. Without an access token, exports of a whole space also contain unused tags. */
  function readTags(
    snapshot: Database,
    { user, space, notebook }: PackageRequest,
    noteIds: readonly string[],
  ): PackageTag[] {
    const { where, values } = access.rowFilter(user, space, 'read', { table: 'tags' })
    const isWholeSpace = !notebook && !user.token
    // The note ids go in as one JSON array that `json_each` unfolds, so their number doesn't run
    // into SQLite's limit for parameters. `isWholeSpace` becomes 1 or 0 because better-sqlite3
    // doesn't bind booleans.
    return snapshot
      .prepare(
        `SELECT id, name, color FROM tags WHERE ${where} AND ((? AND id NOT IN (SELECT tagId FROM note_tags)) OR id IN (
           SELECT tagId FROM note_tags WHERE noteId IN (SELECT value FROM json_each(?)))) ORDER BY name, id`,
      )
      .all(...values, isWholeSpace ? 1 : 0, JSON.stringify(noteIds)) as PackageTag[]
  }

  /** The files that the notes show, those uploaded to them, and for whole spaces also those of the file library. */
  async function listFiles(
    snapshot: Database,
    { user, space, notebook }: PackageRequest,
    noteIds: readonly string[],
  ): Promise<PackageFile[]> {
    // `noteId` becomes NULL when a file was uploaded to a note outside the package but is shown in
    // one inside. The other parameters are named, so the placeholder of `spaceFilter` gets a name
    // too. `replace` changes only the first `?`, so the filter must not contain a second one.
    const rows = snapshot
      .prepare(
        `SELECT id, filename, mimeType, size, hash AS sha256, isDirect, createdAt,
           CASE WHEN noteId IN (SELECT value FROM json_each(@notes)) THEN noteId END AS noteId
         FROM attachments
         WHERE id IN (SELECT attachmentId FROM file_uses WHERE noteId IN (SELECT value FROM json_each(@notes)))
           OR noteId IN (SELECT value FROM json_each(@notes))
           OR (@isWhole AND isDirect = 1 AND ${spaceFilter(space).replace('?', '@space')})
         ORDER BY createdAt, id`,
      )
      .all({ notes: JSON.stringify(noteIds), isWhole: notebook ? 0 : 1, space: spaceIdOf(space) }) as PackageFile[]
    const readable = rows.filter(({ id }) => access.fileRight(user, id) === 'download')
    const sizes = new Map<string, number | undefined>()
    // Up to 16 sizes are looked up at once, so they arrive in no fixed order. The loop below goes
    // through `readable` again, which keeps the order of the query.
    await forEachConcurrent(readable, async ({ id }) => sizes.set(id, await files.findSize(id)), 16)
    const foundFiles: PackageFile[] = []
    for (const file of readable) {
      // No size and a different size both count as missing: a file recorded with 5 bytes of which
      // only 3 are stored is listed, but not packed. Only a present file without a recorded hash
      // is read here to compute one.
      if (sizes.get(file.id) !== file.size) foundFiles.push({ ...file, sha256: file.sha256 ?? '', isMissing: true })
      else foundFiles.push({ ...file, sha256: file.sha256 ?? (await hashOf(await files.localPath(file.id))) })
    }
    return foundFiles
  }

  async function* createParts(
    folder: string,
    manifest: PackageManifest,
    exportedFiles: readonly PackageFile[],
    request: PackageRequest,
  ): AsyncGenerator<ZipPart> {
    yield { name: 'manifest.json', bytes: JSON.stringify(manifest, null, 2) }
    for (const name of Object.values(recordFileNames)) yield { name, path: join(folder, name) }
    if (request.includesPermissions) {
      yield { name: permissionsFile, bytes: JSON.stringify(readPermissions(request.space), null, 2) }
    }
    for (const { id, filename, isMissing } of exportedFiles) {
      if (isMissing) continue
      // The path is requested only when the zip reaches this file. That can be long after the
      // listing, which is why removals stay postponed until the stream closes.
      yield { name: filePathOf(id), path: await files.localPath(id), isCompressed: isCompressed(filename) }
    }
  }

  /** Members with the names that identify them on other servers, their roles and grants. */
  function readPermissions({ workspaceId }: Resource): PackagePermissions {
    // Cutting the last letter turns `notebooks` into `notebook`, the prefix of the node keys. A
    // grant with `isAway` set is skipped unless its right is `none`. Where a user has an override
    // in effect on a node, their other grants on it are left out.
    function grantsOn(table: 'notebooks' | 'notes', deleted: string) {
      return db
        .prepare(
          `SELECT node_grants.userId AS sourceUserId, ${table}.id AS thing, right, mayDownload, mayReshare
           FROM node_grants JOIN ${table} ON node = '${table.slice(0, -1)}:' || ${table}.id
           WHERE workspaceId = ? AND ${deleted} = 0 AND source <> 'publication'
             AND (isAway = 0 OR right = 'none')
             AND (kind = 'override' OR NOT EXISTS (
               SELECT 1 FROM node_grants AS nearer
               WHERE nearer.userId = node_grants.userId AND nearer.node = node_grants.node AND nearer.kind = 'override'
                 AND (nearer.isAway = 0 OR nearer.right = 'none')))
           ORDER BY ${table}.id, node_grants.userId`,
        )
        .all(workspaceId) as (PackagePermissions['notebookGrants'][number] & { thing: string })[]
    }
    const notebookGrants = grantsOn('notebooks', 'isDeleted').map(({ thing: key, ...grant }) => ({
      ...grant,
      notebookId: key,
    }))
    const noteGrants = grantsOn('notes', 'isTrashed').map(({ thing: key, ...grant }) => ({ ...grant, noteId: key }))
    // Besides the members, this finds users who only have a grant in the workspace. The LEFT JOIN
    // leaves their role NULL, and they come last, as they have no `joinedAt`.
    const principals = db
      .prepare(
        `SELECT users.id AS sourceUserId, username, displayName, email, workspace_members.role AS workspaceRole
         FROM users LEFT JOIN workspace_members ON userId = users.id AND workspaceId = ?
         WHERE workspace_members.role IS NOT NULL OR users.id IN (SELECT value FROM json_each(?))
         ORDER BY joinedAt IS NULL, joinedAt, username`,
      )
      .all(workspaceId, JSON.stringify([...notebookGrants, ...noteGrants].map(({ sourceUserId }) => sourceUserId)))
    return { principals: principals as PackagePermissions['principals'], notebookGrants, noteGrants }
  }

  return { pack }
}

function describeMissingFiles(
  snapshot: Database,
  exportedFiles: readonly PackageFile[],
  noteIds: readonly string[],
): MissingFiles {
  const missing = exportedFiles.filter(({ isMissing }) => isMissing)
  // Prefers the note that the file was uploaded to, then takes an exported note that shows it. A
  // file of the library with neither gets no title.
  const findTitle = snapshot
    .prepare(
      `SELECT title FROM notes WHERE id = COALESCE(@noteId, (SELECT noteId FROM file_uses
         WHERE attachmentId = @id AND noteId IN (SELECT value FROM json_each(@notes))))`,
    )
    .pluck()
  const notes = JSON.stringify(noteIds)
  const failures = missing.slice(0, maxNamedFiles).map(({ id, noteId, filename }) => {
    const noteTitle = findTitle.get({ id, noteId, notes }) as string | undefined
    return { src: sliceText(filename, 0, 100), noteTitle: noteTitle && sliceText(noteTitle, 0, 100) }
  })
  return { failed: missing.length, failures }
}

/** Identifies this server in packages. Never changes, so that later imports recognize their source. */
function instanceId(db: Database): string {
  // Works on the main database, since it may write and the snapshot is read-only. There is no
  // `await` between reading and writing, so two exports in this process can't end up with
  // different ids.
  const storedId = readSetting(db, 'instanceId')
  if (storedId) return storedId
  const id = randomUUID()
  writeSetting(db, 'instanceId', id)
  return id
}

function findNodes(
  snapshot: Database,
  { id, includesFoldersBelow }: NonNullable<PackageRequest['notebook']>,
): Set<string> {
  const root = notebookKey(id)
  const all = subtree(snapshot, root)
  if (includesFoldersBelow) return new Set(all)
  // Goes by `notebookId`, so subfolders and their notes stay out. Trashed notes may be in this
  // set, but `findIds` filters them out.
  const direct = snapshot.prepare("SELECT 'note:' || id FROM notes WHERE notebookId = ?").pluck().all(id) as string[]
  return new Set([root, ...direct])
}

async function writeLines<T>(
  runTask: (work: () => string) => Promise<string>,
  path: string,
  items: readonly T[],
  toRecord: (item: T) => object,
): Promise<void> {
  // Without items this still leaves an empty file, which `createParts` needs, as it adds each
  // record file by name.
  const file = createWriteStream(path, { mode: 0o600 })
  const completion = finished(file)
  // Errors are thrown where `completion` is awaited. This avoids an unhandled rejection before.
  completion.catch(() => {})
  for (const [index, item] of items.entries()) {
    // Each record is read and converted in a task of its own, just before it is written, so the
    // contents of all notes are never collected in memory.
    const hasBufferSpace = file.write(await runTask(() => `${JSON.stringify(toRecord(item))}\n`))
    if (file.errored) break
    // `drain` doesn't come after a write error, so waiting for it alone could hang. `completion`
    // rejects in that case and ends the wait. While the buffer has space, the loop pauses after
    // the indexes 99, 199 and so on.
    if (!hasBufferSpace) await Promise.race([new Promise<void>((resolve) => file.once('drain', resolve)), completion])
    else if (index % recordsPerTurn === recordsPerTurn - 1) await yieldToOthers()
  }
  file.end()
  await completion
}

async function hashOf(path: string): Promise<string> {
  const hash = createHash('sha256')
  await pipeline(createReadStream(path), hash)
  return hash.digest('hex')
}
