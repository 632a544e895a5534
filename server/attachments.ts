import { randomUUID } from 'node:crypto'
import { extname } from 'node:path'
import type { FastifyReply, FastifyRequest } from 'fastify'
import type { Attachment } from '@/api/records'
import { forEachFew } from '@/lib/forEachFew'
import { isInertType } from '@/lib/inertType'
import type { Asker } from './access'
import type { Input } from './input'
import { serverTimestamp } from './notes/time'
import { invalid, notFound, Refusal } from './refusal'
import { equal } from './secrets'
import type { Services } from './services'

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

/** What an address needs to open its file without a sign-in. */
export interface Signature {
  exp?: string
  sig?: string
  scope?: string
}

/** What all routes share that take files in or hand out their addresses. */
export function createAttachments({ db, secrets, files, transaction }: Services) {
  const findFile = db.prepare('SELECT filename, mimeType FROM attachments WHERE id = ?')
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

  /**
   * Receives a form with one file. Once it is here whole, `place` looks at the other fields, in the transaction that
   * stores the record: it asks for rights, and says which note the file is uploaded to. When it refuses, nothing stays.
   */
  async function receive(
    request: FastifyRequest,
    user: Asker,
    place: (fields: Input) => { noteId: string | null },
  ): Promise<Attachment> {
    const fields: Input = {}
    let arrived: Pick<Attachment, 'id' | 'filename' | 'mimeType' | 'size'> | undefined
    try {
      for await (const part of request.parts({ limits: { fileSize: largestFile, files: 1, fields: 10 } })) {
        if (part.type === 'field') {
          fields[part.fieldname] = part.value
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
      const stored = arrived
      const file = transaction(() => {
        const row = { ...stored, ...place(fields) }
        db.prepare(
          `INSERT INTO attachments (id, userId, noteId, filename, mimeType, size, createdAt)
           VALUES (@id, @userId, @noteId, @filename, @mimeType, @size, @createdAt)`,
        ).run({ ...row, userId: user.id, createdAt: serverTimestamp() })
        return row
      })
      const category = file.mimeType.startsWith('image/') ? 'image' : 'file'
      return { ...file, url: `/api/attachments/${file.id}`, category, accessUrls: signedAddresses([file.id]) }
    } catch (error) {
      if (arrived) await files.remove(arrived.id)
      throw error
    }
  }

  /** The bytes, to somebody who may have them. */
  function send(reply: FastifyReply, id: string, { isDownload = false } = {}) {
    const file = findFile.get(id) as Pick<Attachment, 'filename' | 'mimeType'> | undefined
    if (!file) throw notFound()
    reply.headers({
      // The page runs scripts of its own server, and this is none.
      'Content-Type': file.mimeType.includes('script') ? 'text/plain' : file.mimeType,
      'Content-Disposition': contentDisposition(file.filename, isDownload),
      'Cache-Control': 'private, max-age=31536000, immutable',
    })
    if (!isInertType(file.mimeType)) reply.header('Content-Security-Policy', 'sandbox')
    return reply.sendFile(files.place(id), files.folder, { contentType: false, cacheControl: false })
  }

  return { receive, send, signedAddresses, isSigned }
}

/**
 * Takes files off the disk whose records are gone, also those that a sudden end of the server left. What can't be
 * removed now is tried again at the next start.
 */
export async function removeGoneFiles({ db, files }: Pick<Services, 'db' | 'files'>) {
  const gone = db.prepare('SELECT id FROM gone_files').pluck().all() as string[]
  const forget = db.prepare('DELETE FROM gone_files WHERE id = ?')
  await forEachFew(gone, async (id) => {
    try {
      await files.remove(id)
      forget.run(id)
    } catch (error) {
      console.error('A deleted file is still on the disk:', error)
    }
  })
}

export function contentDisposition(filename: string, isDownload: boolean): string {
  const plain = filename.replace(/[^\x20-\x7e]|["\\%]/g, '_')
  const encoded = encodeURIComponent(filename).replace(/['()*]/g, (c) => `%${c.charCodeAt(0).toString(16)}`)
  return `${isDownload ? 'attachment' : 'inline'}; filename="${plain}"; filename*=UTF-8''${encoded}`
}

function trueType(declared: string, filename: string): string {
  const known = /^[\w.+-]+\/[\w.+-]+$/.test(declared) && declared !== 'application/octet-stream'
  return known
    ? declared.toLowerCase()
    : (typesByExtension[extname(filename).toLowerCase()] ?? 'application/octet-stream')
}
