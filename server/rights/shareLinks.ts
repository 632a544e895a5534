import { randomBytes } from 'node:crypto'
import type { FastifyRequest } from 'fastify'
import type { NoteShare, SharePermission, ShareStatus } from '@/api/routes/sharing'
import { HttpError } from '../httpError'
import { findNoteHead, type NoteHead } from '../notes/notes'
import { noteKey } from '../notes/tree'
import type { Services } from '../services'
import type { Principal, Right } from '../types'

export interface StoredShare {
  id: string
  noteId: string
  userId: string
  shareToken: string
  permission: SharePermission
  isActive: 0 | 1
  passwordHash: string | null
  /** Random. Part of visitors' keys and signed file URLs, which become invalid when it changes. */
  seal: string
  viewCount: number
  maxViews: number | null
  expiresAt: string | null
  createdAt: string
  updatedAt: string
  effectiveStatus: ShareStatus
}

export interface ShareGuest {
  share: StoredShare
  principal: Principal & { connectionId: null }
  note: NoteHead
}

/** Part of the signed URLs of a shared note's files. */
export type ShareScope = `share.${string}`

const keyDays = 7

/** Ends a link when its note or creator's account is transferred to `@receiver`, who can enable it with a new URL. */
export const endedLink = `isActive = 0, userId = @receiver, shareToken = lower(hex(randomblob(18))),
  seal = lower(hex(randomblob(9)))`

const rightOfPermission: Record<SharePermission, Right> = {
  view: 'read',
  comment: 'comment',
  edit: 'write',
  edit_auth: 'write',
}

/** Columns of `StoredShare`. Needs the parameter `@now`, an ISO time. */
export const shareColumns = `
  note_shares.*, CASE
    WHEN note_shares.isActive = 0 THEN 'disabled' WHEN note_shares.expiresAt <= @now THEN 'expired'
    WHEN note_shares.viewCount >= note_shares.maxViews THEN 'exhausted' ELSE 'active' END AS effectiveStatus`

export const isShareScope = (scope: string | undefined): scope is ShareScope => scope?.startsWith('share.') === true

/** The link as it is sent to users who may share the note, without password hash and seal. */
export function toNoteShare(share: StoredShare): NoteShare & Pick<StoredShare, 'createdAt' | 'updatedAt'> {
  const { id, noteId, shareToken, permission, isActive, viewCount, maxViews, expiresAt } = share
  const { effectiveStatus, createdAt, updatedAt } = share
  const hasPassword = share.passwordHash !== null
  const settings = { permission, isActive, hasPassword, viewCount, maxViews, expiresAt, effectiveStatus }
  return { id, noteId, shareToken, ...settings, createdAt, updatedAt }
}

export const newShareToken = () => randomBytes(18).toString('base64url')

export const newSeal = () => randomBytes(9).toString('base64url')

