/*
 * Registers the routes that upload, serve, bind and delete the pictures of tasks. An upload is
 * received first and checked afterwards; if the request names a task, the picture is linked to it
 * in `file_uses` at once, and otherwise a later bind request can do so. Serving and deleting both
 * begin with `access.mayReadFile`. A deletion removes the database row before the file itself.
 */
import type { TaskAttachmentUpload } from '@/api/routes/tasks'
import { createAttachments } from '../files/attachments'
import { isFileRefused, recordFileUse } from '../files/fileUses'
import { forbidden, invalid, notFound } from '../httpError'
import { inputOf, textOf } from '../requests/input'
import type { IdParams, RouteFamily, SpaceQuery } from '../services'
import { createTaskStore } from '../tasks/tasks'

const maxPictureSize = 50 * 2 ** 20

/** Images in titles and descriptions of tasks. Until a task uses an image, only its uploader can see it. */
export const taskFileRoutes: RouteFamily = (app, services) => {
  const { db, auth, access, files, transaction } = services
  const attachments = createAttachments(services)
  const store = createTaskStore(services)
  const findUploader = db.prepare('SELECT userId FROM attachments WHERE id = ?').pluck()
  const insertFileUse = db.prepare('INSERT OR IGNORE INTO file_uses (taskId, attachmentId) VALUES (?, ?)')

  app.post<SpaceQuery>('/task-attachments', async (request): Promise<TaskAttachmentUpload> => {
    const user = auth.requireUser(request)
    // Assigned in the callback of `receive` and read again after the upload, to link the picture
    // to its task.
    let taskId: string | undefined
    const { id, filename, size, mimeType } = await attachments.receive(request, user, (fields) => {
      // An empty `taskId` counts as none, so the space then comes from the query instead of the
      // task.
      taskId = textOf(fields, 'taskId') || undefined
      const { workspaceId } = taskId
        ? store.task(user, taskId, 'write')
        : store.access.openSpace(user, request.query.workspaceId, 'write')
      return { workspaceId }
    })
    // Size and type are known only once `receive` has returned, so a refused picture has to be
    // undone here, both its row and its file. Exactly 50 * 2 ** 20 = 52,428,800 bytes still pass.
    if (size > maxPictureSize || !mimeType.startsWith('image/')) {
      db.prepare('DELETE FROM attachments WHERE id = ?').run(id)
      await files.remove(id)
      throw invalid('Only pictures of up to 50 MB can be added to a task.', '任务只能添加不超过 50 MB 的图片')
    }
    if (taskId) insertFileUse.run(taskId, id)
    return { id, url: `/api/task-attachments/${id}`, filename }
  })

  app.get<IdParams & { Querystring: { taskId?: string } }>('/task-attachments/:id', (request, reply) => {
    const user = auth.requireUser(request)
    const { id } = request.params
    const { taskId } = request.query
    // Both refusals give the same 404, so the answer doesn't tell whether the file exists.
    if (!access.mayReadFile(user, id) || (taskId && isFileRefused(db, 'taskId', taskId, id))) throw notFound()
    return attachments.serve(request, reply, id)
  })

  app.patch<IdParams>('/task-attachments/:id/bind', (request) => {
    const user = auth.requireUser(request)
    transaction(() => {
      const task = store.task(user, textOf(inputOf(request.body), 'taskId') ?? '', 'write')
      if (!recordFileUse(services, user, 'taskId', task.id, request.params.id)) throw notFound()
    })
    return { success: true }
  })

  /** Deletes an image for its uploader, unless a note or more than one task uses it. */
  app.delete<IdParams>('/task-attachments/:id', async (request) => {
    const user = auth.requireUser(request)
    const { id } = request.params
    if (!access.mayReadFile(user, id)) throw notFound()
    // Being able to read a picture isn't enough to delete it: other readers get a 403.
    if (findUploader.get(id) !== user.id) throw forbidden()
    const isDeleted = transaction(() => {
      const uses = db.prepare('SELECT noteId FROM file_uses WHERE attachmentId = ?').all(id)
      // One use by a task (a single row whose `noteId` is null) permits the deletion; two rows, or
      // one with a `noteId`, prevent it. The request still answers with success then.
      if (uses.length > 1 || uses.some((use) => (use as { noteId: string | null }).noteId)) return false
      return db.prepare('DELETE FROM attachments WHERE id = ? AND noteId IS NULL').run(id).changes > 0
    })
    // The file goes only after the transaction has deleted its row, because removing a file can't
    // be rolled back.
    if (isDeleted) await files.remove(id)
    return { success: true }
  })
}
