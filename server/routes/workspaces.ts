/*
 * Serves the HTTP routes for workspaces: creating, listing, editing and deleting them, managing
 * their members, handing out and redeeming invitation codes, and switching modules off. A handler
 * first resolves the session, then checks rights, mostly through requireMember or requireManager,
 * before it writes. Writes that belong together share a transaction, and realtime notices follow
 * it, so a change that failed is not announced. Leaving and removal both pass through
 * deleteMember, which protects the owner, while invitationLimits is told about lost rights so that
 * old codes can't restore them.
 */
import { randomInt, randomUUID } from 'node:crypto'
import type {
  KnownInvitations,
  Workspace,
  WorkspaceFeatures,
  WorkspaceInvite,
  WorkspaceMember,
  WorkspaceRole,
} from '@/api/routes/accounts'
import { isSupportedTime } from '@/lib/dateKeys'
import { mergeChange } from '@/lib/mergeChange'
import { assignableRoles, isAssignableRole, managesWorkspace } from '@/workspace/roles'
import { deleteWorkspace } from '../data/ownedTables'
import { forbidden, HttpError, invalid, notFound } from '../httpError'
import { findShares, isShareOpen } from '../notes/listedShares'
import { serverTimestamp } from '../notes/time'
import { flagOf, type Input, inputOf, numberOf, requiredText, textOf, untrimmedText } from '../requests/input'
import { createSaveMerger } from '../requests/saveMerger'
import { hasRight, rightOfRole } from '../rights/access'
import { refuseAccessConflict } from '../rights/accessConflicts'
import { createInvitationLimits } from '../rights/invitationLimits'
import { createThrottle } from '../rights/throttle'
import type { IdParams, RouteFamily } from '../services'
import type { Resource, SignedInUser } from '../types'

interface MemberParams {
  Params: { id: string; userId: string }
}

interface InviteParams {
  Params: { id: string; inviteId: string }
}

/**
 * The full table row as joining reads it: workspaceId says where the new member goes, and hasEnded
 * needs maxUses.
 */
type StoredInvite = WorkspaceInvite & { workspaceId: string; maxUses: number }

/**
 * Saving loops over this list, so other keys in a request never reach disabled_features, and
 * featuresOf builds its answer from the same names.
 */
const features: readonly (keyof WorkspaceFeatures)[] = ['notes', 'diaries', 'tasks', 'mindmaps', 'files', 'favorites']
/**
 * Upper case only, because joining converts the typed code to upper case before the lookup.
 */
const codeCharacters = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789'

const workspaceQuery = `
  SELECT workspaces.*, own.role AS role,
    (SELECT COUNT(*) FROM workspace_members WHERE workspaceId = workspaces.id) AS memberCount
  FROM workspaces LEFT JOIN workspace_members AS own ON own.workspaceId = workspaces.id AND own.userId = @user`

const inviteQuery = 'SELECT id, code, role, maxUses, useCount, expiresAt FROM workspace_invites'

