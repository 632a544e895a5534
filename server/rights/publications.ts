import type { FastifyRequest } from 'fastify'
import type { Flag } from '@/api/records'
import type { NotebookPublication, PublicationPermission } from '@/api/routes/publication'
import type { StoredNotebook } from '../notes/folderFields'
import { findNotebook } from '../notes/folders'
import { notebookKey } from '../notes/tree'
import { type LocalizedText, Refusal } from '../refusal'
import type { Services } from '../services'
import type { Principal, Right } from '../types'
import { linkBehindPassword } from './shareLinks'

/** A publication as it is stored. */
export interface StoredPublication {
  notebookId: string
  /** Whoever published it, and vouches for it. */
  userId: string
  token: string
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

/** A guest behind the door: the publication, and who they are to `access`. */
export interface PublicationGuest {
  publication: StoredPublication
  asker: Principal
  notebook: StoredNotebook
}

/** Stands in the signed addresses of a publication's files. */
export type PublicationScope = `publication.${string}`

/** What visitors have to know. */
export const secretLabels: Partial<Record<StoredPublication['accessMode'], LocalizedText>> = {
  code: { en: 'access code', zh: '访问码' },
  password: { en: 'access password', zh: '访问密码' },
}
const keyDays = 7
/** As SQL, for a publication that goes with its notebook to `@receiver`, who knows neither its address nor its secret. */
export const endedPublication = 'isActive = 0, userId = @receiver, secretHash = NULL, seal = lower(hex(randomblob(9)))'

export function isPublicationScope(scope: string | undefined): scope is PublicationScope {
  return scope?.startsWith('publication.') === true
}

export function needsSecret({ accessMode }: Pick<StoredPublication, 'accessMode'>): boolean {
  return accessMode === 'code' || accessMode === 'password'
}

/** What somebody may do in the notebook who joins it from its public page. */
export function joinedRight({ permission, allowComment, allowEdit }: StoredPublication): Right {
  if (permission === 'write' && allowEdit) return 'write'
  return allowComment ? 'comment' : 'read'
}

/** The door of public notebooks. What a guest may do behind it, `access` decides. */
export function createPublications({ db, access: everywhere, secrets }: Services) {
  const access = everywhere.of('notes')
  const select = (where: string) => db.prepare(`SELECT * FROM notebook_publications WHERE ${where}`)
  const isWelcome = db.prepare('SELECT 1 FROM users WHERE id = ? AND isDisabled = 0').pluck()
  const findByToken = select('token = ?')
  const findById = select('notebookId = ?')
  const findListed = select("isActive = 1 AND accessMode = 'public'")
  const findNotesWith = db.prepare('SELECT noteId FROM file_uses WHERE attachmentId = ? AND noteId IS NOT NULL').pluck()

  /** Whether it is switched on, and its publisher may still manage the notebook. */
  function isLive({ isActive, notebookId, userId }: StoredPublication): boolean {
    const notebook = findNotebook(db, notebookId)
    const isThere = notebook !== undefined && !notebook.isDeleted
    return !!isActive && !!isWelcome.get(userId) && isThere && access.may({ id: userId }, 'manage', notebook)
  }

  const isBehindPassword = ({ passwordHash, node }: StoredNotebook) =>
    !!passwordHash || everywhere.isBehindPassword(node)

  /** undefined while it is not live, or a folder password closes the notebook. */
  function guestOf(publication: StoredPublication | undefined): PublicationGuest | undefined {
    if (!publication || !isLive(publication)) return undefined
    const { notebookId, userId, allowComment, allowDownload } = publication
    const right = allowComment ? 'comment' : 'read'
    const folder = notebookKey(notebookId)
    const asker = { id: userId, publication: { folder, right, mayDownload: allowDownload === 1 } as const }
    const notebook = findNotebook(db, notebookId)
    return notebook && access.may(asker, 'read', notebook) ? { publication, asker, notebook } : undefined
  }

  /** The notebook behind an address, as long as it leads anywhere. */
  function open(token: string): PublicationGuest {
    const publication = findByToken.get(token) as StoredPublication | undefined
    const guest = guestOf(publication)
    if (!guest) {
      const notebook = publication && isLive(publication) && findNotebook(db, publication.notebookId)
      if (notebook && isBehindPassword(notebook)) throw linkBehindPassword()
      throw new Refusal(404, 'NOT_FOUND', {
        en: 'It does not exist, or is no longer public.',
        zh: '发布不存在或已被撤销',
      })
    }
    if (isOver(guest.publication)) {
      throw new Refusal(410, 'PUBLICATION_EXPIRED', { en: 'This public link has expired.', zh: '此公开链接已过期' })
    }
    return guest
  }

  /** Those that everybody may find. */
  function listOpen(): PublicationGuest[] {
    return (findListed.all() as StoredPublication[]).flatMap((publication) => {
      const guest = isOver(publication) ? undefined : guestOf(publication)
      return guest ?? []
    })
  }

  function isKey({ notebookId, seal }: StoredPublication, text: string): boolean {
    const key = secrets.readToken<{ userId: string; exp: number; seal: string }>('publication', text)
    return key?.sessionId === notebookId && key.seal === seal
  }

  /** Beyond the secret. `status`: 401 makes the page ask for it again. */
  function unlock(request: FastifyRequest, token: string, status: 401 | 403): PublicationGuest {
    const guest = open(token)
    const sent = /^Bearer (.+)$/i.exec(request.headers.authorization ?? '')?.[1] ?? ''
    requireKey(guest, sent, status)
    return guest
  }

  function requireKey({ publication }: PublicationGuest, key: string, status: 401 | 403 = 403): void {
    if (!needsSecret(publication) || isKey(publication, key)) return
    const { en, zh } = secretLabels[publication.accessMode] ?? { en: 'access code', zh: '访问凭证' }
    const said = { en: `Please enter the ${en} first.`, zh: `请先输入${zh}` }
    throw new Refusal(status, 'PUBLICATION_SECRET_REQUIRED', said)
  }

  function createKey({ notebookId, userId, seal, expiresAt }: StoredPublication): string {
    const latest = Date.now() + keyDays * 86_400_000
    const exp = Math.floor(Math.min(latest, expiresAt ? Date.parse(expiresAt) : latest) / 1000)
    return secrets.signToken('publication', { userId, exp, seal }, notebookId)
  }

  /** What was signed for a publication still opens this file while it is public and one of its notes shows the file. */
  function opensFile(scope: PublicationScope, fileId: string): 'sight' | 'download' | undefined {
    const [, id, seal] = scope.split('.')
    const publication = findById.get(id) as StoredPublication | undefined
    const guest = publication && publication.seal === seal && !isOver(publication) ? guestOf(publication) : undefined
    if (!guest) return undefined
    const held = (findNotesWith.all(fileId) as string[]).flatMap((noteId) => {
      const note = everywhere.noteThing(noteId)
      return (note && access.heldOn(guest.asker, note)) ?? []
    })
    if (held.length === 0) return undefined
    return held.some(({ mayDownload }) => mayDownload) ? 'download' : 'sight'
  }

  return { isLive, isBehindPassword, open, listOpen, unlock, requireKey, createKey, scopeOf, opensFile }
}

const isOver = ({ expiresAt }: StoredPublication) => expiresAt !== null && Date.parse(expiresAt) <= Date.now()

const scopeOf = ({ notebookId, seal }: StoredPublication): PublicationScope => `publication.${notebookId}.${seal}`
