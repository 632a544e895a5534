import { randomUUID } from 'node:crypto'
import type { FastifyReply, FastifyRequest } from 'fastify'
import type { User } from '@/api/records'
import { codeOf } from '@/lib/errors'
import { parseServerTimestamp } from '@/lib/serverTime'
import { forbidden, HttpError } from '../httpError'
import { isCrossOrigin, networkOf } from '../network/clientOrigin'
import { serverTimestamp } from '../notes/time'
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
  /** The account was used to sign in, or its first password was chosen. */
  isClaimed: 0 | 1
  /** Encrypted. null: no second factor. */
  twoFactorSecret: string | null
  /** The time step of the last used code, so that no code is valid twice. */
  twoFactorStep: number
  twoFactorSince: string | null
  createdAt: string
  lastLoginAt: string | null
}

export type Session = SignedInUser & { sessionId: string }

declare module 'fastify' {
  interface FastifyContextConfig {
    /** Admits visitors without a session. Other routes refuse them before reading the body. */
    open?: true
    /** Admits access tokens with this scope. Without it, the route refuses all of them. */
    scope?: TokenScope
  }
}

export type Auth = ReturnType<typeof createAuth>

const sessionDays = 90
const sudoSeconds = 5 * 60
/** Milliseconds between two updates of a session's `lastSeenAt`. */
const seenInterval = 5 * 60_000
const guestCookie = 'sorna-shared-edit'

