/*
 * Adds files to notes, by upload or from a web address, hands out signed addresses for them,
 * serves their content and removes them again. Rights follow the note: adding needs the right to
 * write it, and listing addresses the right to read it. Removal first ends the note's own use of a
 * file, and deletes the row and then the content only if nothing else uses it.
 */
import type { Attachment } from '@/api/records'
import { createAttachments } from '../files/attachments'
import { filesOfNote, isFileInUse } from '../files/fileUses'
import { invalid, isUuid, notFound } from '../httpError'
import { fetchPicture } from '../network/webPictures'
import { inputOf, textOf } from '../requests/input'
import type { IdParams, RouteFamily } from '../services'

interface StoredFile {
  id: string
  userId: string
  noteId: string | null
}

const forWriting = { config: { scope: 'attachments:write' } } as const

export const fileRoutes: RouteFamily = (app, services) => {
  const { db, auth, access, files, transaction } = services
  const attachments = createAttachments(services)
  const findFile = db.prepare('SELECT id, userId, noteId FROM attachments WHERE id = ?')
  // `pluck` returns the first column, so the result is a plain list of ids.
  const findFilesOfNote = db.prepare(filesOfNote).pluck()

  app.post('/attachments', forWriting, (request): Promise<Attachment> => {
    const user = auth.requireUser(request)
    return attachments.receive(request, user, ({ noteId }) => {
      // The id is checked for its form before it is used to ask for rights.
      if (!isUuid(noteId)) throw invalid('The note is missing.', '缺少笔记')
      access.require(user, 'write', access.noteResource(noteId))
      return { noteId }
    })
  })

  app.get<{ Querystring: { noteId?: string } }>(
    '/attachments/access/urls',
    { config: { scope: 'notes:read' } },
    (request) => {
      const user = auth.requireUser(request)
      const noteId = request.query.noteId ?? ''
      access.require(user, 'read', access.noteResource(noteId))
      return { urls: attachments.signedUrlsFor(user, findFilesOfNote.all({ noteId }) as string[]) }
    },
  )

  app.get<IdParams>(
    '/attachments/:id',
    // Signed addresses need no session.
    { config: { open: true, scope: 'notes:read' } },
    (request, reply) => attachments.serve(request, reply, request.params.id.toLowerCase()),
  )

  app.post('/attachments/import-remote-image', forWriting, async (request): Promise<Attachment> => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const noteId = textOf(input, 'noteId') ?? ''
    // A function, because the same check runs before and after the download. The first run spares
    // users without rights the download.
    const requireWriteAccess = () => access.require(user, 'write', access.noteResource(noteId))
    requireWriteAccess()
    const { bytes, ...picture } = await fetchPicture(textOf(input, 'url') ?? '')
    // Rights may have changed during the download.
    requireWriteAccess()
    return attachments.storeContent(user, bytes, picture, { noteId })
  })

  /** Removes an attachment from its note. The file stays while other notes or older versions show it. */
  app.delete<IdParams>('/attachments/:id', forWriting, async (request) => {
    const user = auth.requireUser(request)
    const file = findFile.get(request.params.id) as StoredFile | undefined
    if (!file) throw notFound()
    // A file in a note needs the right to write that note. A file without one can only be deleted
    // by its owner, and others get 404.
    if (file.noteId) access.require(user, 'write', access.noteResource(file.noteId))
    else if (file.userId !== user.id || !access.mayReadFile(user, file.id)) throw notFound()
    // The note's own use must go first, or `isFileInUse` would still find it and the file would
    // never be deleted.
    const isDeleted = transaction(() => {
      db.prepare('DELETE FROM file_uses WHERE attachmentId = ? AND noteId = ?').run(file.id, file.noteId)
      if (isFileInUse(db, file.id)) {
        // Other uses remain, so the file only loses its note.
        db.prepare('UPDATE attachments SET noteId = NULL WHERE id = ?').run(file.id)
        return false
      }
      db.prepare('DELETE FROM attachments WHERE id = ?').run(file.id)
      return true
    })
    // Waits for the transaction, so content is never removed for a row that a rollback brings
    // back.
    if (isDeleted) await files.remove(file.id)
    return { success: true }
  })
}
