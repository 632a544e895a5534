import type { FastifyRequest } from 'fastify'
import type { Flag } from '@/api/records'
import type { NotebookPublication, PublicationPermission } from '@/api/routes/publication'
import { HttpError, type LocalizedText } from '../httpError'
import type { StoredNotebook } from '../notes/folderFields'
import { findNotebook } from '../notes/folders'
import { notebookKey } from '../notes/tree'
import type { Services } from '../services'
import type { Principal, Right } from '../types'
import { linkBehindPassword } from './shareLinks'

export interface StoredPublication {
  notebookId: string
  /** The publisher. The publication is valid while they may manage the notebook. */
  userId: string
  token: string
  /** Random. Part of visitors' keys and signed file URLs, which become invalid when it changes. */
  seal: string
  isActive: Flag
  accessMode: NotebookPublication['accessMode']
  permission: PublicationPermission
  secretHash: string | null
  expiresAt: string | null
  allowDownload: Flag
  allowComment: Flag
  allowEdit: Flag
  allowReshare: Flag
}

export interface PublicationGuest {
  publication: StoredPublication
  principal: Principal
  notebook: StoredNotebook
}

/** Part of the signed URLs of a publication's files. */
export type PublicationScope = `publication.${string}`

/** Names of the secrets that visitors must enter. */
export const secretLabels: Partial<Record<StoredPublication['accessMode'], LocalizedText>> = {
  code: { en: 'access code', zh: '访问码' },
  password: { en: 'access password', zh: '访问密码' },
}
const keyDays = 7
/** SQL assignments that end a publication when its notebook is transferred to `@receiver`. */
export const endedPublication = 'isActive = 0, userId = @receiver, secretHash = NULL, seal = lower(hex(randomblob(9)))'

export function isPublicationScope(scope: string | undefined): scope is PublicationScope {
  return scope?.startsWith('publication.') === true
}

export function needsSecret({ accessMode }: Pick<StoredPublication, 'accessMode'>): boolean {
  return accessMode === 'code' || accessMode === 'password'
}

/** The right of users who join the notebook from its public page. */
export function joinedRight({ permission, allowComment, allowEdit }: StoredPublication): Right {
  if (permission === 'write' && allowEdit) return 'write'
  return allowComment ? 'comment' : 'read'
}

