import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { extname } from 'node:path'
import { Readable } from 'node:stream'
import type { FastifyReply, FastifyRequest } from 'fastify'
import type { Attachment } from '@/api/records'
import type { LibraryFile } from '@/api/routes/files'
import { forEachConcurrent } from '@/lib/forEachConcurrent'
import { isInertType } from '@/lib/inertType'
import { forbidden, HttpError, invalid, notFound } from '../httpError'
import { serverTimestamp } from '../notes/time'
import { type Input, shortName } from '../requests/input'
import { createPublications, isPublicationScope, type PublicationScope } from '../rights/publications'
import { areEqual } from '../rights/secrets'
import { createShareLinks, isShareScope, type ShareScope } from '../rights/shareLinks'
import type { Services } from '../services'
import type { Principal } from '../types'
import { isMedia } from './fileUses'
import { thumbnailPath } from './thumbnails'

interface StoredFile extends Pick<Attachment, 'id' | 'filename' | 'mimeType' | 'size'> {
  hash: string
}

/** The query parameters of a signed URL, which opens its file without a session. */
interface Signature {
  exp?: string
  sig?: string
  scope?: string
  /** The user that the URL was signed for, and the access token they used: `userId` or `userId.tokenId`. */
  user?: string
}

/** Where an uploaded file belongs. With a `noteId`, its workspace is the note's. */
interface FileLocation {
  noteId?: string | null
  workspaceId?: string | null
  folderId?: string | null
  isDirect?: 0 | 1
}

/** URLs for guests of a share link or a public notebook. They stop working when it ends. */
type GuestScope = ShareScope | PublicationScope
/** "view": for readers without the right to download. */
type Scope = 'note' | 'view' | GuestScope

export type Attachments = ReturnType<typeof createAttachments>
/** A file on the disk whose record isn't stored yet. */
export type ReceivedFile = Awaited<ReturnType<Attachments['receiveContent']>>

/** Bytes. */
const maxFileSize = 2 ** 30
const secondsPerDay = 86_400

/** For uploads without a MIME type. */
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

