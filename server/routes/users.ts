/*
 * Lets administrators list, create, change and delete accounts, reset passwords and see how much
 * data an account holds. Each route checks the caller's rights first; critical actions also need a
 * recently confirmed password. Changes run inside a transaction, where a thrown error undoes
 * everything written so far. Effects that cannot be undone, such as closing connections, notifying
 * pages and removing files from disk, follow only after the transaction has returned.
 */
import type { ManagedUser, UserDataSummary } from '@/api/routes/accounts'
import { mergeChange } from '@/lib/mergeChange'
import { deleteAccount, ownedNodes } from '../data/ownedTables'
import { removeDeletedFiles } from '../files/attachments'
import { HttpError, invalid, notFound } from '../httpError'
import { flagOf, type Input, inputOf, shortName, textOf, untrimmedText } from '../requests/input'
import { publicUser, type UserRow } from '../rights/auth'
import { createInvitationLimits } from '../rights/invitationLimits'
import { hashPassword } from '../rights/passwords'
import type { IdParams, RouteFamily } from '../services'
import { checkedName, checkedPassword, insertUser, refuseTakenName } from './accounts'

/**
 * Finds the other users who hold grants on nodes of the account, so that they can be told when it
 * goes. `DISTINCT` lists somebody with three such grants once.
 */
const affectedUsersQuery = `SELECT DISTINCT userId FROM node_grants WHERE userId <> @user AND node IN (${ownedNodes})`

