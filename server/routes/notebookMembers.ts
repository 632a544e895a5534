/*
 * Manages who may use a folder: its members, the invitation link by which people join, and rules
 * that override the rights of single users. Memberships and overrides are rows of `node_grants`,
 * told apart by `kind`, while invitations have a table of their own. Administrative routes first
 * demand the right to manage the folder. Changes run in a transaction, where a form can be
 * compared with what is stored by now, and users whose rights may have changed are notified after
 * it has returned.
 */
import type {
  NotebookPermissionOverride,
  NotebookPermissionOverrides,
  NotebookPermissionSummary,
  OverridePermission,
  OwnershipTransferResult,
} from '@/api/routes/publication'
import type { JoinedNotebook, NotebookShareInfo, NotebookShareLink } from '@/api/routes/sharing'
import { mergeChange } from '@/lib/mergeChange'
import { forbidden, HttpError, invalid, notFound } from '../httpError'
import type { StoredNotebook } from '../notes/folderFields'
import { findNotebook, listSharedNotebooks } from '../notes/folders'
import { createNodeLibrary } from '../notes/nodeLibrary'
import { createNotebookMembers } from '../notes/notebookMembers'
import { transferNotebookOwnership } from '../notes/ownershipTransfer'
import { flagOf, type Input, inputOf, textOf } from '../requests/input'
import { hasRight, permissionOf } from '../rights/access'
import { counterResetChange, refuseAccessConflict, removeGrant } from '../rights/accessConflicts'
import { linkBehindPassword, newShareToken } from '../rights/shareLinks'
import type { IdParams, RouteFamily } from '../services'
import type { Resource, Right, SignedInUser } from '../types'
import { expiryOf, refuseOutdatedForm } from './sharing'

interface UserParams {
  Params: { id: string; userId: string }
}

interface TokenParams {
  Params: { token: string }
}

/**
 * `userId` is the creator of the invitation, on whose rights its validity depends.
 */
type StoredInvitation = NotebookShareLink & { notebookId: string; userId: string }
type Role = 'viewer' | 'editor'

/**
 * The columns of an override row. Its right can be 'none', which denies access instead of granting
 * it.
 */
interface StoredOverride {
  right: Right | 'none'
  mayDownload: 0 | 1
  mayReshare: 0 | 1
}

const rightOfRole: Record<Role, Right> = { viewer: 'read', editor: 'write' }
/**
 * There are more rights than roles, so the way back loses detail: 'manage' is shown as 'editor',
 * like 'write'. Code that has to preserve a right must compare the stored right, not the role.
 */
const roleOfRight = (right: Right | 'none'): Role => (hasRight(right, 'write') ? 'editor' : 'viewer')
const overridePermissions: readonly OverridePermission[] = ['none', 'read', 'comment', 'write', 'manage']