export function createAuth(db: Database, secrets: Secrets) {
  const findUser = db.prepare('SELECT * FROM users WHERE id = ?')
  const findSession = db.prepare(
    `SELECT lastSeenAt, username, role FROM sessions JOIN users ON users.id = userId
     WHERE sessions.id = ? AND userId = ? AND expiresAt > ? AND NOT isDisabled`,
  )
  const updateLastSeen = db.prepare('UPDATE sessions SET lastSeenAt = ? WHERE id = ?')
  const insertNetwork = db.prepare('INSERT OR IGNORE INTO sign_in_places (userId, network) VALUES (?, ?)')
  const knownNetworks = createLruCache<true>(10_000)
  /** By session: the end of an extended password confirmation (`whileSudo`), in milliseconds since the epoch. */
  const sudoUntil = createLruCache<number>(10_000)
  const passwordAttempts = createThrottle(10, 10 * 60)
  const accessTokens = createAccessTokens(db)

  db.prepare('DELETE FROM sessions WHERE expiresAt <= ?').run(serverTimestamp())

  const userRow = (id: string) => findUser.get(id) as UserRow | undefined

  function findByToken(
    token: string,
    purpose: 'session' | 'shared-edit' = 'session',
  ): (Omit<SignedInUser, 'connectionId'> & { sessionId: string }) | undefined {
    const claims = secrets.readToken(purpose, token)
    if (!claims) return undefined
    const now = new Date()
    const session = findSession.get(claims.sessionId, claims.userId, serverTimestamp(now)) as
      | (Pick<UserRow, 'username' | 'role'> & { lastSeenAt: string })
      | undefined
    if (!session) return undefined
    if (now.getTime() - parseServerTimestamp(session.lastSeenAt) > seenInterval) {
      ignoreFullDisk(() => updateLastSeen.run(serverTimestamp(now), claims.sessionId))
    }
    return { id: claims.userId, username: session.username, role: session.role, sessionId: claims.sessionId }
  }

  /** The user of an access token. Throws 403 if it lacks the scope of the route. */
  function findByAccessToken(text: string, request: FastifyRequest): Omit<SignedInUser, 'connectionId'> | undefined {
    const token = accessTokens.find(text)
    const user = token && userRow(token.userId)
    if (!user || user.isDisabled) return undefined
    const { scope, open } = request.routeOptions.config
    if (scope && token.scopes.includes(scope)) {
      return { id: user.id, username: user.username, role: user.role, sessionId: null, token }
    }
    if (open) return undefined
    throw new HttpError(403, 'TOKEN_SCOPE_MISSING', {
      en: "This access token doesn't allow this request.",
      zh: '该访问令牌没有执行此操作的权限',
    })
  }

  /** For routes that are open to visitors. undefined without a valid session. */
  function findRequestUser(request: FastifyRequest): SignedInUser | undefined {
    const token = /^Bearer (.+)$/i.exec(request.headers.authorization ?? '')?.[1]
    const user = token && (isAccessToken(token) ? findByAccessToken(token, request) : findByToken(token))
    const connectionId = request.headers['x-connection-id']
    return user ? { ...user, connectionId: typeof connectionId === 'string' ? connectionId : null } : undefined
  }

  /** Records networks from which the account is used. Password guesses from elsewhere don't block sign-ins there. */
  function recordNetwork(userId: string, network: string): void {
    const key = `${userId} ${network}`
    if (knownNetworks.get(key)) return
    ignoreFullDisk(() => insertNetwork.run(userId, network))
    knownNetworks.set(key, true)
  }

  /** Runs before the body is read. Throws unless the route admits the sender. */
  function authenticate(request: FastifyRequest): SignedInUser | undefined {
    const { open } = request.routeOptions.config
    const user = open ? findRequestUser(request) : requireUser(request)
    if (user?.token) accessTokens.count(user.token.id, request.ip)
    if (user?.sessionId) recordNetwork(user.id, networkOf(request.ip))
    return user
  }

  function requireUser(request: FastifyRequest): SignedInUser {
    const user = findRequestUser(request)
    if (user) return user
    const message = { en: 'Your sign-in has ended. Please sign in again.', zh: '登录已失效，请重新登录' }
    throw new HttpError(401, request.headers.authorization ? 'TOKEN_INVALID' : 'UNAUTHENTICATED', message)
  }

  /** The pages of share links don't send the session token. This cookie identifies a signed-in user there. */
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
    // SameSite ignores the port, so browsers also send the cookie for pages of other local servers.
    return token && !isCrossOrigin(request) ? findByToken(token, 'shared-edit') : undefined
  }

  /** Refuses access tokens. For routes about the account itself. */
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

  /** Returns a new token for the session, after the account data in the old one have changed. */
  function renewToken(user: UserRow, sessionId: string): string {
    const expires = new Date(Date.now() + sessionDays * 86_400_000)
    db.prepare('UPDATE sessions SET expiresAt = ? WHERE id = ?').run(serverTimestamp(expires), sessionId)
    return sessionToken(user, sessionId, expires)
  }

  function sessionToken({ id, username }: UserRow, sessionId: string, expires: Date): string {
    const exp = Math.floor(expires.getTime() / 1000)
    return secrets.signToken('session', { userId: id, username, exp }, sessionId)
  }

  /** Checks the password of a signed-in user. Throws 403 if it is wrong, because clients sign out at 401. */
  async function confirmPassword(user: Session, password: string): Promise<UserRow> {
    passwordAttempts.attempt(user.id)
    const row = userRow(user.id)
    if (!row || !(await isPasswordCorrect(password, row.passwordHash, user.id))) {
      throw new HttpError(403, 'WRONG_PASSWORD', { en: 'The password is wrong.', zh: '密码错误' })
    }
    passwordAttempts.recordSuccess(user.id)
    return row
  }

  function grantSudo(user: Session): string {
    const exp = Math.floor(Date.now() / 1000) + sudoSeconds
    return secrets.signToken('sudo', { userId: user.id, exp }, user.sessionId)
  }

  /** Keeps the session's password confirmation valid during long work that consists of several requests. */
  async function whileSudo<T>({ sessionId }: Session, work: () => Promise<T>): Promise<T> {
    sudoUntil.set(sessionId, Number.POSITIVE_INFINITY)
    try {
      return await work()
    } finally {
      sudoUntil.set(sessionId, Date.now() + sudoSeconds * 1000)
    }
  }

  function requireSudo(request: FastifyRequest, user: SignedInUser): void {
    const token = request.headers['x-sudo-token']
    const message = { en: 'Please confirm with your password.', zh: '请输入密码确认此操作' }
    if (typeof token !== 'string' || !token) throw new HttpError(403, 'SUDO_REQUIRED', message)
    const isExtended = (sudoUntil.get(user.sessionId ?? '') ?? 0) > Date.now()
    const confirmation = secrets.readToken('sudo', token, { mayBeOver: isExtended })
    if (user.sessionId === null || confirmation?.sessionId !== user.sessionId)
      throw new HttpError(403, 'SUDO_INVALID', message)
  }

  /** Requires an administrator with a recent password confirmation. */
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
    authenticate,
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

/** For bookkeeping that must not fail requests while the disk is full. */
function ignoreFullDisk(write: () => void): void {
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