/** Admits guests to published notebooks. `access` checks what they may do there. */
export function createPublications({ db, access: allAccess, secrets }: Services) {
  const access = allAccess.forFeature('notes')
  const select = (where: string) => db.prepare(`SELECT * FROM notebook_publications WHERE ${where}`)
  const isEnabledUser = db.prepare('SELECT 1 FROM users WHERE id = ? AND isDisabled = 0').pluck()
  const findByToken = select('token = ?')
  const findById = select('notebookId = ?')
  const findPublic = select("isActive = 1 AND accessMode = 'public'")
  const findNotesWith = db.prepare('SELECT noteId FROM file_uses WHERE attachmentId = ? AND noteId IS NOT NULL').pluck()

  function isLive({ isActive, notebookId, userId }: StoredPublication): boolean {
    const notebook = findNotebook(db, notebookId)
    const exists = notebook !== undefined && !notebook.isDeleted
    return !!isActive && !!isEnabledUser.get(userId) && exists && access.may({ id: userId }, 'manage', notebook)
  }

  const isBehindPassword = ({ passwordHash, node }: StoredNotebook) =>
    !!passwordHash || allAccess.isBehindPassword(node)

  /** undefined if the publication isn't live, or the notebook is locked. */
  function guestOf(publication: StoredPublication | undefined): PublicationGuest | undefined {
    if (!publication || !isLive(publication)) return undefined
    const { notebookId, userId, allowComment, allowDownload } = publication
    const right = allowComment ? 'comment' : 'read'
    const folder = notebookKey(notebookId)
    const principal = { id: userId, publication: { folder, right, mayDownload: allowDownload === 1 } as const }
    const notebook = findNotebook(db, notebookId)
    return notebook && access.may(principal, 'read', notebook) ? { publication, principal, notebook } : undefined
  }

  /** Finds the publication of a URL. Throws if it doesn't exist, is locked or has expired. */
  function open(token: string): PublicationGuest {
    const publication = findByToken.get(token) as StoredPublication | undefined
    const guest = guestOf(publication)
    if (!guest) {
      const notebook = publication && isLive(publication) && findNotebook(db, publication.notebookId)
      if (notebook && isBehindPassword(notebook)) throw linkBehindPassword()
      throw new HttpError(404, 'NOT_FOUND', {
        en: 'It does not exist, or is no longer public.',
        zh: '发布不存在或已被撤销',
      })
    }
    if (hasExpired(guest.publication)) {
      throw new HttpError(410, 'PUBLICATION_EXPIRED', { en: 'This public link has expired.', zh: '此公开链接已过期' })
    }
    return guest
  }

  function listPublic(): PublicationGuest[] {
    return (findPublic.all() as StoredPublication[]).flatMap((publication) => {
      const guest = hasExpired(publication) ? undefined : guestOf(publication)
      return guest ?? []
    })
  }

  function isValidKey({ notebookId, seal }: StoredPublication, text: string): boolean {
    const key = secrets.readToken<{ userId: string; exp: number; seal: string }>('publication', text)
    return key?.sessionId === notebookId && key.seal === seal
  }

  /** Like `open`, but requires the key that visitors get for the secret. With `status` 401, pages ask for it again. */
  function unlock(request: FastifyRequest, token: string, status: 401 | 403): PublicationGuest {
    const guest = open(token)
    const sent = /^Bearer (.+)$/i.exec(request.headers.authorization ?? '')?.[1] ?? ''
    requireKey(guest, sent, status)
    return guest
  }

  function requireKey({ publication }: PublicationGuest, key: string, status: 401 | 403 = 403): void {
    if (!needsSecret(publication) || isValidKey(publication, key)) return
    const { en, zh } = secretLabels[publication.accessMode] ?? { en: 'access code', zh: '访问凭证' }
    const message = { en: `Please enter the ${en} first.`, zh: `请先输入${zh}` }
    throw new HttpError(status, 'PUBLICATION_SECRET_REQUIRED', message)
  }

  function createKey({ notebookId, userId, seal, expiresAt }: StoredPublication): string {
    const latest = Date.now() + keyDays * 86_400_000
    const exp = Math.floor(Math.min(latest, expiresAt ? Date.parse(expiresAt) : latest) / 1000)
    return secrets.signToken('publication', { userId, exp, seal }, notebookId)
  }

  /** What a signed URL of a publication allows. undefined if no published note contains the file any more. */
  function findFileRight(scope: PublicationScope, fileId: string): 'view' | 'download' | undefined {
    const [, id, seal] = scope.split('.')
    const publication = findById.get(id) as StoredPublication | undefined
    const guest =
      publication && publication.seal === seal && !hasExpired(publication) ? guestOf(publication) : undefined
    if (!guest) return undefined
    const rights = (findNotesWith.all(fileId) as string[]).flatMap((noteId) => {
      const note = allAccess.noteResource(noteId)
      return (note && access.rightsOn(guest.principal, note)) ?? []
    })
    if (rights.length === 0) return undefined
    return rights.some(({ mayDownload }) => mayDownload) ? 'download' : 'view'
  }

  return { isLive, isBehindPassword, open, listPublic, unlock, requireKey, createKey, scopeOf, findFileRight }
}

const hasExpired = ({ expiresAt }: StoredPublication) => expiresAt !== null && Date.parse(expiresAt) <= Date.now()

const scopeOf = ({ notebookId, seal }: StoredPublication): PublicationScope => `publication.${notebookId}.${seal}`