/** Access to a folder and everything below it: members, invitations and permission overrides of single users. */
export const notebookMemberRoutes: RouteFamily = (app, services) => {
  const { auth, db, transaction } = services
  const library = createNodeLibrary(services)
  const { access } = library
  const members = createNotebookMembers(services)

  // Loads the folder and checks the right to manage it in one step, so no route works on a folder
  // it has not been allowed to change.
  const requireNotebook = (user: SignedInUser, id: string) => library.notebook(user, id, 'manage')

  /** Returns a user whose rights may be changed by the current one. */
  function requireSubject(user: SignedInUser, notebook: StoredNotebook, userId: string): string {
    members.checkSubject(user, userId, notebook)
    const subject = auth.userRow(userId)
    // A disabled user is answered like an unknown one.
    if (!subject || subject.isDisabled) throw notFound()
    return subject.id
  }

  function findMemberRight(userId: string, { node }: StoredNotebook): Right | 'none' | undefined {
    // Someone who has left the folder is no member here, even if their row still exists with
    // `isAway` set. `undefined` therefore means that there is no active membership.
    return db
      .prepare("SELECT right FROM node_grants WHERE userId = ? AND node = ? AND kind = 'member' AND isAway = 0")
      .pluck()
      .get(userId, node) as Right | 'none' | undefined
  }

  function findOverride(userId: string, { node }: StoredNotebook): StoredOverride | undefined {
    // Unlike the search for members, this also finds the rule of a user who is away, so such a
    // rule can still be compared, changed and removed.
    return db
      .prepare(
        "SELECT right, mayDownload, mayReshare FROM node_grants WHERE userId = ? AND node = ? AND kind = 'override'",
      )
      .get(userId, node) as StoredOverride | undefined
  }

  // Computes the rights of somebody other than the requesting user, from their id alone.
  const rightsOn = (userId: string, resource: Resource) => services.access.rightsOn({ id: userId }, resource)

  app.get('/notebooks/shared-with-me', (request) => listSharedNotebooks(services, auth.requireUser(request)))

  // ---- members ----

  app.get<IdParams>('/notebooks/:id/members', (request) => {
    const user = auth.requireUser(request)
    return members.list(user, requireNotebook(user, request.params.id))
  })

  app.get<IdParams>('/notebooks/:id/permission-summary', (request): NotebookPermissionSummary => {
    const user = auth.requireUser(request)
    const notebook = requireNotebook(user, request.params.id)
    return { members: members.list(user, notebook), admitted: members.listAdmitted(notebook) }
  })

  app.post<IdParams>('/notebooks/:id/members', { config: { skipsIdempotency: true } }, (request) => {
    const user = auth.requireUser(request)
    const notebook = requireNotebook(user, request.params.id)
    const input = inputOf(request.body)
    const subject = requireSubject(user, notebook, textOf(input, 'userId') ?? '')
    const role = roleOf(input)
    const right = rightOfRole[role]
    transaction(() => {
      const oldRight = findMemberRight(subject, notebook)
      // Someone who isn't a member yet has the role `null`. If another manager has added them
      // since the form was opened, the comparison below sees a role instead.
      const current = { role: oldRight ? roleOfRight(oldRight) : null }
      refuseAccessConflict({ role }, { base: input.base, current, fields: [['role']] })
      members.addMember(subject, notebook, right)
    })
    members.notify([subject])
    return { success: true }
  })

  /** Changes a member's role. Members who remain editors keep any additional rights. */
  app.patch<UserParams>('/notebooks/:id/members/:userId', (request) => {
    const user = auth.requireUser(request)
    const { id, userId } = request.params
    const notebook = requireNotebook(user, id)
    // Only the subject check is needed here, not `requireSubject`, so the role of a disabled user
    // can still be changed.
    members.checkSubject(user, userId, notebook)
    const input = inputOf(request.body)
    const role = roleOf(input)
    const right = rightOfRole[role]
    transaction(() => {
      const oldRight = findMemberRight(userId, notebook)
      // Changing a role does not create a membership, so a member who was removed meanwhile is not
      // brought back.
      if (!oldRight) throw notFound()
      refuseAccessConflict({ role }, { base: input.base, current: { role: roleOfRight(oldRight) }, fields: [['role']] })
      // Example: for a member with 'manage', the role 'editor' asks for 'write', which they have,
      // so nothing is written. The source of their grant stays as it is, too.
      if (right === 'write' && hasRight(oldRight, 'write')) return
      // Publications only add to the rights from above. A role that has to limit those becomes a direct one.
      const above = rightsOn(userId, { ...notebook, node: notebook.treeParent })?.right
      // Example: if the folder above gives 'write', the role 'viewer' has to hold the user down to
      // 'read', so it is a limit. If that folder gives just 'read' or nothing, there is nothing to
      // limit.
      const isLimit = right === 'read' && hasRight(above, 'comment')
      // Only the source 'publication' is ever replaced. A member who came by invitation keeps
      // 'invite_link' as their source, so that closing the link still removes them.
      const setGrant = db.prepare(
        `UPDATE node_grants SET right = ?, source = IIF(source = 'publication' AND ?, 'direct', source)
         WHERE userId = ? AND node = ? AND kind = 'member'`,
      )
      members.changeRights(userId, notebook, () => setGrant.run(right, isLimit ? 1 : 0, userId, notebook.node))
      // Comes after the update and inside the transaction, so that it judges the rights resulting
      // from the new grant.
      members.requireEffectiveRight(userId, notebook, right)
    })
    members.notify([userId])
    return { success: true }
  })

  app.delete<UserParams>('/notebooks/:id/members/:userId', (request) => {
    const user = auth.requireUser(request)
    const { id, userId } = request.params
    // Leaving needs no more than the right to read. It has to branch off before `checkSubject`,
    // which refuses changes to oneself.
    if (userId === user.id) {
      transaction(() => members.leave(user, library.notebook(user, id, 'read')))
      members.notify([userId])
      return { success: true }
    }
    const notebook = requireNotebook(user, id)
    members.checkSubject(user, userId, notebook)
    const { base } = inputOf(request.body)
    transaction(() => {
      const oldRight = findMemberRight(userId, notebook)
      const current = { role: oldRight && roleOfRight(oldRight) }
      const remove = () => members.remove(userId, notebook)
      // Both are passed as functions, so that `removeGrant` decides when the grant goes and when
      // the rights are read. A value computed here could only show the rights from before the
      // removal.
      removeGrant({ remove, readRights: () => rightsOn(userId, notebook), current, base })
    })
    members.notify([userId])
    return { success: true }
  })

  app.post<IdParams>('/notebooks/:id/transfer-owner', (request): OwnershipTransferResult => {
    // Asks for a session, whereas the other routes here accept whatever `requireUser` does.
    const user = auth.requireSession(request)
    const target = textOf(inputOf(request.body), 'targetUserId') ?? ''
    const { before, memberIds } = transaction(() => {
      const before = requireNotebook(user, request.params.id)
      // Managers get past `requireNotebook` as well, so ownership is checked separately. A folder
      // in a workspace can't be handed over this way, even by the user who created it.
      if (before.workspaceId !== null || before.userId !== user.id) throw forbidden()
      // Collected before the transfer, so that everybody who was on the list then is notified
      // afterwards.
      const memberIds = members.list(user, before).map(({ userId }) => userId)
      // The list of members includes the owner, so being on it is not enough: the owner has to be
      // ruled out as a target separately.
      if (target === user.id || !memberIds.includes(target)) {
        throw invalid('Only a collaborator can become the owner.', '只能转交给协作者', 'NOT_A_MEMBER')
      }
      // Another manager may have removed them in the meantime.
      members.requireEffectiveRight(target, before, 'read')
      // `requireSubject` also turns away a target whose account has been disabled, although they
      // may still be on the list.
      transferNotebookOwnership(db, before, requireSubject(user, before, target))
      return { before, memberIds }
    })
    members.notify(memberIds)
    // `before` describes the folder's old place. A folder that lay inside another one leaves it
    // with the transfer.
    return { detachedFromParent: before.treeParent !== null }
  })

  // ---- the invitation ----

  /** The invitation of a folder, or null if its creator may no longer invite people. */
  function findValidInvitation(notebook: StoredNotebook | undefined): StoredInvitation | null {
    // May be called without a folder: no row matches then, and the result is null.
    const found = db.prepare('SELECT * FROM notebook_invitations WHERE notebookId = ?').get(notebook?.id) as
      | StoredInvitation
      | undefined
    // The creator is checked at every use. Disabling their account or taking 'manage' from them
    // thus stops the link at once, although its row remains.
    const isValid =
      notebook &&
      found &&
      !auth.userRow(found.userId)?.isDisabled &&
      access.may({ id: found.userId }, 'manage', notebook)
    return isValid ? found : null
  }

  function describeInvitation(notebook: StoredNotebook): NotebookShareLink | null {
    const invitation = findValidInvitation(notebook)
    if (!invitation) return null
    // The fields are picked one by one, so the ids of the folder and of the creator stay out of
    // the answer.
    const { token, role, maxUses, useCount, expiresAt } = invitation
    const isBehindPassword = access.isBehindPassword(notebook.node)
    return { token, role, maxUses, useCount, expiresAt, isBehindPassword }
  }

  app.get<IdParams>('/notebooks/:id/share-link', (request) => {
    const user = auth.requireUser(request)
    return describeInvitation(requireNotebook(user, request.params.id))
  })

  app.post<IdParams>('/notebooks/:id/share-link', (request) => {
    const user = auth.requireUser(request)
    const notebook = requireNotebook(user, request.params.id)
    // Sent settings come last and win over the defaults: `{ maxUses: 5 }` gives a viewer link for
    // five people without an expiry.
    const settings = { role: 'viewer', maxUses: null, expiresAt: null, ...invitationSettings(inputOf(request.body)) }
    return transaction(() => {
      // Only an invitation that still works stands in the way. One whose creator has lost their
      // rights counts as absent and is replaced below.
      if (findValidInvitation(notebook)) {
        const message = { en: 'This notebook has an invitation link already.', zh: '该笔记本已有邀请链接' }
        throw new HttpError(409, 'SHARE_LINK_EXISTS', message)
      }
      // REPLACE clears away the row of an invitation that is no longer valid. `useCount` isn't
      // named, so the new link starts from the column's default and not from the old count.
      db.prepare(
        `INSERT OR REPLACE INTO notebook_invitations (notebookId, userId, token, role, maxUses, expiresAt)
         VALUES (@id, @userId, @token, @role, @maxUses, @expiresAt)`,
      ).run({ ...settings, id: notebook.id, userId: user.id, token: newShareToken() })
      return describeInvitation(notebook)
    })
  })

  app.patch<IdParams>('/notebooks/:id/share-link', (request) => {
    const user = auth.requireUser(request)
    const notebook = requireNotebook(user, request.params.id)
    // The body is kept as it was sent beside the merged one, because the checks in the transaction
    // need its `base`.
    const sent = inputOf(request.body)
    const input = mergeChange(sent)
    const changes: Partial<StoredInvitation> = invitationSettings(input)
    // Clients can ask for a reset of the counter or a new token, but can't choose the value of
    // either.
    if (input.resetUses === true) changes.useCount = 0
    if (input.rotateToken === true) changes.token = newShareToken()
    return transaction(() => {
      const before = findValidInvitation(notebook)
      // Has to come before the 404. A form for a link that was closed or replaced in the meantime
      // then gets an answer that says so, instead of a plain "not found".
      refuseOutdatedForm(sent, before?.token)
      if (!before) throw notFound()
      // The reset is added for the conflict check only. What gets stored comes from `changes`.
      const change = { ...input, ...counterResetChange(input.resetUses, 'maxUses') }
      refuseAccessConflict(change, {
        base: sent.base,
        current: before,
        fields: [['role'], ['maxUses'], ['expiresAt']],
      })
      // All settings are written, with the stored row filling the gaps: if just `maxUses` is sent,
      // token, role, counter and expiry are written back unchanged.
      db.prepare(
        `UPDATE notebook_invitations SET token = @token, role = @role, maxUses = @maxUses, useCount = @useCount,
           expiresAt = @expiresAt WHERE notebookId = @notebookId`,
      ).run({ ...before, ...changes })
      return describeInvitation(notebook)
    })
  })

  app.delete<IdParams>('/notebooks/:id/share-link', (request) => {
    const user = auth.requireUser(request)
    const notebook = requireNotebook(user, request.params.id)
    // Closing the link also removes the people who joined by it, in the same transaction, so
    // nobody keeps access through a link that is gone. Members who were added directly stay.
    const deleted = transaction(() => {
      db.prepare('DELETE FROM notebook_invitations WHERE notebookId = ?').run(notebook.id)
      return members.removeJoined(notebook, 'invite_link')
    })
    members.notify(deleted)
    return { success: true }
  })

  // Resolves a token for both the preview and the join, so the two refuse for the same reasons. A
  // token that is unknown, belongs to a deleted folder or has lost its creator's backing gives the
  // same 404; expiry and a password on the folder have answers of their own.
  function requireInvitation(token: string) {
    const notebookId = db.prepare('SELECT notebookId FROM notebook_invitations WHERE token = ?').pluck().get(token)
    const notebook = typeof notebookId === 'string' ? findNotebook(db, notebookId) : undefined
    const invitation = findValidInvitation(notebook)
    if (!notebook || notebook.isDeleted || !invitation) {
      throw new HttpError(404, 'NOT_FOUND', {
        en: 'This invitation does not exist, or was closed.',
        zh: '邀请链接不存在或已关闭',
      })
    }
    // The link is closed from the very moment of its expiry on. `null` means that it has none.
    if (invitation.expiresAt !== null && Date.parse(invitation.expiresAt) <= Date.now()) {
      throw new HttpError(410, 'SHARE_EXPIRED', { en: 'This invitation has expired.', zh: '邀请链接已过期' })
    }
    if (access.isBehindPassword(notebook.node)) throw linkBehindPassword()
    return { notebook, invitation }
  }

  app.get<TokenParams>('/notebooks/share/:token', (request): NotebookShareInfo => {
    // The user isn't needed for the answer, but people have to be signed in to look at an
    // invitation.
    auth.requireUser(request)
    const { notebook, invitation } = requireInvitation(request.params.token)
    const { name, icon } = notebook
    return { name, icon, ...members.ownerNames(notebook), role: invitation.role }
  })

  app.post<TokenParams>(
    '/notebooks/share/:token/join',
    { config: { skipsIdempotency: true } },
    (request): JoinedNotebook => {
      const user = auth.requireUser(request)
      const joined = transaction(() => {
        // Resolved inside the transaction, so that the link is checked, used and counted against
        // the same state.
        const { notebook, invitation } = requireInvitation(request.params.token)
        const right = rightOfRole[invitation.role as Role]
        const isNew = members.join(user, notebook, {
          source: 'invite_link',
          invitation: invitation.token,
          right,
          mayDownload: 1,
          mayReshare: 0,
        })
        // Joining again is not counted. With a limit of one, the person who took the only place
        // can open the link repeatedly and still gets a normal answer.
        if (!isNew) return notebook
        // The limit is part of the condition, so checking and counting are one step. With
        // `maxUses` 1 the first person raises `useCount` from 0 to 1; for the next one `1 < 1`
        // fails and no row changes.
        const { changes } = db
          .prepare(
            `UPDATE notebook_invitations SET useCount = useCount + 1
           WHERE notebookId = ? AND (maxUses IS NULL OR useCount < maxUses)`,
          )
          .run(notebook.id)
        // The membership has been written by now. Throwing inside the transaction is what takes it
        // back.
        if (changes === 0) {
          throw new HttpError(403, 'SHARE_EXHAUSTED', {
            en: 'As many people have joined by this link as its owner allows.',
            zh: '通过此链接加入的人数已达上限',
          })
        }
        return notebook
      })
      members.notify([user.id])
      return { success: true, notebookId: joined.id }
    },
  )

  // ---- permission overrides ----

  app.get<IdParams>('/notebooks/:id/permission-overrides', (request): NotebookPermissionOverrides => {
    const notebook = requireNotebook(auth.requireUser(request), request.params.id)
    const rows = db
      .prepare(
        `SELECT userId, displayName, username, right AS permission, mayDownload AS allowDownload,
           mayReshare AS allowReshare, isAway
         FROM node_grants JOIN users ON users.id = userId
         WHERE node = ? AND kind = 'override' ORDER BY node_grants.createdAt, username`,
      )
      .all(notebook.node) as (Omit<NotebookPermissionOverride, 'permission'> & { permission: Right | 'none' })[]
    // `isAway` is taken out of the row first, so that it appears only where it is put back below.
    const direct = rows.map(({ permission, isAway, ...row }) => ({
      ...row,
      permission: permissionOf(permission),
      // Overrides are suspended while their user has left, except those that deny access.
      ...(isAway && permission !== 'none' && { isAway }),
    }))
    // Asks whether a rule for any user exists further up. The search starts at the parent, since
    // the folder's own rules are already in `direct`.
    const findOverrideOn = db.prepare("SELECT 1 FROM node_grants WHERE node = ? AND kind = 'override'").pluck()
    const ancestors = access.pathOf(notebook.treeParent)
    return { direct, inheritsFromParent: ancestors.some((node) => !!findOverrideOn.get(node)) }
  })

  app.put<UserParams>('/notebooks/:id/permission-overrides/:userId', (request) => {
    const user = auth.requireUser(request)
    const notebook = requireNotebook(user, request.params.id)
    const sent = inputOf(request.body)
    const input = mergeChange(sent)
    const subject = requireSubject(user, notebook, request.params.userId)
    transaction(() => {
      const before = findOverride(subject, notebook)
      // A `base` means that the form was opened on an existing rule. Saving it now would create
      // that rule anew.
      if (sent.base && !before) {
        throw new HttpError(409, 'RULE_REMOVED', {
          en: 'This rule was removed meanwhile, and stays removed.',
          zh: '此规则已被删除，未重新添加',
        })
      }
      // The opposite case: the form was opened to add a rule, and would overwrite one that its
      // user hasn't seen.
      if (sent.isNew === true && before) {
        throw new HttpError(409, 'RULE_EXISTS', {
          en: 'There is a rule for them by now. Please look at it first.',
          zh: '该用户已有独立权限规则，请先核对',
        })
      }
      const current = { permission: before && permissionOf(before.right) }
      refuseAccessConflict(input, { base: sent.base, current, fields: [['permission']] })
      const permission = textOf(input, 'permission') as OverridePermission | undefined
      // What isn't sent keeps its stored value: `{ permission: 'read' }` on a rule that forbids
      // downloads goes on forbidding them. Without a stored rule the permission has to be sent, or
      // the next check refuses.
      const right = permission ?? before?.right
      // Only a sent permission is compared with the list; the stored right is taken as it is.
      if (!right || (permission && !overridePermissions.includes(permission))) {
        throw invalid('There is no such permission.', '权限无效')
      }
      const mayDownload = flagOf(input, 'allowDownload') ?? before?.mayDownload
      const mayReshare = flagOf(input, 'allowReshare') ?? before?.mayReshare
      members.setGrant(subject, notebook, { kind: 'override', right, mayDownload, mayReshare })
    })
    members.notify([subject])
    return { success: true }
  })

  app.delete<UserParams>('/notebooks/:id/permission-overrides/:userId', (request) => {
    const user = auth.requireUser(request)
    const { id, userId } = request.params
    const notebook = requireNotebook(user, id)
    // As with roles, disabled users are accepted here, so that their rules can be removed.
    members.checkSubject(user, userId, notebook)
    const { base } = inputOf(request.body)
    transaction(() => {
      const storedOverride = findOverride(userId, notebook)
      // All three settings of the rule are handed over, not just the permission, and are
      // `undefined` if the rule is gone already.
      const current = {
        permission: storedOverride && permissionOf(storedOverride.right),
        allowDownload: storedOverride?.mayDownload,
        allowReshare: storedOverride?.mayReshare,
      }
      // Names the kind, so that the rule goes and a membership of the same user isn't meant.
      const remove = () => members.remove(userId, notebook, 'override')
      removeGrant({ remove, readRights: () => rightsOn(userId, notebook), current, base })
    })
    members.notify([userId])
    return { success: true }
  })
}

