/*
 * Lets signed-in users look up others and give, change or take away their role on a node. Clients
 * speak of roles while the database stores rights, and one table translates in both directions.
 * Changes check the manager's right first, then compare the stored role with the one the client
 * last saw, and write within the same transaction. Affected users are notified only afterwards.
 */
import type { User } from '@/api/records'
import type { NodeMember, NodeRole } from '@/api/routes/tree'
import { HttpError, invalid, notFound } from '../httpError'
import { createNodeLibrary } from '../notes/nodeLibrary'
import { createNotebookMembers, ownPermissionError } from '../notes/notebookMembers'
import { inputOf, textOf } from '../requests/input'
import { refuseAccessConflict, removeGrant } from '../rights/accessConflicts'
import type { IdParams, RouteFamily } from '../services'
import type { Right, SignedInUser, Space } from '../types'

interface MemberParams {
  Params: { id: string; subject: string }
}

/**
 * Each role has a right of its own, which `presetOf` relies on when it searches this table
 * backwards.
 */
const rightOfPreset: Record<NodeRole, Right> = {
  readonly: 'read',
  editor: 'write',
  maintainer: 'maintain',
  admin: 'manage',
}

const maxSearchResults = 50

/** Finds users and manages their rights on a node and everything below it. */
export const permissionRoutes: RouteFamily = (app, services) => {
  const { auth, db, transaction, realtime } = services
  const library = createNodeLibrary(services)
  const { access } = library
  const members = createNotebookMembers(services)
  // A grant marked `isAway` counts only if it is a denial. Both the single lookup and the member
  // list use this condition, so they agree on who has a role.
  const grantFilter = "kind = 'member' AND (isAway = 0 OR right = 'none')"
  const findRight = db.prepare(`SELECT right FROM node_grants WHERE userId = ? AND node = ? AND ${grantFilter}`).pluck()

  /** E-mail addresses have to match completely, so that they can't be collected with this search. */
  app.get<{ Querystring: { q?: string } }>('/users/search', (request) => {
    auth.requireSession(request)
    const sought = (request.query.q ?? '').trim().toLowerCase()
    // `instr` takes the text literally, so `%` and `_` aren't wildcards as they would be with
    // LIKE. The first sort key is 0 for names that begin with the text, so `ling` lists `lingo`
    // before `darling`.
    return db
      .prepare(
        `SELECT id, username, displayName, avatarUrl FROM users
         WHERE isDisabled = 0 AND (
           instr(lower(username), @sought) OR instr(lower(displayName), @sought) OR lower(email) = @sought)
         ORDER BY instr(lower(username), @sought) <> 1, username LIMIT ${maxSearchResults}`,
      )
      .all({ sought }) as Pick<User, 'id' | 'username' | 'displayName' | 'avatarUrl'>[]
  })

  app.get<IdParams>('/knowledge-tree/nodes/:id/permissions', (request) => {
    const user = auth.requireSession(request)
    const node = library.node(user, request.params.id, 'manage')
    const rows = db
      .prepare(
        `SELECT userId, right, displayName, username, email, avatarUrl
         FROM node_grants JOIN users ON users.id = userId
         WHERE node = ? AND ${grantFilter} ORDER BY node_grants.createdAt, username`,
      )
      .all(node.node) as (Omit<NodeMember, 'rolePreset'> & { right: Right | 'none' })[]
    const direct = rows.map(({ right, ...member }): NodeMember => {
      // Other managers get null in place of the address; only administrators and the members
      // themselves see it.
      const canSeeEmail = user.role === 'admin' || member.userId === user.id
      return { ...member, email: canSeeEmail ? member.email : null, rolePreset: presetOf(right) }
    })
    // False only for a top-level node of a personal space. Inside a workspace even a top-level
    // node has rights that come from the membership.
    return { direct, inheritsFromParent: node.treeParent !== null || node.workspaceId !== null }
  })

  app.put<IdParams>('/knowledge-tree/nodes/:id/permissions', (request) => {
    const user = auth.requireSession(request)
    const input = inputOf(request.body)
    const subject = textOf(input, 'subject') ?? ''
    const preset = textOf(input, 'rolePreset') ?? ''
    const node = library.node(user, request.params.id, 'manage')
    // Looks at own keys only, so inherited names such as `toString` are refused. The cast in the
    // next line depends on this check.
    if (!Object.hasOwn(rightOfPreset, preset)) throw invalid('There is no such role.', '角色无效')
    const right = rightOfPreset[preset as NodeRole]
    // Reading the current role, comparing it and writing the new one belong together. Outside a
    // transaction another manager's change could slip in between and be overwritten unnoticed.
    transaction(() => {
      checkSubject(user, subject, node)
      const subjectUser = auth.userRow(subject)
      if (!subjectUser || subjectUser.isDisabled) throw notFound()
      const currentRight = findRight.get(subject, node.node) as Right | 'none' | undefined
      // A request based on an existing role is a change. It must not add a user who was removed since.
      if (input.base && inputOf(input.base).rolePreset !== null && !currentRight) throw memberRemoved()
      const current = { rolePreset: currentRight ? presetOf(currentRight) : null }
      refuseAccessConflict({ rolePreset: preset }, { base: input.base, current, fields: [['rolePreset']] })
      members.addMember(subject, node, right, true)
    })
    // Sent after the transaction, so that clients reloading at once already read the new rights.
    realtime.publishRightsChanged(subject)
    return { success: true }
  })

  app.delete<MemberParams>('/knowledge-tree/nodes/:id/permissions/:subject', (request) => {
    const user = auth.requireSession(request)
    const { id, subject } = request.params
    // Removing oneself means leaving, which takes only `read`. Removing anyone else requires
    // `manage`.
    if (subject === user.id) {
      transaction(() => members.leave(user, library.node(user, id, 'read')))
      members.notify([subject])
      return { success: true }
    }
    const node = library.node(user, id, 'manage')
    const { base } = inputOf(request.body)
    // The role is read in the same transaction as its removal, so `base` is compared with what is
    // really being removed.
    transaction(() => {
      const currentRight = findRight.get(subject, node.node) as Right | 'none' | undefined
      const current = { rolePreset: currentRight && presetOf(currentRight) }
      // Handed over as a function, like the removal itself, so `removeGrant` decides when the
      // rights are read.
      const readRights = () => services.access.rightsOn({ id: subject }, node)
      removeGrant({ remove: () => members.remove(subject, node), readRights, current, base })
    })
    realtime.publishRightsChanged(subject)
    return { success: true }
  })

  // Refuses two subjects whose role can't be set: oneself and the owner. The order matters for
  // owners naming themselves, who get the error about their own permissions.
  function checkSubject(user: SignedInUser, subject: string, space: Space): void {
    if (subject === user.id) throw ownPermissionError()
    if (!access.isOwner({ id: subject }, space)) return
    throw invalid('The owner already has all permissions.', '所有者已拥有全部权限', 'OWNER_ROLE_FIXED')
  }
}

function memberRemoved(): HttpError {
  return new HttpError(404, 'MEMBER_REMOVED', {
    en: 'This member was removed meanwhile, and stays removed.',
    zh: '该成员已被移除，未重新添加',
  })
}

/**
 * Translates a stored right back into a role, such as `write` into `editor`. A denial stays
 * `none`, and a right without a role of its own is shown as `readonly`.
 */
function presetOf(right: Right | 'none'): NodeMember['rolePreset'] {
  if (right === 'none') return right
  const presets = Object.entries(rightOfPreset) as [NodeRole, Right][]
  return presets.find(([, given]) => given === right)?.[0] ?? 'readonly'
}