/** Uploads, signed URLs and downloads, for all routes with files. */
export function createAttachments(services: Services) {
  const { db, auth, secrets, files, access, transaction } = services
  const shareLinks = createShareLinks(services)
  const publications = createPublications(services)
  const findUser = db.prepare('SELECT 1 FROM users WHERE id = ? AND isDisabled = 0')
  const findReceivers = db.prepare('SELECT receivers FROM attachments WHERE id = ?').pluck()
  const findFile = db.prepare('SELECT filename, mimeType FROM attachments WHERE id = ?')
  const insert = db.prepare(
    `INSERT INTO attachments
       (id, userId, noteId, workspaceId, folderId, isDirect, filename, mimeType, size, hash, createdAt)
     VALUES (@id, @userId, @noteId, @workspaceId, @folderId, @isDirect, @filename, @mimeType, @size, @hash, @createdAt)`,
  )
  function signatureOf(id: string, exp: string, scope: string, user = ''): string {
    return secrets.mac('file', [id, exp, scope, user].filter(Boolean).join(' '))
  }

  /** The URL only changes once a day, so that browsers can cache the file. Doesn't check whether the file exists. */
  function signedUrl(id: string, scope: Scope, user?: string): string {
    const exp = String((Math.floor(Date.now() / 1000 / secondsPerDay) + 2) * secondsPerDay)
    const url = `/api/attachments/${id}?exp=${exp}&sig=${signatureOf(id, exp, scope, user)}&scope=${scope}`
    return user ? `${url}&user=${user}` : url
  }

  function signedUrls(ids: readonly string[], scope: GuestScope): Record<string, string> {
    return Object.fromEntries(ids.map((id) => [id, signedUrl(id, scope)]))
  }

  /** Signed URLs for those of the files that the user may read, by id. `serve` checks the user's rights again. */
  function signedUrlsFor(user: Principal, ids: readonly string[]): Record<string, string> {
    const grantee = user.token ? `${user.id}.${user.token.id}` : user.id
    const urls: Record<string, string> = {}
    for (const id of ids) {
      const right = access.fileRight(user, id)
      if (right !== 'none') urls[id] = signedUrl(id, right === 'download' ? 'note' : 'view', grantee)
    }
    return urls
  }

  /** The present right of the user that a URL was signed for. They may have lost it, their account or their token. */
  function currentRight(id: string, grantee: string): 'none' | 'view' | 'download' {
    const [user = '', tokenId] = grantee.split('.')
    const token = tokenId === undefined ? undefined : auth.accessTokens.findById(tokenId)
    if (!findUser.get(user) || (tokenId !== undefined && token?.userId !== user)) return 'none'
    return access.fileRight({ id: user, token }, id)
  }

  /** A URL without expiry. It ends when this user may no longer download the file, or its note gets another owner. */
  function directUrl(id: string, user: Principal): string {
    return `/api/attachments/${id}?user=${user.id}&sig=${directSignature(id, user.id)}&scope=direct`
  }

  function directSignature(id: string, user: string): string {
    return signatureOf(id, user, 'direct', String(findReceivers.get(id) || ''))
  }

  /** The right that a signed URL gives. undefined: there is no valid signature. Throws if the URL has expired. */
  function rightOfSignature(id: string, signature: Signature): 'none' | 'view' | 'download' | undefined {
    const { scope, user = '', sig = '' } = signature
    if (scope === 'direct') {
      const isValid = areEqual(sig, directSignature(id, user)) && !!findUser.get(user)
      if (isValid && !findFile.get(id)) throw notFound()
      return isValid && access.fileRight({ id: user }, id) === 'download' ? 'download' : 'none'
    }
    const { exp = '' } = signature
    // Only these scopes sign `user`. In guests' URLs it means nothing: pages copy it from the URL in the note.
    const grantee = scope === 'note' || scope === 'view' ? user : ''
    if (!areEqual(sig, signatureOf(id, exp, scope ?? '', grantee))) return undefined
    const right = isShareScope(scope)
      ? shareLinks.findFileRight(scope, id)
      : isPublicationScope(scope)
        ? publications.findFileRight(scope, id)
        : currentRight(id, grantee)
    if (right && Number(exp) * 1000 > Date.now()) return right
    throw new HttpError(410, 'ATTACHMENT_LINK_EXPIRED', {
      en: 'This link has expired. Please reload the note.',
      zh: '附件链接已过期，请刷新笔记后重试',
    })
  }

  /**
   * Receives a multipart form with one file. `locate` is called with the other fields once the upload is complete, in
   * the transaction that stores the record. It checks the user's rights and returns where the file belongs. If it
   * throws, the file is deleted.
   */
  async function receive(
    request: FastifyRequest,
    user: Principal,
    locate: (fields: Input) => FileLocation,
  ): Promise<LibraryFile> {
    const fields: Input = {}
    let upload: StoredFile | undefined
    try {
      for await (const part of request.parts({ limits: { fileSize: maxFileSize, files: 1, fields: 10 } })) {
        if (part.type === 'field') {
          fields[part.fieldname] = part.value
          continue
        }
        const incoming = await files.receive(part.file)
        // Browsers escape quotation marks in file names. Other clients may send no name.
        const filename = shortName(part.filename?.replace(/%22/g, '"') || 'file')
        if (part.file.truncated) {
          await incoming.discard()
          throw new HttpError(413, 'TOO_LARGE', {
            // Clients recognize this error by the text in parentheses.
            en: 'This file is too large (max 1024 MB).',
            zh: '文件过大 (max 1024 MB)',
          })
        }
        const { size, hash } = incoming
        upload = { id: randomUUID(), filename, mimeType: resolveMimeType(part.mimetype, filename), size, hash }
        await incoming.commit(upload.id)
      }
      if (!upload) throw invalid('The file is missing.', '缺少文件')
      const completed = upload
      return transaction(() => storeRecord(user, completed, locate(fields)))
    } catch (error) {
      if (upload) await files.remove(upload.id)
      throw error
    }
  }

  /** Writes content from the server itself to the disk. Call `storeRecord` or `deleteFile` afterwards. */
  async function receiveContent(
    content: Uint8Array | Readable,
    file: Pick<StoredFile, 'filename' | 'mimeType'> & Partial<Pick<StoredFile, 'id'>>,
  ) {
    const incoming = await files.receive(content instanceof Readable ? content : Readable.from([content]))
    const { size, hash } = incoming
    const stored: StoredFile = { id: randomUUID(), ...file, size, hash }
    await incoming.commit(stored.id)
    return {
      ...stored,
      /** Call in a transaction. */
      storeRecord: (user: Principal, location: FileLocation) => storeRecord(user, stored, location),
      deleteFile: () => files.remove(stored.id),
    }
  }

  /** Stores content from the server itself, such as a downloaded picture. */
  async function storeContent(
    user: Principal,
    bytes: Uint8Array,
    file: Pick<StoredFile, 'filename' | 'mimeType'>,
    location: FileLocation,
  ): Promise<LibraryFile> {
    const stored = await receiveContent(bytes, file)
    try {
      return transaction(() => stored.storeRecord(user, location))
    } catch (error) {
      await stored.deleteFile()
      throw error
    }
  }

  function storeRecord(
    user: Principal,
    file: StoredFile,
    { noteId = null, workspaceId = null, folderId = null, isDirect = 0 }: FileLocation,
  ): LibraryFile {
    const createdAt = serverTimestamp()
    insert.run({ ...file, userId: user.id, noteId, workspaceId, folderId, isDirect, createdAt })
    const { id, filename, mimeType, size, hash } = file
    const category = categoryOf(mimeType)
    const url = `/api/attachments/${id}`
    const fields = { id, filename, mimeType, size, hash, category, url, createdAt, folderId, ...(noteId && { noteId }) }
    return { ...fields, accessUrls: signedUrlsFor(user, [id]) }
  }

  /** Readers without the right to download only get images, video and audio, for display. */
  function serve(request: FastifyRequest, reply: FastifyReply, id: string) {
    const query = request.query as Signature & { download?: string; size?: string }
    const isDownload = query.download === '1'
    const user = auth.findRequestUser(request)
    const right = rightOfSignature(id, query) ?? (user ? access.fileRight(user, id) : 'none')
    // The same response as for deleted files, so that it doesn't reveal which files exist.
    if (right === 'none') throw notFound()
    if (right === 'view' && (isDownload || !isMedia(db, id))) throw forbidden()
    const isShared = query.scope === 'direct' || isShareScope(query.scope) || isPublicationScope(query.scope)
    return send(reply, id, { isDownload, isShared, isThumbnail: query.size === '480' && !isDownload })
  }

  async function send(
    reply: FastifyReply,
    id: string,
    { isDownload, isShared, isThumbnail }: Record<'isDownload' | 'isShared' | 'isThumbnail', boolean>,
  ) {
    const file = findFile.get(id) as Pick<Attachment, 'filename' | 'mimeType'> | undefined
    if (!file) throw notFound()
    const thumbnail = isThumbnail ? await thumbnailPath(files, id, file.mimeType) : undefined
    if (!thumbnail && !existsSync(await files.localPath(id))) {
      throw new HttpError(404, 'FILE_MISSING', { en: 'This file is missing.', zh: '该文件已丢失' })
    }
    reply.headers({
      // The content security policy allows scripts of this server, but uploads must never run as scripts.
      'Content-Type': thumbnail ? 'image/webp' : file.mimeType.includes('script') ? 'text/plain' : file.mimeType,
      'Content-Disposition': contentDisposition(file.filename, isDownload),
      // Downloads aren't cached: the file may be renamed. Shared URLs are revalidated: the share may have ended.
      'Cache-Control': isDownload
        ? 'no-store'
        : isShared
          ? 'private, no-cache'
          : 'private, max-age=31536000, immutable',
    })
    if (!isInertType(file.mimeType)) reply.header('Content-Security-Policy', 'sandbox')
    return reply.sendFile(thumbnail ?? files.relativePath(id), files.folder, {
      contentType: false,
      cacheControl: false,
    })
  }

  return { receive, receiveContent, storeContent, serve, signedUrls, signedUrlsFor, directUrl }
}

