/*
 * Signs users in and out, registers accounts, and lets users change their credentials and end
 * their sessions. A correct password leads either straight to `signIn`, which starts the session,
 * or to a short-lived ticket that a second request redeems together with a code. Throttles and
 * tickets are held in memory by one call of `accountRoutes`, while users, sessions and known
 * networks are rows in the database. Passwords are hashed or compared before a transaction starts,
 * because the transaction callbacks are synchronous. The functions after the routes check names
 * and passwords, insert users and create the first administrator.
 */
import { randomUUID } from 'node:crypto'
import type { FastifyRequest } from 'fastify'
import type { RegisterConfig } from '@/api/registration'
import type { AuthSession } from '@/api/routes/accounts'
import { mergeChange } from '@/lib/mergeChange'
import { readSetting, writeSetting } from '../data/siteSettings'
import { HttpError, invalid, localizerFor, notFound } from '../httpError'
import { isCrossOrigin, isForeignWebsite, networkOf } from '../network/clientOrigin'
import { insertFirstNotebook } from '../notes/folders'
import { serverTimestamp } from '../notes/time'
import { flagOf, inputOf, shortName, textOf, untrimmedText } from '../requests/input'
import { publicUser, type UserRow } from '../rights/auth'
import { hashPassword, isPasswordCorrect } from '../rights/passwords'
import { acceptSecondFactor } from '../rights/secondFactor'
import { createThrottle } from '../rights/throttle'
import { defaultAdminPassword, type IdParams, type RouteFamily, type Services } from '../services'
import type { Database } from '../types'

/**
 * In seconds, so 300. The client gets this number as `expiresIn`, and it is multiplied by 1000
 * where it is added to `Date.now()`.
 */
const ticketSeconds = 5 * 60
/** A small body limit, because these routes are open to visitors. */
const smallBody = { bodyLimit: 64 * 2 ** 10 }
const forVisitors = { ...smallBody, config: { open: true } } as const