/** Workspaces: members, invitations and disabled modules. */
export const workspaceRoutes: RouteFamily = (app, { auth, access, db, transaction, realtime }) => {
  const mergeSave = createSaveMerger(db)
  const joinThrottle = createThrottle(20, 15 * 60)
  const invitationLimits = createInvitationLimits({ db, access })
  const findWorkspace = db.prepare(`${workspaceQuery} WHERE workspaces.id = @id`)

  /** Checks a member's right with the same rules as for the content of the workspace. */
  function requireMember(user: SignedInUser, id: string, right: 'read' | 'manage'): Workspace {
    access.require(user, right, { userId: '', workspaceId: id, node: null })
    // The cast leaves out undefined, so this relies on access.require having thrown for an id
    // without a workspace.
    return findWorkspace.get({ id, user: user.id }) as Workspace
  }

  /** Server administrators can manage every workspace, but can't read its content. */
  function requireManager(user: SignedInUser, id: string, isAllowedRole: (role: WorkspaceRole) => boolean): Workspace {
    const workspace = findWorkspace.get({ id, user: user.id }) as Workspace | undefined
    // Outsiders get the same 404 as for a missing workspace, so the answer doesn't reveal that the
    // id exists.
    if (!workspace || (!workspace.role && user.role !== 'admin')) throw notFound()
    // The admin test comes first because an administrator who isn't a member has a null role here,
    // which isAllowedRole doesn't expect.
    if (user.role !== 'admin' && !isAllowedRole(workspace.role)) throw forbidden()
    return workspace
  }

  // The condition on own.userId drops the rows that the LEFT JOIN kept for workspaces of other
  // people.
  app.get('/workspaces', (request) => {
    const user = auth.requireSession(request)
    return db
      .prepare(`${workspaceQuery} WHERE own.userId IS NOT NULL ORDER BY own.joinedAt, workspaces.name`)
      .all({ user: user.id }) as Workspace[]
  })

  // Wraps workspaceQuery as a subquery to add the owner's names and the number of undeleted
  // notebooks. The role column is still the administrator's own, so it is null where they aren't a
  // member. Fastify prefers this static path to /workspaces/:id, whichever is registered first.
  app.get('/workspaces/all', (request) => {
    const user = auth.requireAdmin(request)
    return db
      .prepare(
        `SELECT listed.*, owners.displayName AS ownerName, owners.username AS ownerUsername,
           (SELECT COUNT(*) FROM notebooks WHERE workspaceId = listed.id AND isDeleted = 0) AS notebookCount
         FROM (${workspaceQuery}) AS listed
         LEFT JOIN workspace_members AS owner ON owner.workspaceId = listed.id AND owner.role = 'owner'
         LEFT JOIN users AS owners ON owners.id = owner.userId
         ORDER BY listed.createdAt, listed.name`,
      )
      .all({ user: user.id }) as Workspace[]
  })

  app.post('/workspaces', (request) => {
    const user = auth.requireSession(request)
    const input = inputOf(request.body)
    const [id, now] = [randomUUID(), serverTimestamp()]
    // The empty defaults come before readDescription, which returns only the fields that were
    // sent. A body with just a name and the icon " 📚 " therefore stores an empty description and
    // "📚".
    const workspace = { id, name: nameOf(input), description: '', icon: '', ...readDescription(input), createdAt: now }
    // Both rows or none: a workspace without its owner row would appear in nobody's list, and only
    // a server administrator could still manage it.
    transaction(() => {
      db.prepare(
        `INSERT INTO workspaces (id, name, description, icon, createdAt)
         VALUES (@id, @name, @description, @icon, @createdAt)`,
      ).run(workspace)
      addMember(id, user.id, 'owner')
    })
    realtime.publishWorkspaceUpdated(id)
    return findWorkspace.get({ id, user: user.id }) as Workspace
  })

  app.get<IdParams>('/workspaces/:id', (request) => {
    const user = auth.requireSession(request)
    return requireMember(user, request.params.id, 'read')
  })

  app.put<IdParams>('/workspaces/:id', (request) => {
    const user = auth.requireSession(request)
    const { id } = request.params
    const workspace = requireManager(user, id, managesWorkspace)
    const { description } = workspace
    // Only the description is handed over as a stored value to merge with; name and icon take part
    // just as fields of the body.
    const input = mergeSave(user, `workspace ${id}`, inputOf(request.body), { description })
    // Starts from the stored row, so fields missing from the input keep their value. An input with
    // only an icon changes the icon alone, while a name that is present must pass nameOf. The
    // extra columns role and memberCount are not written.
    const changed = { ...workspace, ...('name' in input && { name: nameOf(input) }), ...readDescription(input) }
    db.prepare('UPDATE workspaces SET name = @name, description = @description, icon = @icon WHERE id = @id').run(
      changed,
    )
    realtime.publishWorkspaceUpdated(id)
    return findWorkspace.get({ id, user: user.id }) as Workspace
  })

  app.delete<IdParams>('/workspaces/:id', (request) => {
    const user = auth.requireSession(request)
    const { id } = request.params
    // Stricter than for editing: a manager who isn't the owner gets 403, though server
    // administrators still pass.
    requireManager(user, id, (role) => role === 'owner')
    // Must be read before the deletion, since afterwards there are no member rows left to tell who
    // has to be notified.
    const members = access.membersOf(id)
    transaction(() => deleteWorkspace(db, id))
    realtime.publishWorkspaceUpdated(id, members)
    for (const member of members) realtime.publishRightsChanged(member)
    return { success: true }
  })

  app.get<IdParams>('/workspaces/:id/members', (request) => {
    const user = auth.requireSession(request)
    const { id } = request.params
    const { role } = requireMember(user, id, 'read')
    // The comparison with 'owner' yields 0 for the owner and 1 for the rest, so the owner comes
    // first and the others follow by the time they joined.
    const members = db
      .prepare(
        `SELECT userId, username, email, workspace_members.role, joinedAt FROM workspace_members
         JOIN users ON users.id = userId WHERE workspaceId = ?
         ORDER BY workspace_members.role <> 'owner', joinedAt, username`,
      )
      .all(id) as WorkspaceMember[]
    // E-mail addresses are only visible to managers.
    return members.map((one) => (managesWorkspace(role) || one.userId === user.id ? one : { ...one, email: null }))
  })

  app.put<MemberParams>('/workspaces/:id/members/:userId', (request) => {
    const user = auth.requireSession(request)
    const { id, userId } = request.params
    requireMember(user, id, 'manage')
    const input = inputOf(request.body)
    const role = roleOf(input)
    transaction(() => {
      // Reads the old role inside the transaction, so the conflict check, the update and the
      // comparisons below work with the same state. Throws for the owner and for people who aren't
      // members.
      const before = requireChangeableRole(id, userId)
      refuseAccessConflict({ role }, { base: input.base, current: { role: before }, fields: [['role']] })
      db.prepare('UPDATE workspace_members SET role = ? WHERE workspaceId = ? AND userId = ?').run(role, id, userId)
      // True only when the new role lacks a right that the old one had. Going from a role with
      // 'manage' to one with 'read' sets a limit, so an old code can't bring the lost right back;
      // a promotion skips this.
      if (!hasRight(rightOfRole[role], rightOfRole[before])) invitationLimits.limitInWorkspace(userId, id)
      const isDemoted = hasRight(rightOfRole[before], 'manage') && !hasRight(rightOfRole[role], 'manage')
      // Narrower than the test above: only losing 'manage' counts, and managers who lower their
      // own role leave the codes as they are.
      if (isDemoted && userId !== user.id) invitationLimits.endCodesAbove(id, rightOfRole[role])
    })
    realtime.publishWorkspaceUpdated(id)
    realtime.publishRightsChanged(userId)
    return { success: true }
  })

  app.delete<MemberParams>('/workspaces/:id/members/:userId', (request) => {
    const user = auth.requireSession(request)
    const { id, userId } = request.params
    requireMember(user, id, 'manage')
    // Managers who remove themselves are treated as leaving, so the codes they know keep working
    // for others. Members without 'manage' use the leave route instead.
    if (userId === user.id) leave(id, userId)
    else removeMember(id, userId)
    return { success: true }
  })

  // Tells a manager beforehand what removing this member would end, without changing anything. For
  // the owner it fails with the same 409 as the removal itself.
  app.get<MemberParams>('/workspaces/:id/members/:userId/invitations', (request): KnownInvitations => {
    const user = auth.requireSession(request)
    const { id, userId } = request.params
    requireMember(user, id, 'manage')
    requireChangeableRole(id, userId)
    const invitations = countFolderLinks('notebook_invitations', userId, id)
    const ownLinks = countShares(userId, id) + countFolderLinks('notebook_publications', userId, id) + invitations
    // Leaving doesn't call endKnownInvitations, so for oneself there are no known codes or links
    // to announce.
    if (userId === user.id) return { knownCodes: 0, knownLinks: 0, ownLinks }
    // Folder invitations made by the member are already part of ownLinks and are subtracted to
    // avoid counting them twice. With 5 known links, 2 of them their own, the answer has 3 in
    // knownLinks and the 2 in ownLinks.
    const { knownCodes, knownLinks } = invitationLimits.countKnownInvitations(userId, id)
    // The member's own invitations end, while those of others get a new address.
    return { knownCodes, knownLinks: knownLinks - invitations, ownLinks }
  })

  app.post<IdParams>('/workspaces/:id/leave', { config: { invalidatesResponses: true } }, (request) => {
    const user = auth.requireSession(request)
    // Reading is enough, as nobody needs 'manage' to leave. The owner is stopped later, in
    // deleteMember.
    requireMember(user, request.params.id, 'read')
    leave(request.params.id, user.id)
    return { success: true }
  })

  app.get<IdParams>('/workspaces/:id/invites', (request) => {
    const user = auth.requireSession(request)
    requireMember(user, request.params.id, 'manage')
    return db
      .prepare(`${inviteQuery} WHERE workspaceId = ? ORDER BY createdAt DESC, id`)
      .all(request.params.id) as WorkspaceInvite[]
  })

  app.post<IdParams>('/workspaces/:id/invites', (request) => {
    const user = auth.requireSession(request)
    const workspaceId = request.params.id
    requireMember(user, workspaceId, 'manage')
    const input = inputOf(request.body)
    // The helpers for role, uses and expiry throw on bad input while this object is built, so
    // nothing has been stored by then.
    const invite = {
      id: randomUUID(),
      workspaceId,
      code: Array.from({ length: 10 }, () => codeCharacters[randomInt(codeCharacters.length)]).join(''),
      role: roleOf(input),
      maxUses: maxUsesOf(input),
      expiresAt: expiryOf(input),
      createdAt: serverTimestamp(),
    }
    db.prepare(
      `INSERT INTO workspace_invites (id, workspaceId, code, role, maxUses, expiresAt, createdAt)
       VALUES (@id, @workspaceId, @code, @role, @maxUses, @expiresAt, @createdAt)`,
    ).run(invite)
    // Read back rather than returned from memory: the row also has useCount, which the INSERT
    // leaves to the database, and inviteQuery omits workspaceId.
    return db.prepare(`${inviteQuery} WHERE id = ?`).get(invite.id) as WorkspaceInvite
  })

  app.delete<InviteParams>('/workspaces/:id/invites/:inviteId', (request) => {
    const user = auth.requireSession(request)
    const { id, inviteId } = request.params
    requireMember(user, id, 'manage')
    // Matching the workspace as well keeps a manager from deleting another workspace's invite by
    // its id; that case ends as a 404.
    const { changes } = db.prepare('DELETE FROM workspace_invites WHERE workspaceId = ? AND id = ?').run(id, inviteId)
    if (changes === 0) throw notFound()
    return { success: true }
  })

  app.post('/workspaces/join', (request) => {
    const user = auth.requireSession(request)
    // Forgives spaces and lower case, so " ab12cd34ef " finds the code AB12CD34EF.
    const code = untrimmedText(inputOf(request.body), 'code').trim().toUpperCase()
    // Comes before the lookup, so that wrong codes pass through the throttle too. recordSuccess is
    // reached only if the transaction didn't throw.
    joinThrottle.attempt(user.id)
    // Checking the limit and counting the use happen together, so two people can't both take the
    // last use.
    const joined = transaction(() => {
      const invite = db.prepare('SELECT * FROM workspace_invites WHERE code = ?').get(code) as StoredInvite | undefined
      // Tested before hasEnded: someone who is already a member is led to the workspace even by a
      // used-up code, and this costs no use.
      if (invite && access.membersOf(invite.workspaceId).includes(user.id)) {
        return { alreadyMember: true, workspaceId: invite.workspaceId }
      }
      if (!invite || hasEnded(invite)) throw unknownInvite()
      // Throws for removed members before useCount is raised, so a refused attempt uses nothing
      // up.
      const role = roleAfterJoining(user.id, invite)
      db.prepare('UPDATE workspace_invites SET useCount = useCount + 1 WHERE id = ?').run(invite.id)
      addMember(invite.workspaceId, user.id, role)
      return { workspaceId: invite.workspaceId }
    })
    joinThrottle.recordSuccess(user.id)
    if ('alreadyMember' in joined) return joined
    realtime.publishWorkspaceUpdated(joined.workspaceId)
    return { ...joined, workspace: findWorkspace.get({ id: joined.workspaceId, user: user.id }) as Workspace }
  })

  app.get<IdParams>('/workspaces/:id/features', (request) => {
    const user = auth.requireSession(request)
    requireMember(user, request.params.id, 'read')
    return featuresOf(request.params.id)
  })

  app.put<IdParams>('/workspaces/:id/features', (request) => {
    const user = auth.requireSession(request)
    const { id } = request.params
    const { role } = requireMember(user, id, 'read')
    // Managers may not switch modules, only the owner.
    if (role !== 'owner') throw forbidden()
    const input = mergeChange(inputOf(request.body))
    transaction(() => {
      for (const feature of features) {
        const isOn = flagOf(input, feature)
        // A module that the request doesn't mention keeps its state.
        if (isOn === undefined) continue
        // The table holds only what is switched off, so switching on deletes a row, and OR IGNORE
        // lets a module be switched off twice. Switching off tasks in a new workspace adds one
        // row, and featuresOf then reports tasks as false and the other five as true.
        const change = isOn
          ? 'DELETE FROM disabled_features WHERE workspaceId = ? AND feature = ?'
          : 'INSERT OR IGNORE INTO disabled_features (workspaceId, feature) VALUES (?, ?)'
        db.prepare(change).run(id, feature)
      }
    })
    realtime.publishWorkspaceUpdated(id)
    return featuresOf(id)
  })

  function featuresOf(workspaceId: string): WorkspaceFeatures {
    // pluck returns the bare names instead of row objects, which the includes test below depends
    // on. No rows means that everything is on.
    const disabled = db.prepare('SELECT feature FROM disabled_features WHERE workspaceId = ?').pluck().all(workspaceId)
    return Object.fromEntries(features.map((feature) => [feature, !disabled.includes(feature)])) as WorkspaceFeatures
  }

  function addMember(workspaceId: string, userId: string, role: WorkspaceRole): void {
    db.prepare('INSERT INTO workspace_members (workspaceId, userId, role, joinedAt) VALUES (?, ?, ?, ?)').run(
      workspaceId,
      userId,
      role,
      serverTimestamp(),
    )
  }

  /** The role after joining with a code. Returning members get no more rights than they last had. */
  function roleAfterJoining(userId: string, { code, role }: StoredInvite): WorkspaceRole {
    const right = invitationLimits.limitedRight(userId, code, rightOfRole[role])
    // The first role that fits within the limited right wins, so the order of assignableRoles
    // decides which one a returning member gets. If even the lowest doesn't fit, joining is
    // refused.
    const allowedRole = assignableRoles.find((given) => hasRight(right, rightOfRole[given]))
    if (allowedRole) return allowedRole
    throw new HttpError(403, 'MEMBER_REMOVED', {
      en: 'An administrator has removed you from this workspace. Please ask them for a new invite code.',
      zh: '管理员已将你移出该工作区，请向管理员索取新的邀请码',
    })
  }

  /** Counts the links to notes that the member has created and that open now. */
  function countShares(userId: string, workspaceId: string): number {
    const where = 'note_shares.userId = @userId AND notes.workspaceId = @workspaceId'
    // The query narrows by creator and workspace; whether a link still opens is decided
    // afterwards, row by row, with the access rules.
    return findShares({ db }, where, { userId, workspaceId }).filter((row) => isShareOpen({ access }, row)).length
  }

  /** Counts the links to folders that the member has created, and that are valid because they manage the folder. */
  function countFolderLinks(
    table: 'notebook_publications' | 'notebook_invitations',
    userId: string,
    workspaceId: string,
  ): number {
    // The table name can be put into the SQL because its type allows just two constants. Columns
    // are shaped as a Resource for access.may: a folder with the id n1 gets the node
    // "notebook:n1". Only publications are filtered by isActive.
    const folders = db
      .prepare(
        `SELECT notebooks.userId, workspaceId, 'notebook:' || id AS node
         FROM ${table} AS links JOIN notebooks ON id = notebookId
         WHERE links.userId = ? AND workspaceId = ? ${table === 'notebook_publications' ? 'AND isActive = 1' : ''}`,
      )
      .all(userId, workspaceId) as Resource[]
    return folders.filter((folder) => access.may({ id: userId }, 'manage', folder)).length
  }

  function leave(workspaceId: string, userId: string): void {
    transaction(() => {
      // Runs while the member row still exists, unlike in removeMember, where the row is gone by
      // then. Keep both orders. If deleteMember refuses the owner, the transaction takes the limit
      // back.
      invitationLimits.limitInWorkspace(userId, workspaceId)
      deleteMember(workspaceId, userId)
    })
    notifyRemoved(workspaceId, userId)
  }

  /** Removes a member. Invitation codes known to them stop working, also for other accounts. */
  function removeMember(workspaceId: string, userId: string): void {
    transaction(() => {
      invitationLimits.endKnownInvitations(userId, workspaceId)
      deleteMember(workspaceId, userId)
      invitationLimits.limitInWorkspace(userId, workspaceId)
    })
    notifyRemoved(workspaceId, userId)
  }

  function deleteMember(workspaceId: string, userId: string): void {
    // Called for its exceptions, not its result: it keeps both ways out from deleting the owner's
    // row.
    requireChangeableRole(workspaceId, userId)
    db.prepare('DELETE FROM workspace_members WHERE workspaceId = ? AND userId = ?').run(workspaceId, userId)
    // Comes after the DELETE, so the user's rights are already those without this membership.
    invitationLimits.endOwnLinks(userId)
  }

  function notifyRemoved(workspaceId: string, userId: string): void {
    // The removed user is named explicitly because they are no longer among the members.
    realtime.publishWorkspaceUpdated(workspaceId, [userId])
    realtime.publishRightsChanged(userId)
  }

  // Returns the current role if it may be changed or removed. People who aren't members give a
  // 404, and the owner a 409.
  function requireChangeableRole(workspaceId: string, userId: string): WorkspaceRole {
    const role = db
      .prepare('SELECT role FROM workspace_members WHERE workspaceId = ? AND userId = ?')
      .pluck()
      .get(workspaceId, userId) as WorkspaceRole | undefined
    if (!role) throw notFound()
    if (role !== 'owner') return role
    throw new HttpError(409, 'OWNER_ROLE_FIXED', {
      en: "The owner can't leave, and keeps every right. Delete the workspace instead.",
      zh: '所有者不能离开工作区，权限也不能更改；可以改为删除工作区',
    })
  }
}

