import type { Attachment } from '@/api/records'
import { createAttachments } from '../attachments'
import { fetchForeign } from '../fetchForeign'
import { filesOfNote, isFileInUse } from '../fileUses'
import { inputOf, textOf } from '../input'
import { mediaTypeOf } from '../mediaType'
import { invalid, isUuid, notFound } from '../refusal'
import type { RouteFamily } from '../services'

const forWriting = { config: { scope: 'attachments:write' } } as const

const picturesFromTheWeb = { maxBytes: 30 * 2 ** 20, timeoutMs: 30_000 }

interface FileRow {
  id: string
  userId: string
  noteId: string | null
}

export const fileRoutes: RouteFamily = (app, services) => {
  const { db, auth, access, files, transaction } = services
  const attachments = createAttachments(services)
  const findFile = db.prepare('SELECT id, userId, noteId FROM attachments WHERE id = ?')
  const findFilesOfNote = db.prepare(filesOfNote).pluck()

  app.post('/attachments', forWriting, (request): Promise<Attachment> => {
    const user = auth.requireUser(request)
    return attachments.receive(request, user, ({ noteId }) => {
      if (!isUuid(noteId)) throw invalid('The note is missing.', '缺少笔记')
      access.require(user, 'write', access.noteThing(noteId))
      return { noteId }
    })
  })

  app.get<{ Querystring: { noteId?: string } }>(
    '/attachments/access/urls',
    { config: { scope: 'notes:read' } },
    (request) => {
      const user = auth.requireUser(request)
      const noteId = request.query.noteId ?? ''
      const note = access.require(user, 'read', access.noteThing(noteId))
      const ids = findFilesOfNote.all({ noteId }) as string[]
      return { urls: attachments.signedAddresses(ids, access.mayDownload(user, note) ? 'note' : 'view') }
    },
  )

  app.get<{ Params: { id: string } }>(
    '/attachments/:id',
    // A signed address is right enough.
    { config: { open: true, scope: 'notes:read' } },
    (request, reply) => attachments.serve(request, reply, request.params.id.toLowerCase()),
  )

  app.post('/attachments/import-remote-image', forWriting, async (request): Promise<Attachment> => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const noteId = textOf(input, 'noteId') ?? ''
    const mayWrite = () => access.require(user, 'write', access.noteThing(noteId))
    mayWrite()
    const { bytes, url } = await fetchForeign(textOf(input, 'url') ?? '', picturesFromTheWeb)
    const mimeType = mediaTypeOf(bytes.toString('latin1', 0, 512))
    if (!mimeType?.startsWith('image/')) throw invalid('There is no picture at this address.', '该地址不是图片')
    // Rights may have changed meanwhile.
    mayWrite()
    return attachments.keep(user, bytes, { mimeType, filename: pictureName(url, mimeType) }, { noteId })
  })

  /** Leaves its own note. The file itself stays while other notes, or a history, still show it. */
  app.delete<{ Params: { id: string } }>('/attachments/:id', forWriting, async (request) => {
    const user = auth.requireUser(request)
    const file = findFile.get(request.params.id) as FileRow | undefined
    if (!file) throw notFound()
    if (file.noteId) access.require(user, 'write', access.noteThing(file.noteId))
    else if (file.userId !== user.id) throw notFound()
    const isGone = transaction(() => {
      db.prepare('DELETE FROM file_uses WHERE attachmentId = ? AND noteId = ?').run(file.id, file.noteId)
      if (isFileInUse(db, file.id)) {
        db.prepare('UPDATE attachments SET noteId = NULL WHERE id = ?').run(file.id)
        return false
      }
      db.prepare('DELETE FROM attachments WHERE id = ?').run(file.id)
      return true
    })
    if (isGone) await files.remove(file.id)
    return { success: true }
  })
}

/** The last part of its address, as a file name that tells its kind. */
function pictureName(address: string, mimeType: string): string {
  const last = new URL(address).pathname.split('/').pop() ?? ''
  let name = last
  try {
    name = decodeURIComponent(last)
  } catch {
    // Not encoded as addresses should be: taken as it stands.
  }
  const ending = mimeType.slice(6).replace('jpeg', 'jpg').replace('svg+xml', 'svg')
  return `${name.replace(/\.[a-z0-9]{2,5}$/i, '').slice(0, 200) || 'image'}.${ending}`
}
