/*
 * Serves the HTTP routes for listing, uploading, renaming and deleting stored files, for each
 * user's attachment folders, and for cleaning up files that nothing uses. A handler finds the
 * signed-in user, checks rights on the space, note, file or folder concerned, and only then reads
 * or changes rows. Deletions remove rows inside a transaction and touch the stored content after
 * it has ended, so a rollback can't leave a row without its file. File details pass through
 * `hideClosedFolders` before they are returned.
 */
import { randomUUID } from 'node:crypto'
import type { OrphanCleanup } from '@/api/routes/admin'
import type { AttachmentFolder, FileDetails, FileListPage, FileListQuery, FileStats } from '@/api/routes/files'
import { forEachConcurrent } from '@/lib/forEachConcurrent'
import { createAttachments, removeDeletedFiles } from '../files/attachments'
import { createFileLibrary, defaultGraceHours, orphanCondition, type StoredFile } from '../files/fileLibrary'
import { readStorageConfig, storageInUse } from '../files/storageConfig'
import { forbidden, HttpError, invalid, localizerFor, notFound } from '../httpError'
import { findNotebook } from '../notes/folders'
import { findNoteHead } from '../notes/notes'
import { serverTimestamp } from '../notes/time'
import { amountOf, idOf, inputOf, requiredText, textsOf } from '../requests/input'
import type { IdParams, RouteFamily, SpaceQuery } from '../services'
import type { Principal, SignedInUser } from '../types'

const maxFilesAtOnce = 1000