function hasEnded({ maxUses, useCount, expiresAt }: StoredInvite): boolean {
  // With maxUses 3 a code still works at useCount 2 and has ended at 3; 0 skips this test.
  // Timestamps are compared as text, which needs both to come from serverTimestamp in a form that
  // sorts by time. Without an expiry date the second test never applies.
  return (maxUses > 0 && useCount >= maxUses) || (!!expiresAt && expiresAt <= serverTimestamp())
}

/**
 * One answer for all three cases, so a guesser doesn't learn that a code once existed.
 */
function unknownInvite(): HttpError {
  return invalid('This invite code is unknown, expired or used up.', '邀请码无效、已过期或已用尽', 'INVITE_INVALID')
}

const nameOf = (input: Input) => requiredText(input, 'name', 100)

/**
 * Leaves out fields that weren't sent instead of setting them to undefined, because callers spread
 * the result over defaults or stored values.
 */
function readDescription(input: Input): { description?: string; icon?: string } {
  const [description, icon] = [textOf(input, 'description'), textOf(input, 'icon')?.trim()]
  if ((description?.length ?? 0) > 1000) throw invalid('This description is too long.', '描述过长')
  if ([...(icon ?? '')].length > 16) throw invalid('The icon must be one emoji.', '图标必须是一个 emoji')
  return { ...(description !== undefined && { description }), ...(icon !== undefined && { icon }) }
}

function roleOf(input: Input): WorkspaceRole {
  const role = textOf(input, 'role')
  if (isAssignableRole(role)) return role
  throw invalid('There is no such role.', '角色无效')
}

/** The maximum number of uses; 0 means unlimited. */
function maxUsesOf(input: Input): number {
  const uses = numberOf(input, 'maxUses') ?? 0
  // Refuses fractions and NaN as well; 1,000,000 is still accepted.
  if (Number.isInteger(uses) && uses >= 0 && uses <= 1_000_000) return uses
  throw invalid('The number of uses must not be negative.', '使用次数不能为负数')
}

function expiryOf(input: Input): string | null {
  const text = textOf(input, 'expiresAt')
  // A missing or empty date means that the code doesn't expire.
  if (!text) return null
  const time = new Date(text)
  if (!isSupportedTime(time.getTime())) throw invalid('The end date is no date.', '有效期不是有效的时间')
  // Rewrites the date in the server's own format, which the text comparison in hasEnded relies on.
  return serverTimestamp(time)
}