export const accountRoutes: RouteFamily = (app, { db, auth, secrets, transaction, realtime }) => {
  // The key joins network and name, so that wrong guesses from one network don't use up the
  // attempts of the same name elsewhere.
  const perName = createThrottle(10, 10 * 60)
  // Shared by sign-in and registration, with the network alone as the key.
  const perAddress = createThrottle(100, 10 * 60)
  /** Limits guesses from many addresses together, except from networks where the owner has signed in before. */
  const perAccount = createThrottle(50, 6 * 60 * 60)
  const codeAttempts = createThrottle(10, 10 * 60)
  /** Sign-ins with a correct password that still need the second factor. */
  const tickets = new Map<string, { userId: string; until: number }>()

  const findByName = db.prepare('SELECT * FROM users WHERE username = ?')
  const findKnownNetwork = db.prepare('SELECT 1 FROM sign_in_places WHERE userId = ? AND network = ?')
  // Compared for unknown names, so that they take as long as a wrong password.
  const dummyHash = hashPassword(randomUUID())

  // Last step of the password sign-in, the second factor and the registration. Callers must have
  // finished all their checks, because nothing is refused here.
  function signIn(user: UserRow, request: FastifyRequest) {
    return transaction(() => {
      // Read again, because two first sign-ins may run at the same time.
      const isFirst = !auth.userRow(user.id)?.lastLoginAt
      // Must come after the check for the first sign-in, which relies on `lastLoginAt` still being
      // empty. Setting `isClaimed` makes the account count in `registrationConfig`.
      db.prepare('UPDATE users SET lastLoginAt = ?, isClaimed = 1 WHERE id = ?').run(serverTimestamp(), user.id)
      if (isFirst) insertFirstNotebook(db, { userId: user.id, workspaceId: null }, localizerFor(request))
      // Later sign-ins from this network find the row through `findKnownNetwork` and then bypass
      // `perAccount`. `OR IGNORE` keeps a place that is already stored from failing the sign-in.
      db.prepare('INSERT OR IGNORE INTO sign_in_places (userId, network) VALUES (?, ?)').run(
        user.id,
        networkOf(request.ip),
      )
      return { token: auth.startSession(user, request), user: publicUser(user) }
    })
  }

  app.post('/auth/login', forVisitors, async (request) => {
    const input = inputOf(request.body)
    const username = untrimmedText(input, 'username').trim()
    const password = untrimmedText(input, 'password')
    // Refused before any throttle is touched, so these requests don't count as attempts.
    if (password === defaultAdminPassword && isCrossOrigin(request)) throw defaultPasswordRefused()
    const network = networkOf(request.ip)
    // Lower case, so that `Ann` and `ann` share one counter.
    const name = `${network} ${username.toLowerCase()}`
    // Attempts are registered before the slow password check is awaited, so that requests running
    // in parallel are already counted.
    perAddress.attempt(network)
    perName.attempt(name)
    const user = findByName.get(username) as UserRow | undefined
    // Stays `undefined` for an unknown name, which is therefore counted in `perAccount` like a
    // real account on a new network.
    const isKnownNetwork = user && findKnownNetwork.get(user.id, network)
    if (!isKnownNetwork) perAccount.attempt(username.toLowerCase())
    const isCorrect = await isPasswordCorrect(password, user?.passwordHash ?? (await dummyHash), network)
    // Both cases get the same answer, so that it doesn't reveal which names exist.
    if (!user || !isCorrect) {
      throw new HttpError(403, 'WRONG_CREDENTIALS', { en: 'Wrong username or password.', zh: '用户名或密码错误' })
    }
    // Checked after the password, so that only someone who knows it learns that the account is
    // disabled.
    if (user.isDisabled) {
      throw new HttpError(403, 'LOGIN_DISABLED', { en: 'This account is disabled.', zh: '该账号已被禁用' })
    }
    perName.recordSuccess(name)
    perAddress.recordSuccess(network)
    // Repeats the condition from above, so that a success is recorded only where an attempt was
    // counted.
    if (!isKnownNetwork) perAccount.recordSuccess(username.toLowerCase())
    if (!user.twoFactorSecret) return signIn(user, request)
    // No timer removes old tickets, so each new one first clears the expired ones. A `Map` allows
    // deleting entries while it is iterated.
    for (const [id, { until }] of tickets) if (until <= Date.now()) tickets.delete(id)
    const ticket = randomUUID()
    tickets.set(ticket, { userId: user.id, until: Date.now() + ticketSeconds * 1000 })
    return { requires2FA: true, ticket, username: user.username, expiresIn: ticketSeconds }
  })

  // Second half of a sign-in. A wrong code leaves the ticket in place, so the user can try again
  // until the ticket expires or the throttle stops them.
  app.post('/auth/2fa/verify', forVisitors, (request) => {
    const input = inputOf(request.body)
    const ticketId = untrimmedText(input, 'ticket')
    const code = untrimmedText(input, 'code')
    const ticket = tickets.get(ticketId)
    // The user is read again, so that an account disabled or removed since the password step is
    // refused. Unknown and expired tickets end in the same error.
    const user = ticket && ticket.until > Date.now() ? auth.userRow(ticket.userId) : undefined
    if (!user || user.isDisabled) {
      throw invalid(
        'This sign-in took too long. Please start again.',
        '两步验证会话已过期，请重新登录',
        'TFA_TICKET_EXPIRED',
      )
    }
    // The second factor may have been switched off after the ticket was issued. The user then has
    // to start again with the password.
    if (!user.twoFactorSecret) {
      throw invalid('This account has no second factor any more.', '该账号未启用两步验证', 'TFA_NOT_ENABLED')
    }
    // Counted per known network, so that an attacker who knows the password can't use up the owner's attempts.
    const network = networkOf(request.ip)
    const attemptKey = findKnownNetwork.get(user.id, network) ? `${user.id} ${network}` : user.id
    codeAttempts.attempt(attemptKey)
    // `signIn` opens a transaction of its own inside this one, so `transaction` has to support
    // nesting. The registration relies on this too.
    return transaction(() => {
      if (!acceptSecondFactor(db, secrets, user, code)) {
        throw invalid('The code is wrong.', '验证码错误', 'TFA_INVALID_CODE')
      }
      codeAttempts.recordSuccess(attemptKey)
      // Makes the ticket usable only once.
      tickets.delete(ticketId)
      return signIn(user, request)
    })
  })

  // Only claimed accounts count. After a first start with the default password, `userCount` is 0
  // and `hasUsers` is false, until the administrator signs in. Registration is open unless the
  // setting is exactly 'false', so a missing setting means open.
  function registrationConfig(): RegisterConfig {
    const userCount = db.prepare('SELECT COUNT(*) FROM users WHERE isClaimed = 1').pluck().get() as number
    return { allowRegistration: readSetting(db, 'allow_registration') !== 'false', hasUsers: userCount > 0, userCount }
  }

  app.get('/auth/register/config', forVisitors, registrationConfig)
  app.put('/auth/register/config', smallBody, (request) => {
    auth.requireAdmin(request)
    const isAllowed = flagOf(inputOf(request.body), 'allowRegistration')
    // A missing value must not pass as `false`, because that would close the registration by
    // accident.
    if (isAllowed === undefined) throw invalid('The choice is missing.', '缺少设置值')
    writeSetting(db, 'allow_registration', isAllowed ? 'true' : 'false')
    return registrationConfig()
  })

  app.post('/auth/register', forVisitors, async (request) => {
    if (!registrationConfig().allowRegistration) {
      const message = { en: 'Public registration is disabled by the admin.', zh: '管理员已关闭公开注册' }
      throw new HttpError(403, 'REGISTRATION_CLOSED', message)
    }
    // Browsers add this header themselves. A client that doesn't send it, such as an app, goes on
    // to the input checks.
    if (request.headers['sec-fetch-site'] && isForeignWebsite(request)) throw foreignRegistrationError()
    const input = inputOf(request.body)
    const username = checkedName(untrimmedText(input, 'username'))
    const password = checkedPassword(untrimmedText(input, 'password'))
    // A registration takes as much time as a sign-in, and its account remains.
    const network = networkOf(request.ip)
    // Unlike a sign-in, this is not followed by `recordSuccess`.
    perAddress.attempt(network)
    const passwordHash = await hashPassword(password, network)
    const [email, displayName] = [textOf(input, 'email'), textOf(input, 'displayName')]
    // The name is checked here and not before the hashing, because another registration could take
    // it during that wait. Check and insert share one transaction.
    return transaction(() => {
      refuseTakenName(db, username)
      const id = insertUser(db, { username, passwordHash, role: 'user', isClaimed: 1, email, displayName })
      return signIn(auth.userRow(id) as UserRow, request)
    })
  })

  app.get('/me', (request, reply) => {
    const user = auth.requireSession(request)
    auth.setGuestCookie(reply, user)
    return publicUser(auth.userRow(user.id) as UserRow)
  })

  /** Succeeds even if the session had already ended, because the client is signed out either way. */
  app.post('/auth/logout', forVisitors, (request) => {
    const user = auth.findRequestUser(request)
    if (user) {
      db.prepare('DELETE FROM sessions WHERE id = ?').run(user.sessionId)
      // Takes no argument and so has to find the ended sessions itself. That is why it follows the
      // deletion, here and in the other routes that end sessions.
      realtime.dropEndedSessions()
    }
    return { success: true }
  })

  app.post('/auth/sudo', smallBody, async (request) => {
    const user = auth.requireSession(request)
    // The result isn't used, so a wrong password has to end the request with an exception before
    // `grantSudo` is reached.
    await auth.confirmPassword(user, untrimmedText(inputOf(request.body), 'password'))
    return { sudoToken: auth.grantSudo(user) }
  })

  // If a second change has undone this one, an identical request isn't a retry and must run.
  app.post('/auth/change-password', { ...smallBody, config: { invalidatesResponses: true } }, async (request) => {
    const session = auth.requireSession(request)
    const input = mergeChange(inputOf(request.body))
    const newUsername = textOf(input, 'newUsername')
    const newPassword = textOf(input, 'newPassword')
    await auth.confirmPassword(session, untrimmedText(input, 'currentPassword'))
    const passwordHash =
      newPassword === undefined ? undefined : await hashPassword(checkedPassword(newPassword), session.id)
    const answer = transaction(() => {
      // Read after the password work, during which the account may have changed or disappeared.
      const user = auth.userRow(session.id)
      if (!user) throw notFound()
      const oldName = user.username
      if (newUsername !== undefined) user.username = checkedName(newUsername)
      // Passing the own id lets an unchanged name through.
      refuseTakenName(db, user.username, user.id)
      // `null` clears these two fields.
      if ('newEmail' in input) user.email = textOf(input, 'newEmail')?.trim() || null
      // A missing key keeps the stored value, while a blank text is trimmed to nothing and stored
      // as `null`.
      if ('newDisplayName' in input) user.displayName = shortName(textOf(input, 'newDisplayName')?.trim() ?? '') || null
      if (passwordHash) {
        user.passwordHash = passwordHash
        // A new password ends all other sessions of the user but keeps the one that made the
        // change. A new name alone ends none.
        db.prepare('DELETE FROM sessions WHERE userId = ? AND id <> ?').run(user.id, session.sessionId)
      }
      db.prepare(
        `UPDATE users SET username = @username, email = @email, displayName = @displayName,
             passwordHash = @passwordHash WHERE id = @id`,
      ).run(user)
      // The token contains the user name. A new token reloads all other tabs, so it is only issued when necessary.
      const token = passwordHash || user.username !== oldName ? auth.renewToken(user, session.sessionId) : undefined
      return { success: true, token, user: publicUser(user) }
    })
    // Called after the transaction, when the deletions are complete.
    realtime.dropEndedSessions()
    return answer
  })

  app.get('/auth/sessions', (request): { sessions: AuthSession[] } => {
    const { id, sessionId } = auth.requireUser(request)
    const sessions = db
      .prepare(
        'SELECT id, userAgent, ip, createdAt, lastSeenAt FROM sessions WHERE userId = ? ORDER BY lastSeenAt DESC, id',
      )
      .all(id) as Omit<AuthSession, 'current'>[]
    return { sessions: sessions.map((session) => ({ ...session, current: session.id === sessionId })) }
  })

  app.delete<IdParams>('/auth/sessions/:id', (request) => {
    const user = auth.requireUser(request)
    // The condition on `userId` makes another user's session look like one that doesn't exist.
    const ended = db.prepare('DELETE FROM sessions WHERE id = ? AND userId = ?').run(request.params.id, user.id)
    if (ended.changes === 0) throw notFound()
    realtime.dropEndedSessions()
    return { success: true }
  })

  app.delete<{ Querystring: { keepCurrent?: string } }>('/auth/sessions', (request) => {
    const user = auth.requireSession(request)
    // The current session is kept unless the parameter is exactly '0', so leaving it out keeps the
    // session too.
    const keptSessionId = request.query.keepCurrent === '0' ? '' : user.sessionId
    db.prepare('DELETE FROM sessions WHERE userId = ? AND id <> ?').run(user.id, keptSessionId)
    realtime.dropEndedSessions()
    return { success: true }
  })
}

