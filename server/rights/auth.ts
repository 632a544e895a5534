import { randomUUID } from 'node:crypto'
import type { FastifyReply, FastifyRequest } from 'fastify'
import type { User } from '@/api/records'
import { codeOf } from '@/lib/errors'
import { parseServerTimestamp } from '@/lib/serverTime'
import { isForeignPage, networkOf } from '../network/visitors'
import { serverTimestamp } from '../notes/time'
import { forbidden, Refusal } from '../refusal'
import { createLruCache } from '../scheduling/lruCache'
import type { Database, SignedInUser, TokenScope } from '../types'
import { createAccessTokens, isAccessToken } from './accessTokens'
import { isPasswordCorrect } from './passwords'
import type { Secrets } from './secrets'
import { createThrottle } from './throttle'

export interface UserRow {
  id: string
  username: string
  email: string | null
  displayName: string | null
  avatarUrl: string | null
  role: User['role']
  passwordHash: string
  isDisabled: 0 | 1
  personalExportEnabled: 0 | 1
  personalImportEnabled: 0 | 1
  /** Somebody has signed in, or chose the first password. */
  isClaimed: 0 | 1
  /** Sealed; null: no second factor. */
  twoFactorSecret: string | null
  /** The last time step whose code was used: no code counts twice. */
  twoFactorStep: number
  twoFactorSince: string | null
  createdAt: string
  lastLoginAt: string | null
}

export type Session = SignedInUser & { sessionId: string }

declare module 'fastify' {
  interface FastifyContextConfig {
    /** Visitors without a session get an answer, too. All other routes refuse them before reading a body. */
    open?: true
    /** What an access token must be good for. Without it the route is closed to them. */
    scope?: TokenScope
  }
}

export type Auth = ReturnType<typeof createAuth>

const sessionDays = 90
const sudoSeconds = 5 * 60
const seenEvery = 5 * 60_000
const guestCookie = 'sorna-shared-edit'