/**
 * A missing role is refused like an unknown one. Callers for whom it is optional have to check
 * first whether it was sent.
 */
function roleOf(input: Input): Role {
  const role = textOf(input, 'role')
  if (role === 'viewer' || role === 'editor') return role
  throw invalid('There is no such role.', '角色无效')
}

/** Reads the sent settings. `null` removes the expiry or the limit. */
function invitationSettings(input: Input): Partial<Pick<NotebookShareLink, 'role' | 'maxUses' | 'expiresAt'>> {
  const { role, maxUses } = input
  const expiresAt = expiryOf(input)
  // `undefined` means "not sent" and `null` "no limit", and both pass. 0, 2.5 and the string '5'
  // are refused.
  if (maxUses !== undefined && maxUses !== null && !(Number.isSafeInteger(maxUses) && (maxUses as number) > 0)) {
    throw invalid('The maximum number of joins must be a positive whole number.', '最大加入人数必须是正整数')
  }
  // Settings that weren't sent are left out altogether. As `undefined` they would overwrite the
  // defaults or the stored row when callers spread this object over them.
  return {
    ...(role !== undefined && { role: roleOf(input) }),
    ...(maxUses !== undefined && { maxUses: maxUses as number | null }),
    ...(expiresAt !== undefined && { expiresAt }),
  }
}