/** Foreign pages must not create accounts through the browser of a visitor who can reach this server. */
export function foreignRegistrationError(): HttpError {
  return new HttpError(403, 'FOREIGN_PAGE', {
    en: "Accounts are made on the server's own page, or in the app.",
    zh: '请在服务器自己的网页或客户端中注册账号',
  })
}

/** The default password is public, so a foreign page in a visitor's browser could try it. */
function defaultPasswordRefused(): HttpError {
  return new HttpError(403, 'FIRST_PASSWORD', {
    en: "The first password works only on the server's own page. Please open it in a browser and change the password there first. If this is that page, the reverse proxy before the server has to pass on the header Host.",
    zh: '初始密码只能在服务器自己的网页上使用。请先在浏览器中打开该网页并修改密码。如果当前就是该网页，请让服务器前的反向代理转发 Host 请求头',
  })
}

/**
 * Without `ownId`, any holder of the name is a conflict. Call it in the same transaction as the
 * write that follows, or the name could be taken in between.
 */
export function refuseTakenName(db: Database, username: string, ownId?: string): void {
  const holder = db.prepare('SELECT id FROM users WHERE username = ?').pluck().get(username)
  if (holder !== undefined && holder !== ownId) {
    throw new HttpError(409, 'USERNAME_TAKEN', { en: 'This username is taken.', zh: '用户名已被使用' })
  }
}