export function categoryOf(mimeType: string): Attachment['category'] {
  return mimeType.startsWith('image/') ? 'image' : 'file'
}

/** Failures are retried at the next start of the server. Files that the backup before a restore needs are kept. */
export async function removeDeletedFiles({ db, files }: Pick<Services, 'db' | 'files'>): Promise<void> {
  const deleted = db
    .prepare('SELECT id FROM gone_files WHERE id NOT IN (SELECT id FROM kept_files)')
    .pluck()
    .all() as string[]
  const deleteRecord = db.prepare('DELETE FROM gone_files WHERE id = ?')
  await forEachConcurrent(deleted, async (id) => {
    try {
      await files.remove(id)
      // It stays while a backup is made or restored.
      if ((await files.sizeOnDisk(id)) === undefined) deleteRecord.run(id)
    } catch (error) {
      console.error('A deleted file could not be removed from the disk:', error)
    }
  })
}

export function contentDisposition(filename: string, isDownload: boolean): string {
  const asciiName = filename.replace(/[^\x20-\x7e]|["\\%]/g, '_')
  const encoded = encodeURIComponent(filename).replace(/['()*]/g, (c) => `%${c.charCodeAt(0).toString(16)}`)
  return `${isDownload ? 'attachment' : 'inline'}; filename="${asciiName}"; filename*=UTF-8''${encoded}`
}

export function resolveMimeType(declared: string, filename: string): string {
  const isKnown = /^[\w.+-]+\/[\w.+-]+$/.test(declared) && declared !== 'application/octet-stream'
  return isKnown
    ? declared.toLowerCase()
    : (typesByExtension[extname(filename).toLowerCase()] ?? 'application/octet-stream')
}
