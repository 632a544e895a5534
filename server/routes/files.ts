import { randomUUID } from 'node:crypto'
import { extname } from 'node:path'
import type { Attachment } from '@/api/records'
import { isInertType } from '@/lib/inertType'
import { filesOfNote } from '../fileUses'
import { serverTimestamp } from '../notes/time'
import { forbidden, invalid, isUuid, notFound, Refusal } from '../refusal'
import { equal } from '../secrets'
import type { RouteFamily } from '../services'

const forWriting = { config: { scope: 'attachments:write' } } as const
const largestFile = 2 ** 30
const day = 86_400

/** For files that come without a type of their own. */
const typesByExtension: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.avif': 'image/avif',
  '.svg': 'image/svg+xml',
  '.pdf': 'application/pdf',
  '.mp3': 'audio/mpeg',
  '.m4a': 'audio/mp4',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.mov': 'video/quicktime',
  '.txt': 'text/plain',
  '.md': 'text/markdown',
  '.html': 'text/html',
}

interface FileRow {
  id: string
  userId: string
  noteId: string | null
  filename: string
  mimeType: string
  size: number
}

interface Signature {
  exp?: string
  sig?: string
  scope?: string
}

export const fileRoutes: RouteFamily = (app, { db, auth, access, secrets, files, transaction }) => {
  const findFile = db.prepare('SELECT id, userId, noteId, filename, mimeType, size FROM attachments WHERE id = ?')

  const findFilesOfNote = db.prepare(filesOfNote).pluck()

  const signatureOf = (id: string, exp: string, scope: string) => secrets.mac('file', `${id} ${exp} ${scope}`)

  /**
   * Good for one to two days, and the same all day long: a picture once seen comes from the browser's own store.
   * Needs no look at the file.
   */
  function signedAddress(id: string): string {
    const exp = String((Math.floor(Date.now() / 1000 / day) + 2) * day)
    return `/api/attachments/${id}?exp=${exp}&sig=${signatureOf(id, exp, 'note')}&scope=note`
  }

  function signedAddresses(ids: readonly string[]): Record<string, string> {
    return Object.fromEntries(ids.map((id) => [id, signedAddress(id)]))
  }

  function isSigned(id: string, { exp = '', sig = '', scope = '' }: Signature): boolean {
    if (!equal(sig, signatureOf(id, exp, scope))) return false
    if (Number(exp) * 1000 > Date.now()) return true
    throw new Refusal(410, 'ATTACHMENT_LINK_EXPIRED', {
      en: 'This link has expired. Please reload the note.',
      zh: '附件链接已过期，请刷新笔记后重试',
    })
  }

  app.post('/attachments', forWriting, async (request): Promise<Attachment> => {
    const user = auth.requireUser(request)
    let noteId: unknown
    let arrived: (Pick<FileRow, 'filename' | 'mimeType' | 'size'> & { id: string }) | undefined
    try {
      for await (const part of request.parts({ limits: { fileSize: largestFile, files: 1, fields: 10 } })) {
        if (part.type === 'field') {
          if (part.fieldname === 'noteId') noteId = part.value
          continue
        }
        const incoming = await files.receive(part.file)
        // Browsers write quotation marks in names so. Other programs may send no name at all.
        const filename = part.filename?.replace(/%22/g, '"') || 'file'
        if (part.file.truncated) {
          await incoming.drop()
          throw new Refusal(413, 'TOO_LARGE', {
            // Clients know this refusal by the words in brackets.
            en: 'This file is too large (max 1024 MB).',
            zh: '文件过大 (max 1024 MB)',
          })
        }
        arrived = { id: randomUUID(), filename, mimeType: trueType(part.mimetype, filename), size: incoming.size }
        await incoming.keep(arrived.id)
      }
      if (!arrived) throw invalid('The file is missing.', '缺少文件')
      if (!isUuid(noteId)) throw invalid('The note is missing.', '缺少笔记')
      const file = { ...arrived, noteId }
      transaction(() => {
        access.require(user, 'write', access.noteThing(file.noteId))
        db.prepare(
          `INSERT INTO attachments (id, userId, noteId, filename, mimeType, size, createdAt)
           VALUES (@id, @userId, @noteId, @filename, @mimeType, @size, @createdAt)`,
        ).run({ ...file, userId: user.id, createdAt: serverTimestamp() })
      })
      const category = file.mimeType.startsWith('image/') ? 'image' : 'file'
      return { ...file, url: `/api/attachments/${file.id}`, category, accessUrls: signedAddresses([file.id]) }
    } catch (error) {
      if (arrived) await files.remove(arrived.id)
      throw error
    }
  })

  app.get<{ Querystring: { noteId?: string } }>(
    '/attachments/access/urls',
    { config: { scope: 'notes:read' } },
    (request) => {
      const user = auth.requireUser(request)
      const noteId = request.query.noteId ?? ''
      access.require(user, 'read', access.noteThing(noteId))
      return { urls: signedAddresses(findFilesOfNote.all({ noteId }) as string[]) }
    },
  )

  app.get<{ Params: { id: string }; Querystring: Signature & { download?: string } }>(
    '/attachments/:id',
    // A signed address is right enough.
    { config: { open: true, scope: 'notes:read' } },
    (request, reply) => {
      const id = request.params.id.toLowerCase()
      if (!isSigned(id, request.query)) {
        const user = auth.findRequestUser(request)
        if (!user || !access.mayReadFile(user, id)) throw forbidden()
      }
      const file = findFile.get(id) as FileRow | undefined
      if (!file) throw notFound()
      reply.headers({
        // The page runs scripts of its own server, and this is none.
        'Content-Type': file.mimeType.endsWith('script') ? 'text/plain' : file.mimeType,
        'Content-Disposition': disposition(request.query.download === '1', file.filename),
        'Cache-Control': 'private, max-age=31536000, immutable',
        'X-Content-Type-Options': 'nosniff',
      })
      if (!isInertType(file.mimeType)) reply.header('Content-Security-Policy', 'sandbox')
      return reply.sendFile(files.place(id), files.folder, { contentType: false, cacheControl: false })
    },
  )

  /** Leaves its own note. The file itself stays while other notes still show it. */
  app.delete<{ Params: { id: string } }>('/attachments/:id', forWriting, async (request) => {
    const user = auth.requireUser(request)
    const file = findFile.get(request.params.id) as FileRow | undefined
    if (!file) throw notFound()
    if (file.noteId) access.require(user, 'write', access.noteThing(file.noteId))
    else if (file.userId !== user.id) throw notFound()
    const isGone = transaction(() => {
      db.prepare('DELETE FROM file_uses WHERE attachmentId = ? AND noteId = ?').run(file.id, file.noteId)
      if (db.prepare('SELECT 1 FROM file_uses WHERE attachmentId = ?').get(file.id)) {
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

function trueType(declared: string, filename: string): string {
  const known = /^[\w.+-]+\/[\w.+-]+$/.test(declared) && declared !== 'application/octet-stream'
  return known
    ? declared.toLowerCase()
    : (typesByExtension[extname(filename).toLowerCase()] ?? 'application/octet-stream')
}

function disposition(isDownload: boolean, filename: string): string {
  const plain = filename.replace(/[^\x20-\x7e]|["\\%]/g, '_')
  const encoded = encodeURIComponent(filename).replace(/['()*]/g, (c) => `%${c.charCodeAt(0).toString(16)}`)
  return `${isDownload ? 'attachment' : 'inline'}; filename="${plain}"; filename*=UTF-8''${encoded}`
}