/**
 * Returns the trimmed name, so callers must store the result and not their input: ' ann ' becomes
 * 'ann' and passes, while 'al' is too short. `\w` covers only ASCII here, so 'zoë' is refused.
 */
export function checkedName(typed: string): string {
  const username = typed.trim()
  if (/^[\w.-]{3,32}$/.test(username)) return username
  throw invalid(
    'Username must be 3-32 chars: letters, digits, _, -, .',
    '用户名需 3-32 位，仅允许字母、数字、下划线、短横线和点',
    'USERNAME_INVALID',
  )
}

const minPasswordLength = 6

/**
 * `length` counts UTF-16 units, so most emoji count as two. The message repeats the number 6 and
 * has to change together with `minPasswordLength`.
 */
export function checkedPassword(password: string): string {
  if (password.length >= minPasswordLength) return password
  throw invalid('Password must be at least 6 characters', '密码长度不能少于 6 位', 'PASSWORD_TOO_SHORT')
}

interface NewUser extends Pick<UserRow, 'username' | 'passwordHash' | 'role' | 'isClaimed'>, Profile {}

interface Profile {
  email?: string | null
  displayName?: string | null
}

/**
 * Checks neither name nor password, so callers do that first. Blank profile fields are stored as
 * `null`. Returns the new id.
 */