/** User administration. Administrators get no access to the content of other users. */
export const userRoutes: RouteFamily = (app, services) => {
  const { db, auth, transaction, realtime, documents } = services
  const invitationLimits = createInvitationLimits(services)

  // Turns an unknown id into a 404. It reads the row anew on each call, so a call inside a
  // transaction sees what that transaction has already written.
  function requireUser(id: string): UserRow {
    const user = auth.userRow(id)
    if (!user) throw notFound()
    return user
  }

  /** Throws if no active administrator is left, which rolls back the surrounding transaction. */
  function refuseWithoutAdministrator(): void {
    // Has to run after the UPDATE, because it looks at the state already changed. If the only
    // active administrator was just made a user, no row matches and the error undoes that change.
    if (db.prepare("SELECT 1 FROM users WHERE role = 'admin' AND isDisabled = 0").get()) return
    throw new HttpError(409, 'LAST_ADMIN', {
      en: 'This is the last active administrator. Please appoint another one first.',
      zh: '这是最后一位可用的管理员，请先指定另一位管理员',
    })
  }

  // Spares one session, the one the administrator is working in. When the account is somebody
  // else's, that id matches none of its rows and all its sessions go. It matters when
  // administrators reset their own password, as they stay signed in there.
  function endSessions(userId: string, keptSessionId: string): void {
    db.prepare('DELETE FROM sessions WHERE userId = ? AND id <> ?').run(userId, keptSessionId)
  }

  // Prepared once, since the user list runs it for each account it returns. Notes in the recycle
  // bin don't count.
  const countNotes = db.prepare('SELECT COUNT(*) FROM notes WHERE userId = ? AND isTrashed = 0').pluck()

  function toManagedUser(row: UserRow): ManagedUser {
    const noteCount = countNotes.get(row.id) as number
    return { ...publicUser(row), isDisabled: !!row.isDisabled, noteCount, lastLoginAt: row.lastLoginAt }
  }

  app.get<{ Querystring: { q?: string; role?: string; status?: string } }>('/users', (request) => {
    auth.requireAdmin(request)
    const { q = '', role, status } = request.query
    // An absent or blank search becomes the empty string, which every username contains, so nobody
    // is filtered out. Matching happens in JavaScript because `toLowerCase` also folds letters
    // such as "Å", which SQLite's LIKE leaves alone by default.
    const searchText = q.trim().toLowerCase()
    const users = db.prepare('SELECT * FROM users ORDER BY createdAt, username').all() as UserRow[]
    return users
      .filter((user) => !role || user.role === role)
      .filter(({ isDisabled }) => !status || isDisabled === (status === 'disabled' ? 1 : 0))
      .filter(({ username, displayName, email }) =>
        [username, displayName, email].some((text) => text?.toLowerCase().includes(searchText)),
      )
      .map(toManagedUser)
  })

  app.post('/users', async (request) => {
    const administrator = auth.requireAdmin(request)
    const input = inputOf(request.body)
    const role = roleOf(input) ?? 'user'
    // Only creating an administrator needs the confirmed password; an ordinary account needs just
    // the administrator's role.
    if (role === 'admin') auth.requireSudo(request, administrator)
    const username = checkedName(untrimmedText(input, 'username'))
    // Hashing is asynchronous and therefore happens before the transaction, whose callback is
    // synchronous. The name is checked inside it, right before the insert, so no other request can
    // take the name in between.
    const passwordHash = await hashPassword(checkedPassword(untrimmedText(input, 'password')))
    const [email, displayName] = [textOf(input, 'email'), textOf(input, 'displayName')]
    return transaction(() => {
      refuseTakenName(db, username)
      return toManagedUser(
        requireUser(insertUser(db, { username, passwordHash, role, isClaimed: 1, email, displayName })),
      )
    })
  })

  app.patch<IdParams>('/users/:id', (request) => {
    const administrator = auth.requireAdmin(request)
    const input = mergeChange(inputOf(request.body))
    const role = roleOf(input)
    const isDisabled = flagOf(input, 'isDisabled')
    // Sending either field is enough to require the confirmed password, even if its value equals
    // the stored one.
    if (role !== undefined || isDisabled !== undefined) auth.requireSudo(request, administrator)
    const user = transaction(() => {
      // The row is changed in memory field by field and then written back as a whole, so fields
      // missing from the request keep their stored values.
      const user = requireUser(request.params.id)
      const username = textOf(input, 'username')
      if (username !== undefined) user.username = checkedName(username)
      // Runs even when the name stays the same, so the account's own id is passed along to keep it
      // from colliding with itself.
      refuseTakenName(db, user.username, user.id)
      // `null` clears these two fields.
      if ('email' in input) user.email = textOf(input, 'email')?.trim() || null
      if ('displayName' in input) user.displayName = shortName(textOf(input, 'displayName')?.trim() ?? '') || null
      // Only disabling is refused for the own account. Changing the own role is allowed as long as
      // another active administrator remains.
      if (isDisabled && user.id === administrator.id) throw ownAccountError()
      // Must come before the assignment below, which overwrites the stored state it compares with.
      // Disabling an account that is already disabled doesn't end its invitations again.
      if (isDisabled && !user.isDisabled) invitationLimits.endKnownInvitations(user.id)
      // `??` falls back only when a field is absent, so an explicit 0 or false still switches a
      // flag off.
      Object.assign(user, {
        role: role ?? user.role,
        isDisabled: isDisabled ?? user.isDisabled,
        personalExportEnabled: flagOf(input, 'personalExportEnabled') ?? user.personalExportEnabled,
        personalImportEnabled: flagOf(input, 'personalImportEnabled') ?? user.personalImportEnabled,
      })
      db.prepare(
        `UPDATE users SET username = @username, email = @email, displayName = @displayName, role = @role,
           isDisabled = @isDisabled, personalExportEnabled = @personalExportEnabled,
           personalImportEnabled = @personalImportEnabled WHERE id = @id`,
      ).run(user)
      refuseWithoutAdministrator()
      if (isDisabled) endSessions(user.id, administrator.sessionId)
      return toManagedUser(user)
    })
    // Called after the commit, when the session rows are really gone. Within the transaction, a
    // later error could have brought them back after their connections were closed.
    realtime.dropEndedSessions()
    return user
  })

  app.post<IdParams>('/users/:id/reset-password', { config: { skipsIdempotency: true } }, async (request) => {
    const administrator = auth.requireSudoAdmin(request)
    // An unknown id fails here, before the slow hashing starts. Other requests can run while the
    // hash is computed and may delete the account, so the number of changed rows is checked again
    // below.
    const { id } = requireUser(request.params.id)
    const passwordHash = await hashPassword(checkedPassword(untrimmedText(inputOf(request.body), 'newPassword')))
    transaction(() => {
      const { changes } = db.prepare('UPDATE users SET passwordHash = ? WHERE id = ?').run(passwordHash, id)
      if (changes === 0) throw notFound()
      endSessions(id, administrator.sessionId)
    })
    realtime.dropEndedSessions()
    return { success: true }
  })

  /** Counts the data that would be deleted or transferred with an account. Data in other workspaces remains. */
  app.get<IdParams>('/users/:id/data-summary', (request): UserDataSummary => {
    auth.requireAdmin(request)
    const { id } = requireUser(request.params.id)
    // Completes a fragment starting with a table name or a subquery in brackets. Only fixed text
    // from this route goes into the SQL, while the user id is bound as a parameter.
    const count = (sql: string) => db.prepare(`SELECT COUNT(*) FROM ${sql}`).pluck().get({ id }) as number
    const ownedWorkspaces = "SELECT workspaceId FROM workspace_members WHERE userId = @id AND role = 'owner'"
    function countContent(table: string): number {
      // Counts personal entries by author but workspace entries by owner. With 3 personal notes, 2
      // by a colleague in an owned workspace and 4 written in somebody else's, the result is 5.
      return count(`${table} WHERE (userId = @id AND workspaceId IS NULL) OR workspaceId IN (${ownedWorkspaces})`)
    }
    return {
      notebooks: countContent('notebooks'),
      notes: countContent('notes'),
      tags: countContent('tags'),
      tasks: countContent('tasks'),
      diaries: countContent('moments'),
      shares: count('note_shares WHERE userId = @id'),
      ownedWorkspaces: count(`(${ownedWorkspaces})`),
      workspaceMemberships: count("workspace_members WHERE userId = @id AND role <> 'owner'"),
      ...invitationLimits.countKnownInvitations(id),
    }
  })

  app.delete<IdParams & { Querystring: { transferTo?: string } }>('/users/:id', async (request) => {
    const administrator = auth.requireSudoAdmin(request)
    const { id } = requireUser(request.params.id)
    // An empty `transferTo=` counts as absent, so the data is then deleted and not transferred.
    const receiver = request.query.transferTo || undefined
    if (id === administrator.id) throw ownAccountError()
    const { affectedIds, workspaces } = transaction(() => {
      if (receiver) checkReceiver(id, receiver)
      else refuseSharedWorkspaces(id)
      // Saves open shared documents first, so that files just added to notes of others aren't deleted.
      documents.flush()
      // Both lists are read before `deleteAccount` runs, while the rows they depend on still
      // exist. They are used after the commit to notify the people and workspaces concerned.
      const affectedIds = db.prepare(affectedUsersQuery).pluck().all({ user: id }) as string[]
      const workspaces = db.prepare('SELECT workspaceId FROM workspace_members WHERE userId = ?').pluck().all(id)
      invitationLimits.endKnownInvitations(id)
      deleteAccount(db, id, receiver)
      return { affectedIds, workspaces: workspaces as string[] }
    })
    realtime.dropEndedSessions()
    // The set keeps a receiver who also held a grant from being notified twice.
    for (const user of new Set([...affectedIds, ...(receiver ? [receiver] : [])])) realtime.publishRightsChanged(user)
    for (const workspace of workspaces) realtime.publishWorkspaceUpdated(workspace)
    // Removing files can't be rolled back, so it waits until the database change is final. The
    // answer is sent only after that.
    await removeDeletedFiles(services)
    return { success: true, transferred: receiver !== undefined }
  })

  // Treats the account itself like an unknown user, so handing data to oneself, to nobody or to a
  // disabled user ends in the same error.
  function checkReceiver(id: string, receiver: string): void {
    const user = receiver === id ? undefined : auth.userRow(receiver)
    if (!user || user.isDisabled) {
      throw invalid('Please choose another active user.', '请选择另一位可用的用户', 'RECEIVER_INVALID')
    }
  }

  /** Rejects deleting an owner of workspaces that other people use. */
  function refuseSharedWorkspaces(id: string): void {
    // Finds workspaces owned by the account that have at least one other member, whatever their
    // role. A workspace with the owner alone doesn't block the deletion. The names end up in the
    // error message.
    const shared = db
      .prepare(
        `SELECT name FROM workspaces JOIN workspace_members AS own ON own.workspaceId = workspaces.id
         WHERE own.userId = @id AND own.role = 'owner' AND EXISTS (
           SELECT 1 FROM workspace_members WHERE workspaceId = workspaces.id AND userId <> @id)`,
      )
      .pluck()
      .all({ id }) as string[]
    if (shared.length === 0) return
    throw new HttpError(409, 'WORKSPACE_IN_USE', {
      en: `Others still work in workspaces of this user (${shared.join(', ')}). Please hand the data over instead.`,
      zh: `该用户拥有的工作区仍有其他成员（${shared.join('、')}），请改为转移数据`,
    })
  }
}

/**
 * Returns undefined when no role was sent, which lets creation fall back to "user" and a change
 * keep the current role. Any other text is refused.
 */
function roleOf(input: Input): UserRow['role'] | undefined {
  const role = textOf(input, 'role')
  if (role === undefined || role === 'admin' || role === 'user') return role
  throw invalid('There is no such role.', '角色无效')
}

function ownAccountError(): HttpError {
  return new HttpError(409, 'OWN_ACCOUNT', {
    en: 'You cannot disable or delete your own account.',
    zh: '不能禁用或删除自己的账号',
  })
}