/** Admits guests of share links. `access` checks what they may do. */
export function createShareLinks({ db, access: allAccess, secrets, transaction, documents }: Services) {
  const access = allAccess.forFeature('notes')

  function select(where: string) {
    return db.prepare(
      `SELECT ${shareColumns} FROM note_shares JOIN users ON users.id = userId AND users.isDisabled = 0 WHERE ${where}`,
    )
  }

  const findByToken = select('shareToken = @key')
  const findById = select('note_shares.id = @key')
  const findSession = db.prepare('SELECT 1 FROM note_share_sessions WHERE shareId = ? AND session = ?').pluck()

  /** Finds the link of a URL. Throws if it doesn't exist, was disabled, has expired, or its note isn't available. */
  function open(shareToken: string): ShareGuest {
    const share = findByToken.get({ key: shareToken, now: new Date().toISOString() }) as StoredShare | undefined
    if (!share) throw new HttpError(404, 'NOT_FOUND', { en: 'This share link does not exist.', zh: '分享链接不存在' })
    if (share.effectiveStatus === 'disabled') {
      throw new HttpError(403, 'SHARE_DISABLED', {
        en: 'This share link has been switched off.',
        zh: '此分享链接已停用',
      })
    }
    if (share.effectiveStatus === 'expired') {
      throw new HttpError(410, 'SHARE_EXPIRED', { en: 'This share link has expired.', zh: '此分享链接已过期' })
    }
    const guest = guestOf(share)
    if (!guest && allAccess.isBehindPassword(noteKey(share.noteId))) throw linkBehindPassword()
    if (!guest) {
      throw new HttpError(404, 'NOTE_GONE', {
        en: 'The shared note is no longer available.',
        zh: '分享的笔记已不可访问',
      })
    }
    return guest
  }

  function guestOf(share: StoredShare): ShareGuest | undefined {
    const link = { noteId: share.noteId, right: rightOfPermission[share.permission] }
    const principal = { id: share.userId, link, connectionId: null }
    documents.flush(share.noteId)
    const note = findNoteHead(db, share.noteId)
    return note && !note.isTrashed && access.may(principal, 'read', note) ? { share, principal, note } : undefined
  }

  /** The current permission of the guest: that of the link, limited by the rights of its creator. */
  function permissionOf({ share, principal, note }: ShareGuest): SharePermission {
    if (access.may(principal, 'write', note)) return share.permission
    return access.may(principal, 'comment', note) ? 'comment' : 'view'
  }

  /** Like `open`, but also requires the key that visitors get for the password. */
  function unlock(request: FastifyRequest, token: string): ShareGuest {
    const guest = open(token)
    const { id, passwordHash, seal } = guest.share
    if (!passwordHash) return guest
    const sent = /^Bearer (.+)$/i.exec(request.headers.authorization ?? '')?.[1] ?? ''
    const key = secrets.readToken<{ userId: string; exp: number; seal: string }>('share', sent)
    if (key?.sessionId === id && key.seal === seal) return guest
    throw new HttpError(403, 'SHARE_PASSWORD_REQUIRED', {
      en: 'Please enter the password of this share.',
      zh: '请输入访问密码',
    })
  }

  function createKey({ id, userId, seal, expiresAt }: StoredShare): string {
    const latest = Date.now() + keyDays * 86_400_000
    const exp = Math.floor(Math.min(latest, expiresAt ? Date.parse(expiresAt) : latest) / 1000)
    return secrets.signToken('share', { userId, exp, seal }, id)
  }

  /** Call before showing the text. Counts a view for each new browser tab, and throws if `maxViews` is reached. */
  function countView(request: FastifyRequest, { share }: ShareGuest): void {
    const session = sessionOf(request)
    transaction(() => {
      if (findSession.get(share.id, session)) return
      const counted = db
        .prepare(
          `UPDATE note_shares SET viewCount = viewCount + 1
           WHERE id = ? AND (maxViews IS NULL OR viewCount < maxViews)`,
        )
        .run(share.id)
      if (counted.changes === 0) throw exhausted()
      db.prepare('INSERT INTO note_share_sessions (shareId, session) VALUES (?, ?)').run(share.id, session)
    })
  }

  /** For requests after `countView`. Throws if the tab hasn't been counted. */
  function requireCountedView(request: FastifyRequest, { share }: ShareGuest): void {
    if (findSession.get(share.id, sessionOf(request))) return
    if (share.effectiveStatus === 'exhausted') throw exhausted()
    throw new HttpError(403, 'SHARE_NOT_READ', { en: 'Please open the share link again.', zh: '请重新打开分享链接' })
  }

  /** Call before asking for a password that would be useless. */
  function refuseExhausted(request: FastifyRequest, { share }: ShareGuest): void {
    if (share.effectiveStatus !== 'exhausted') return
    const session = request.headers['x-share-session']
    if (typeof session !== 'string' || !findSession.get(share.id, session)) throw exhausted()
  }

  /** What a signed URL of a share link allows. undefined: the link has ended, or its note has no such file any more. */
  function findFileRight(scope: ShareScope, fileId: string): 'view' | 'download' | undefined {
    const [, id, seal] = scope.split('.')
    const share = findById.get({ key: id, now: new Date().toISOString() }) as StoredShare | undefined
    if (share?.seal !== seal || !['active', 'exhausted'].includes(share?.effectiveStatus ?? '')) return undefined
    const guest = share && guestOf(share)
    if (!guest || !filesOf(guest.note.id).includes(fileId)) return undefined
    return access.mayDownload(guest.principal, guest.note) ? 'download' : 'view'
  }

  function filesOf(noteId: string): string[] {
    return db.prepare('SELECT attachmentId FROM file_uses WHERE noteId = ?').pluck().all(noteId) as string[]
  }

  return {
    open,
    unlock,
    countView,
    requireCountedView,
    refuseExhausted,
    permissionOf,
    createKey,
    scopeOf,
    findFileRight,
    filesOf,
  }
}

const scopeOf = ({ id, seal }: StoredShare): ShareScope => `share.${id}.${seal}`

function sessionOf(request: FastifyRequest): string {
  const session = request.headers['x-share-session']
  if (typeof session === 'string' && session.length >= 8 && session.length <= 100) return session
  throw new HttpError(403, 'SHARE_SESSION_MISSING', {
    en: 'Please open the share link in a browser.',
    zh: '请在浏览器中打开分享链接',
  })
}

/** For share links, invitations and publications. They work again when the folder's password is removed. */
export function linkBehindPassword(): HttpError {
  return new HttpError(403, 'LINK_BEHIND_PASSWORD', {
    en: "This link doesn't work at the moment, because its owner has set a folder password.",
    zh: '所有者已设置文件夹密码，此链接暂时无法打开',
  })
}

function exhausted(): HttpError {
  return new HttpError(403, 'SHARE_EXHAUSTED', {
    en: 'This share link has been opened as often as its owner allows.',
    zh: '此分享链接的访问次数已用完',
  })
}