export function insertUser(db: Database, { email, displayName, ...user }: NewUser): string {
  const id = randomUUID()
  db.prepare(
    `INSERT INTO users (id, username, email, displayName, role, passwordHash, isClaimed, createdAt)
     VALUES (@id, @username, @email, @displayName, @role, @passwordHash, @isClaimed, @createdAt)`,
  ).run({
    ...user,
    id,
    email: email?.trim() || null,
    displayName: shortName(displayName?.trim() ?? '') || null,
    createdAt: serverTimestamp(),
  })
  return id
}

/** Creates the account `admin` at the first start. The sign-in page shows a default password until it was used. */
export async function ensureAdministrator({ db, settings }: Pick<Services, 'db' | 'settings'>): Promise<void> {
  // Any existing user is enough, so a renamed administrator isn't created a second time. The
  // length check below also applies only while there are no users.
  if (db.prepare('SELECT 1 FROM users LIMIT 1').get()) return
  if (settings.adminPassword.length < minPasswordLength) {
    throw new Error(
      `SORNA_ADMIN_PASSWORD, the first password of the account admin, must be at least ${minPasswordLength} characters long.`,
    )
  }
  const passwordHash = await hashPassword(settings.adminPassword)
  // With the default password the account stays unclaimed until `signIn` sets the flag. A password
  // chosen by the owner makes it claimed from the start.
  const isClaimed = settings.adminPassword === defaultAdminPassword ? 0 : 1
  insertUser(db, { username: 'admin', passwordHash, role: 'admin', isClaimed })
}