export function createAuth(db: Database, secrets: Secrets) {
  const findUser = db.prepare('SELECT * FROM users WHERE id = ?')
  const findSession = db
    .prepare('SELECT lastSeenAt FROM sessions WHERE id = ? AND userId = ? AND expiresAt > ?')
    .pluck()
  const see = db.prepare('UPDATE sessions SET lastSeenAt = ? WHERE id = ?')
  const keepPlace = db.prepare('INSERT OR IGNORE INTO sign_in_places (userId, network) VALUES (?, ?)')
  const knownPlaces = createLruCache<true>(10_000)
  const lastingSudo = createLruCache<number>(10_000)
  const passwordAttempts = createThrottle(10, 10 * 60)
  const accessTokens = createAccessTokens(db)

  db.prepare('DELETE FROM sessions WHERE expiresAt <= ?').run(serverTimestamp())

  const userRow = (id: string) => findUser.get(id) as UserRow | undefined

  /** The session behind a bearer token; undefined when it is over, for whatever reason. */
  function findByToken(
    token: string,
    use: 'session' | 'shared-edit' = 'session',
  ): (Omit<SignedInUser, 'connectionId'> & { sessionId: string }) | undefined {
    const claims = secrets.readToken(use, token)
    if (!claims) return undefined
    const now = new Date()
    const seenAt = findSession.get(claims.sessionId, claims.userId, serverTimestamp(now)) as string | undefined
    const user = seenAt && userRow(claims.userId)
    if (!user || user.isDisabled) return undefined
    if (now.getTime() - parseServerTimestamp(seenAt) > seenEvery) {
      unlessFull(() => see.run(serverTimestamp(now), claims.sessionId))
    }
    return { id: user.id, username: user.username, role: user.role, sessionId: claims.sessionId }
  }

  /** The user behind an access token, as far as the route lets such tokens in. */
  function findByAccessToken(text: string, request: FastifyRequest): Omit<SignedInUser, 'connectionId'> | undefined {
    const token = accessTokens.find(text)
    const user = token && userRow(token.userId)
    if (!user || user.isDisabled) return undefined
    const { scope, open } = request.routeOptions.config
    if (scope && token.scopes.includes(scope)) {
      return { id: user.id, username: user.username, role: user.role, sessionId: null, token }
    }
    if (open) return undefined
    throw new Refusal(403, 'TOKEN_SCOPE_MISSING', {
      en: 'This access token is not good for this request.',
      zh: '该访问令牌没有执行此操作的权限',
    })
  }

  /** For routes that also answer visitors. */
  function findRequestUser(request: FastifyRequest): SignedInUser | undefined {
    const token = /^Bearer (.+)$/i.exec(request.headers.authorization ?? '')?.[1]
    const user = token && (isAccessToken(token) ? findByAccessToken(token, request) : findByToken(token))
    const connectionId = request.headers['x-connection-id']
    return user ? { ...user, connectionId: typeof connectionId === 'string' ? connectionId : null } : undefined
  }

  /** Where somebody is signed in, they can sign in again, however many guess at their password elsewhere. */
  function rememberPlace(userId: string, network: string): void {
    const place = `${userId} ${network}`
    if (knownPlaces.get(place)) return
    unlessFull(() => keepPlace.run(userId, network))
    knownPlaces.set(place, true)
  }

  /** Before anything of a request is read: lets in whom its route lets in. */
  function admit(request: FastifyRequest): SignedInUser | undefined {
    const { open } = request.routeOptions.config
    const user = open ? findRequestUser(request) : requireUser(request)
    if (user?.token) accessTokens.count(user.token.id, request.ip)
    if (user?.sessionId) rememberPlace(user.id, networkOf(request.ip))
    return user
  }

  function requireUser(request: FastifyRequest): SignedInUser {
    const user = findRequestUser(request)
    if (user) return user
    const said = { en: 'Your sign-in has ended. Please sign in again.', zh: '登录已失效，请重新登录' }
    throw new Refusal(401, request.headers.authorization ? 'TOKEN_INVALID' : 'UNAUTHENTICATED', said)
  }

  /**
   * The pages of share links never send a session's token. This cookie tells there who is signed in, is good for nothing
   * else, and ends with the session.
   */
  function setGuestCookie(reply: FastifyReply, { id: userId, sessionId }: Session): void {
    const exp = Math.floor(Date.now() / 1000) + sessionDays * 86_400
    reply.setCookie(guestCookie, secrets.signToken('shared-edit', { userId, exp }, sessionId), {
      httpOnly: true,
      sameSite: 'strict',
      path: '/api/shared',
      secure: reply.request.protocol === 'https',
    })
  }

  function findGuestUser(request: FastifyRequest): Pick<SignedInUser, 'id' | 'username'> | undefined {
    const token = request.cookies[guestCookie]
    // To browsers, another port of this machine is the same site.
    return token && !isForeignPage(request) ? findByToken(token, 'shared-edit') : undefined
  }

  /** For what belongs to somebody's own sign-in, and is nothing for other programs. */
  function requireSession(request: FastifyRequest): Session {
    const user = requireUser(request)
    if (user.sessionId === null) throw forbidden()
    return user as Session
  }

  function requireAdmin(request: FastifyRequest): Session {
    const user = requireSession(request)
    if (user.role !== 'admin') throw forbidden()
    return user
  }

  /** A new session, and the token that stands for it. */
  function startSession(user: UserRow, request: FastifyRequest): string {
    const id = randomUUID()
    const now = new Date()
    const expires = new Date(now.getTime() + sessionDays * 86_400_000)
    db.prepare(
      `INSERT INTO sessions (id, userId, userAgent, ip, createdAt, lastSeenAt, expiresAt)
       VALUES (@id, @userId, @userAgent, @ip, @now, @now, @expiresAt)`,
    ).run({
      id,
      userId: user.id,
      userAgent: (request.headers['user-agent'] ?? '').slice(0, 400),
      ip: request.ip,
      now: serverTimestamp(now),
      expiresAt: serverTimestamp(expires),
    })
    return sessionToken(user, id, expires)
  }

  /** After a change of account data: a new token under which the same session goes on. */
  function renewToken(user: UserRow, sessionId: string): string {
    const expires = new Date(Date.now() + sessionDays * 86_400_000)
    db.prepare('UPDATE sessions SET expiresAt = ? WHERE id = ?').run(serverTimestamp(expires), sessionId)
    return sessionToken(user, sessionId, expires)
  }

  function sessionToken({ id, username }: UserRow, sessionId: string, expires: Date): string {
    const exp = Math.floor(expires.getTime() / 1000)
    return secrets.signToken('session', { userId: id, username, exp }, sessionId)
  }

  /** Checks a password of somebody who is signed in. A wrong one is no reason to sign anybody out, so never 401. */
  async function confirmPassword(user: Session, password: string): Promise<UserRow> {
    passwordAttempts.attempt(user.id)
    const row = userRow(user.id)
    if (!row || !(await isPasswordCorrect(password, row.passwordHash, user.id))) {
      throw new Refusal(403, 'WRONG_PASSWORD', { en: 'The password is wrong.', zh: '密码错误' })
    }
    passwordAttempts.succeeded(user.id)
    return row
  }

  function grantSudo(user: Session): string {
    const exp = Math.floor(Date.now() / 1000) + sudoSeconds
    return secrets.signToken('sudo', { userId: user.id, exp }, user.sessionId)
  }

  /** Work that takes longer than a confirmation lasts would be refused its next step: meanwhile, none grows old. */
  async function whileSudo<T>({ sessionId }: Session, work: () => Promise<T>): Promise<T> {
    lastingSudo.set(sessionId, Number.POSITIVE_INFINITY)
    try {
      return await work()
    } finally {
      lastingSudo.set(sessionId, Date.now() + sudoSeconds * 1000)
    }
  }

  /** For what only the password's owner may do. */
  function requireSudo(request: FastifyRequest, user: SignedInUser): void {
    const token = request.headers['x-sudo-token']
    const said = { en: 'Please confirm with your password.', zh: '请输入密码确认此操作' }
    if (typeof token !== 'string' || !token) throw new Refusal(403, 'SUDO_REQUIRED', said)
    const isLasting = (lastingSudo.get(user.sessionId ?? '') ?? 0) > Date.now()
    const granted = secrets.readToken('sudo', token, { mayBeOver: isLasting })
    if (user.sessionId === null || granted?.sessionId !== user.sessionId) throw new Refusal(403, 'SUDO_INVALID', said)
  }

  /** For what only an administrator may do who has just given their password. */
  function requireSudoAdmin(request: FastifyRequest): Session {
    const user = requireAdmin(request)
    requireSudo(request, user)
    return user
  }

  return {
    accessTokens,
    userRow,
    findByToken,
    findRequestUser,
    admit,
    requireUser,
    requireSession,
    requireAdmin,
    setGuestCookie,
    findGuestUser,
    startSession,
    renewToken,
    confirmPassword,
    grantSudo,
    requireSudo,
    requireSudoAdmin,
    whileSudo,
  }
}

/** Reading goes on while the disk is full. */
function unlessFull(write: () => void): void {
  try {
    write()
  } catch (error) {
    if (codeOf(error) !== 'SQLITE_FULL') throw error
  }
}

export function publicUser(row: UserRow): User {
  return {
    id: row.id,
    username: row.username,
    email: row.email,
    displayName: row.displayName,
    avatarUrl: row.avatarUrl,
    role: row.role,
    personalExportEnabled: !!row.personalExportEnabled,
    personalImportEnabled: !!row.personalImportEnabled,
    createdAt: row.createdAt,
  }
}