export const fileLibraryRoutes: RouteFamily = (app, services) => {
  const { db, auth, access: allAccess, files, transaction } = services
  // Spaces are opened through this view for the files feature, while checks on single notes,
  // folders and files go through `allAccess`.
  const access = allAccess.forFeature('files')
  const attachments = createAttachments(services)
  const library = createFileLibrary(services, attachments)
  // Deletes only the row. The routes that run it start removing the stored content after their
  // transaction.
  const removeRow = db.prepare('DELETE FROM attachments WHERE id = ?')

  app.get<SpaceQuery & { Querystring: FileListQuery }>('/files', async (request): Promise<FileListPage> => {
    const user = auth.requireUser(request)
    const { noteId, workspaceId } = request.query
    const locked = allAccess.lockedFoldersFor(request, user)
    // With a `noteId`, the right to read that note decides, and no space is opened.
    if (noteId) allAccess.require(user, 'read', allAccess.noteResource(noteId))
    const shown = noteId
      ? library.usedInNote(user, noteId)
      : library.visibleInSpace(user, access.openSpace(user, workspaceId), locked)
    const { rows, total } = library.list(user, shown, request.query)
    const { items, accessUrls } = await library.describePage(user, rows, locked)
    return { items: items.map((file) => hideClosedFolders(user, file)), accessUrls, total }
  })

  app.get<SpaceQuery>('/files/stats', (request): FileStats => {
    const user = auth.requireUser(request)
    const space = access.openSpace(user, request.query.workspaceId)
    const shown = library.visibleInSpace(user, space, allAccess.lockedFoldersFor(request, user))
    // The storage configuration is read for each request, while the other numbers cover only files
    // that the user can see in this space.
    return { ...library.stats(user, shown), storage: storageInUse(readStorageConfig(services)) }
  })

  /** Removes folder names that the user may not see, because a note can be shared without its folder. */
  function hideClosedFolders(user: Principal, file: FileDetails): FileDetails {
    // The details carry a folder's name and icon but not its rights, so the folder is looked up
    // through the note's head.
    function hideClosedFolder<T extends { id: string }>(note: T): T {
      const folder = findNotebook(db, findNoteHead(db, note.id)?.notebookId ?? '')
      // A note without a folder counts as open. Otherwise a copy is returned whose folder fields
      // are undefined, which JSON leaves out.
      const isOpen = !folder || allAccess.may(user, 'read', folder)
      return isOpen ? note : { ...note, notebookName: undefined, notebookIcon: undefined }
    }
    const { primaryNote, references } = file
    // Spreading a missing `primaryNote` or `references` adds nothing, so absent fields stay as
    // they were in `file`.
    return {
      ...file,
      ...(primaryNote && { primaryNote: hideClosedFolder(primaryNote) }),
      ...(references && { references: references.map(hideClosedFolder) }),
    }
  }

  // A missing file and an unreadable one give the same 404, so the answer doesn't reveal that the
  // file exists. Ids are looked up in lower case, so callers should go on with the returned
  // `file.id`, not with the id from the request.
  function requireReadable(user: Principal, id: string): StoredFile {
    const file = library.find(id.toLowerCase())
    if (!file || !allAccess.mayReadFile(user, file.id)) throw notFound()
    return file
  }

  // Checks reading first: a user who can't read the file gets 404, and one who can read but not
  // change it gets 403.
  function requireChangeable(user: Principal, id: string): StoredFile {
    const file = requireReadable(user, id)
    if (!library.mayChange(user, file)) throw forbidden()
    return file
  }

  app.get<IdParams>('/files/:id', async (request): Promise<FileDetails> => {
    const user = auth.requireUser(request)
    const file = requireReadable(user, request.params.id)
    const [details] = (await library.describe(user, [file], allAccess.lockedFoldersFor(request, user))) as [FileDetails]
    return { ...hideClosedFolders(user, details), ...library.otherUsesOf(user, details) }
  })

  app.post<SpaceQuery>('/files/upload', async (request) => {
    const user = auth.requireUser(request)
    // Checks the rights before receiving a large file.
    const { workspaceId } = access.openSpace(user, request.query.workspaceId, 'write')
    // The note and folder are only known from the form's fields, so their rights are checked in
    // this callback, which `receive` calls with those fields.
    const { id } = await attachments.receive(request, user, (fields) => {
      const [noteId, folderId] = [idOf(fields, 'noteId'), idOf(fields, 'folderId')]
      if (noteId) allAccess.require(user, 'write', allAccess.noteResource(noteId))
      // The folder must be the user's own, even when the file goes into a shared space.
      if (folderId) requireOwnFolder(user, folderId)
      return { noteId, folderId, workspaceId, isDirect: 1 }
    })
    // Reads the stored row back for the answer. The empty set means that no folder is treated as
    // locked in this description.
    const [details] = await library.describe(user, [library.find(id) as StoredFile], new Set())
    return hideClosedFolders(user, details as FileDetails)
  })

  app.patch<IdParams>('/files/:id', (request) => {
    const user = auth.requireUser(request)
    // The rights check and the update share a transaction, so the file can't change hands between
    // them.
    return transaction(() => {
      const file = requireChangeable(user, request.params.id)
      const filename = requiredText(inputOf(request.body), 'filename', 255)
      // An equal name is reported as unchanged and causes no write.
      if (file.filename === filename) return { filename, unchanged: true }
      db.prepare('UPDATE attachments SET filename = ? WHERE id = ?').run(filename, file.id)
      return { filename, unchanged: false }
    })
  })

  app.delete<IdParams>('/files/:id', async (request) => {
    const user = auth.requireUser(request)
    const { id } = transaction(() => {
      const file = requireChangeable(user, request.params.id)
      removeRow.run(file.id)
      // Returns the stored row, so that the removal below uses its lower-case id and not the
      // spelling from the address.
      return file
    })
    await files.remove(id)
    return { success: true }
  })

  app.post('/files/batch-delete', { config: { invalidatesResponses: true } }, async (request) => {
    const user = auth.requireUser(request)
    const ids = textsOf(inputOf(request.body), 'ids', maxFilesAtOnce)
    if (!ids) throw invalid('Please choose some files.', '请选择文件')
    // Drops duplicates. With ['a', 'a'], the second deletion would otherwise be reported as a
    // failure because the first had already removed the row.
    const chosen = [...new Set(ids)]
    const failed: { id: string; reason: string }[] = []
    // One transaction covers the whole batch, yet a refused file doesn't undo the others. With
    // three ids of which one is refused, two rows are deleted and `failed` has one entry.
    const deleted = transaction(() =>
      chosen.flatMap((id) => {
        try {
          const file = requireChangeable(user, id)
          removeRow.run(file.id)
          return file.id
        } catch (error) {
          // Only expected refusals are collected. Other errors leave the transaction and fail the
          // whole batch.
          if (!(error instanceof HttpError)) throw error
          failed.push({ id, reason: localizerFor(request)(error.text) })
          return []
        }
      }),
    )
    // Runs for the rows that were really deleted, since refused ids contributed an empty list
    // above.
    await forEachConcurrent(deleted, files.remove)
    return { deleted: deleted.length, failed }
  })

  // ---- folders, which belong to each user ----

  function requireOwnFolder(user: Principal, id: string): AttachmentFolder {
    // The owner is part of the query, so another user's folder looks exactly like a missing one.
    const folder = db
      .prepare('SELECT id, name, parentId FROM attachment_folders WHERE id = ? AND userId = ?')
      .get(id, user.id) as AttachmentFolder | undefined
    if (!folder) throw notFound()
    return folder
  }

  app.get('/attachment-folders', (request) => {
    const user = auth.requireUser(request)
    // The count covers the user's files directly in a folder, not those in its subfolders. Names
    // are sorted without regard to ASCII case, and equal names by age.
    const folders = db
      .prepare(
        `SELECT id, name, parentId,
           (SELECT COUNT(*) FROM attachments WHERE folderId = attachment_folders.id AND userId = @id) AS fileCount
         FROM attachment_folders WHERE userId = @id ORDER BY name COLLATE NOCASE, createdAt`,
      )
      .all({ id: user.id }) as AttachmentFolder[]
    return { folders }
  })

  app.post('/attachment-folders', (request): AttachmentFolder => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const name = requiredText(input, 'name', 100)
    const parentId = idOf(input, 'parentId') ?? null
    // A parent must be the user's own folder too, otherwise trees of different users could be
    // joined. Null puts the folder at the top level.
    if (parentId) requireOwnFolder(user, parentId)
    const id = randomUUID()
    db.prepare('INSERT INTO attachment_folders (id, userId, parentId, name, createdAt) VALUES (?, ?, ?, ?, ?)').run(
      id,
      user.id,
      parentId,
      name,
      serverTimestamp(),
    )
    return { id, name, parentId, fileCount: 0 }
  })

  app.patch<IdParams>('/attachment-folders/:id', (request) => {
    const folder = requireOwnFolder(auth.requireUser(request), request.params.id)
    const name = requiredText(inputOf(request.body), 'name', 100)
    // The id alone is enough here because `requireOwnFolder` has already checked the owner.
    db.prepare('UPDATE attachment_folders SET name = ? WHERE id = ?').run(name, folder.id)
    return { success: true }
  })

  app.delete<IdParams>('/attachment-folders/:id', (request) => {
    const folder = requireOwnFolder(auth.requireUser(request), request.params.id)
    db.prepare('DELETE FROM attachment_folders WHERE id = ?').run(folder.id)
    return { success: true }
  })

  // ---- unused files ----

  /** Unused files: the user's own uploads, or all of the server for administrators. */
  function findOrphans(user: SignedInUser, graceHours: number): Pick<StoredFile, 'id' | 'size' | 'noteId'>[] {
    // The placeholders in `sql` come before the one for the owner, so `values` must be bound
    // before the user id.
    const { sql, values } = orphanCondition(graceHours)
    const isAdmin = user.role === 'admin'
    const ownerCondition = isAdmin ? '' : 'AND userId = ?'
    return db
      .prepare(`SELECT id, noteId, size FROM attachments WHERE ${sql} ${ownerCondition}`)
      .all(...values, ...(isAdmin ? [] : [user.id])) as Pick<StoredFile, 'id' | 'noteId' | 'size'>[]
  }

  /** The sizes of files without a record, for example after a crash. None for users who aren't administrators. */
  async function findStraySizes(user: SignedInUser): Promise<number[]> {
    if (user.role !== 'admin') return []
    const sizes: number[] = []
    await forEachConcurrent(db.prepare('SELECT id FROM gone_files').pluck().all() as string[], async (id) => {
      const size = await files.sizeOnDisk(id)
      // Files with nothing left on disk aren't counted. The order of the sizes depends on which
      // lookup ends first, which is fine for a count and a sum.
      if (size) sizes.push(size)
    })
    return sizes
  }

  app.post<{ Querystring: { dryRun?: string; graceHours?: string } }>(
    '/data-file/cleanup-orphans',
    { config: { invalidatesResponses: true } },
    async (request): Promise<OrphanCleanup> => {
      const user = auth.requireUser(request)
      const { dryRun, graceHours } = request.query
      const grace = amountOf(graceHours, defaultGraceHours)
      // Must happen before the deletion below, after which there would be nothing left to measure.
      const straySizes = await findStraySizes(user)
      // A dry run finds the same rows but deletes none. Otherwise search and deletion share a
      // transaction, so a file that comes into use meanwhile isn't deleted. Only the exact value
      // '1' makes it a dry run.
      const found =
        dryRun === '1'
          ? findOrphans(user, grace)
          : transaction(() => {
              const orphanedRows = findOrphans(user, grace)
              for (const { id } of orphanedRows) removeRow.run(id)
              return orphanedRows
            })
      if (dryRun !== '1') await removeDeletedFiles(services)
      // Splits the found rows by whether they have a note. Five rows, two of them with a note, and
      // one stray file give 3 database orphans, 2 content orphans, 1 disk orphan and 6 items in
      // total.
      const noteFileCount = found.filter(({ noteId }) => noteId !== null).length
      const sumOf = (sizes: readonly number[]) => sizes.reduce((sum, size) => sum + size, 0)
      return {
        dbOrphansRemoved: found.length - noteFileCount,
        dbOrphanFilesRemoved: found.length - noteFileCount,
        contentOrphansRemoved: noteFileCount,
        contentOrphanFilesRemoved: noteFileCount,
        diskOrphansRemoved: straySizes.length,
        diskOrphanBytes: sumOf(straySizes),
        totalRemovedItems: found.length + straySizes.length,
        totalFreedBytes: sumOf(found.map(({ size }) => size)) + sumOf(straySizes),
      }
    },
  )
}
