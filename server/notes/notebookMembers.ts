import type { AdmittedUser } from '@/api/routes/publication'
import type { NotebookMember } from '@/api/routes/sharing'
import { HttpError, invalid, notFound } from '../httpError'
import { hasRight } from '../rights/access'
import { isMorePermissive } from '../rights/accessConflicts'
import { createInvitationLimits } from '../rights/invitationLimits'
import type { Services } from '../services'
import type { NodeKey, Resource, Right, SignedInUser } from '../types'
import type { StoredNotebook } from './folderFields'
import { serverTimestamp } from './time'
import { subtree } from './tree'

type SharedNode = Resource & { node: NodeKey }

interface Grant {
  kind: 'member' | 'override'
  right: Right | 'none'
  mayDownload?: 0 | 1
  mayReshare?: 0 | 1
}

/** How a user joined without being added by a member. */
type JoinSource = 'invite_link' | 'publication'

interface Offer {
  source: JoinSource
  /** The link's token. */
  invitation: string
  right: Right
  mayDownload: 0 | 1
  mayReshare: 0 | 1
}

/** The members of folders. Each has a grant on the folder, whose `source` says how they joined. */
export function createNotebookMembers({ auth, db, access, realtime }: Services) {
  const limits = createInvitationLimits({ db, access })

  function ownerOf({ userId, workspaceId }: StoredNotebook): string {
    if (workspaceId === null) return userId
    const find = db.prepare("SELECT userId FROM workspace_members WHERE workspaceId = ? AND role = 'owner'").pluck()
    return find.get(workspaceId) as string
  }

  function ownerNames(notebook: StoredNotebook) {
    const owner = auth.userRow(ownerOf(notebook))
    return { ownerDisplayName: owner?.displayName ?? null, ownerUsername: owner?.username ?? '' }
  }

  /** The owner comes first. */
  function list(reader: SignedInUser, notebook: StoredNotebook): NotebookMember[] {
    const rows = db
      .prepare(
        `SELECT users.id AS userId, right, source, displayName, username, email, avatarUrl FROM (
           SELECT @owner AS userId, 'owner' AS right, 'direct' AS source, '' AS createdAt
           UNION ALL SELECT userId, right, source, createdAt FROM node_grants
             WHERE node = @node AND kind = 'member' AND isAway = 0 AND userId <> @owner
         ) AS members JOIN users ON users.id = members.userId
         ORDER BY right = 'owner' DESC, members.createdAt, username`,
      )
      .all({ owner: ownerOf(notebook), node: notebook.node }) as (NotebookMember & { right: Right | 'owner' })[]
    return rows.map(({ right, ...member }) => {
      const canSeeEmail = reader.role === 'admin' || member.userId === reader.id
      const role = right === 'owner' ? 'owner' : hasRight(right, 'write') ? 'editor' : 'viewer'
      return { ...member, email: canSeeEmail ? member.email : null, role }
    })
  }

  /** Users who can open the folder without being members: through the workspace, or a grant on a folder above. */
  function listAdmitted(notebook: StoredNotebook): AdmittedUser[] {
    const rows = db
      .prepare(
        `WITH team AS (SELECT userId FROM workspace_members WHERE workspaceId = @workspaceId)
         SELECT id AS userId, displayName, username, avatarUrl, IIF(id IN team, 'workspace', 'grant') AS source FROM users
         WHERE id IN (SELECT userId FROM team
             UNION SELECT userId FROM node_grants WHERE node IN (SELECT value FROM json_each(@path)))
           AND id <> @owner AND isDisabled = 0
           AND id NOT IN (SELECT userId FROM node_grants WHERE node = @node AND kind = 'member' AND isAway = 0)
         ORDER BY username`,
      )
      .all({
        workspaceId: notebook.workspaceId,
        path: JSON.stringify(access.pathOf(notebook.node)),
        owner: ownerOf(notebook),
        node: notebook.node,
      }) as Omit<AdmittedUser, 'permission'>[]
    return rows.flatMap((person) => {
      const right = access.rightsOn({ id: person.userId }, notebook)?.right
      return right ? { ...person, permission: right === 'maintain' ? 'write' : right } : []
    })
  }

  /** Throws if `subject` is the owner or the user themselves, whose rights can't be changed. */
  function checkSubject(user: SignedInUser, subject: string, notebook: StoredNotebook): void {
    if (subject === ownerOf(notebook)) {
      throw invalid('The owner already has all permissions.', '所有者已拥有全部权限', 'OWNER_ROLE_FIXED')
    }
    if (subject === user.id) throw ownPermissionError()
  }

  /**
   * Sets a grant. Call inside a transaction. Deletes the override that was suspended when the user left. If the user
   * has fewer rights than before, old links don't restore them (see `changeRights`).
   */
  function setGrant(userId: string, shared: SharedNode, { kind, right, mayDownload = 1, mayReshare = 0 }: Grant): void {
    changeRights(userId, shared, () => {
      db.prepare(
        `DELETE FROM node_grants
         WHERE userId = ? AND node = ? AND kind = 'override' AND isAway = 1 AND right <> 'none'`,
      ).run(userId, shared.node)
      db.prepare(
        `INSERT INTO node_grants (node, userId, kind, right, mayDownload, mayReshare, createdAt)
         VALUES (@node, @userId, @kind, @right, @mayDownload, @mayReshare, @now)
         ON CONFLICT DO UPDATE SET right = excluded.right, mayDownload = excluded.mayDownload,
           mayReshare = excluded.mayReshare, source = 'direct', isAway = 0`,
      ).run({ kind, right, mayDownload, mayReshare, node: shared.node, userId, now: serverTimestamp() })
      reactivateBelow(userId, shared.node, right, ['override'])
    })
  }

  /** Call inside a transaction. Throws if an override limits the user to less than the role promises. */
  function addMember(userId: string, shared: SharedNode, right: Right, mayDownload = false): void {
    setGrant(userId, shared, { kind: 'member', right })
    requireEffectiveRight(userId, shared, right, mayDownload)
  }

  function requireEffectiveRight(userId: string, shared: SharedNode, right: Right, mayDownload = false): void {
    const userRights = access.rightsOn({ id: userId }, shared)
    if (userRights && hasRight(userRights.right, right) && (userRights.mayDownload || !mayDownload)) return
    // The folder is locked for users who joined its publication. Their role counts again without the password.
    if (!userRights && !access.isDenied(userId, shared.node)) return
    throw userRights ? limitedByRule() : closedByRule()
  }

  /** Reactivates the suspended grants of a returning user below the node, except those that exceed `right`. */
  function reactivateBelow(
    userId: string,
    node: NodeKey,
    right: Right | 'none',
    kinds: readonly Grant['kind'][],
  ): void {
    const find = db.prepare('SELECT node, kind, right FROM node_grants WHERE userId = ? AND isAway = 1')
    const reactivate = db.prepare('UPDATE node_grants SET isAway = 0 WHERE userId = ? AND node = ? AND kind = ?')
    for (const suspended of find.all(userId) as { node: NodeKey; kind: Grant['kind']; right: Right }[]) {
      const isBelow = kinds.includes(suspended.kind) && access.pathOf(suspended.node).includes(node)
      if (isBelow && hasRight(right, suspended.right)) reactivate.run(userId, suspended.node, suspended.kind)
    }
  }

  /** The user leaves a shared branch. Call inside a transaction. Suspends their grants below it until they return. */
  function leave(user: SignedInUser, shared: SharedNode): void {
    if (access.sharedRoot(user, shared) !== shared.node) throw ownPermissionError()
    limits.limitLinksBelow(user.id, shared.node)
    db.prepare("DELETE FROM node_grants WHERE userId = ? AND node = ? AND kind = 'member'").run(user.id, shared.node)
    db.prepare('UPDATE node_grants SET isAway = 1 WHERE userId = ? AND node IN (SELECT value FROM json_each(?))').run(
      user.id,
      JSON.stringify(subtree(db, shared.node)),
    )
    limits.endOwnLinks(user.id)
  }

  /**
   * Call inside a transaction. Returns false if the user had the rights already. Never reduces rights, replaces an
   * assigned role, or restores rights that were withdrawn after the user knew the link.
   */
  function join(user: SignedInUser, notebook: StoredNotebook, { source, invitation, ...offer }: Offer): boolean {
    const override = db
      .prepare("SELECT right FROM node_grants WHERE userId = ? AND node = ? AND kind = 'override' AND isAway = 1")
      .pluck()
      .get(user.id, notebook.node) as Right | 'none' | undefined
    const remaining = limits.limitedRight(user.id, invitation, offer.right)
    const right = override && remaining !== 'none' && !hasRight(override, remaining) ? override : remaining
    const currentSource = db
      .prepare("SELECT source FROM node_grants WHERE userId = ? AND node = ? AND kind = 'member' AND isAway = 0")
      .pluck()
      .get(user.id, notebook.node) as NotebookMember['source']
    const currentRight = access.rightsOn(user, notebook)?.right
    // Invited users keep their access when the publication ends, and in locked folders.
    const isInvitedNow = source === 'invite_link' && currentSource === 'publication' && currentRight === right
    if (!isInvitedNow && hasRight(currentRight, right === 'none' ? offer.right : right)) return false
    if (right === 'none' || access.isDenied(user.id, notebook.node)) throw accessLimited()
    const isAssigned = currentSource === 'direct' || (currentSource === 'invite_link' && source === 'publication')
    if (!isAssigned) {
      db.prepare(
        `INSERT INTO node_grants (node, userId, kind, right, mayDownload, mayReshare, source, createdAt)
         VALUES (@node, @userId, 'member', @right, @mayDownload, @mayReshare, @source, @now)
         ON CONFLICT DO UPDATE SET right = excluded.right, mayDownload = excluded.mayDownload,
           mayReshare = excluded.mayReshare, source = excluded.source, isAway = 0`,
      ).run({ ...offer, right, source, node: notebook.node, userId: user.id, now: serverTimestamp() })
      // Through a link that they knew before they left, the user gets their former roles back.
      const isReturning = limits.isLimited(user.id, invitation)
      reactivateBelow(user.id, notebook.node, right, isReturning ? ['override', 'member'] : ['override'])
    }
    // An override or an assigned role gives the user less than the link.
    if (hasRight(access.rightsOn(user, notebook)?.right, right)) return currentSource === undefined
    throw accessLimited()
  }

  /**
   * Gives the members who joined a publication what it offers now, except roles that were set by hand. Like `join`, never
   * restores rights that were withdrawn. Returns the users to notify.
   */
  function updateJoined(
    { node }: StoredNotebook,
    offeredBefore: Right | undefined,
    { invitation, ...offer }: Omit<Offer, 'source'>,
  ): string[] {
    const joined = "node = @node AND kind = 'member' AND source = 'publication'"
    const members = db.prepare(`SELECT userId, right FROM node_grants WHERE ${joined}`).all({ node })
    const update = db.prepare(
      `UPDATE node_grants SET right = @right, mayDownload = @mayDownload, mayReshare = @mayReshare
       WHERE ${joined} AND userId = @userId`,
    )
    return (members as { userId: string; right: Right }[]).map(({ userId, right }) => {
      const isSetByHand = right !== offeredBefore
      const isWithdrawn =
        hasRight(offer.right, right) && limits.limitedRight(userId, invitation, offer.right) !== offer.right
      update.run({ ...offer, right: isSetByHand || isWithdrawn ? right : offer.right, node, userId })
      return userId
    })
  }

  /**
   * Removes the members who joined through a link that is closed now. Other links still work for them. Keeps grants
   * that give less than the folder above: removing those would extend the rights. Returns the users to notify.
   */
  function removeJoined(notebook: StoredNotebook, source: JoinSource): string[] {
    const grantFilter = "node = @node AND kind = 'member' AND userId = @userId"
    const setAway = db.prepare(`UPDATE node_grants SET isAway = @isAway WHERE ${grantFilter}`)
    const remove = db.prepare(`DELETE FROM node_grants WHERE ${grantFilter}`)
    const members = db
      .prepare("SELECT userId, isAway FROM node_grants WHERE node = @node AND kind = 'member' AND source = @source")
      .all({ node: notebook.node, source }) as { userId: string; isAway: 0 | 1 }[]
    return members.flatMap(({ userId, isAway }) => {
      const grant = { node: notebook.node, userId }
      const before = access.rightsOn({ id: userId }, notebook)
      setAway.run({ ...grant, isAway: 1 })
      if (isMorePermissive(access.rightsOn({ id: userId }, notebook), before)) {
        setAway.run({ ...grant, isAway })
        return []
      }
      remove.run(grant)
      return userId
    })
  }

  /** Call inside a transaction. If the user has fewer rights after `work`, links that they know won't restore them. */
  function changeRights(userId: string, shared: SharedNode, work: () => void): void {
    const rightNow = () => access.rightsOn({ id: userId }, shared)?.right
    const rightBefore = rightNow()
    const knownTokens = limits.linksKnownBelow(userId, shared.node)
    work()
    const rightAfter = rightNow()
    if (!rightBefore || hasRight(rightAfter, rightBefore)) return
    // After losing access or management, the user could return with another account. So the links get new addresses.
    if (!rightAfter || (hasRight(rightBefore, 'manage') && !hasRight(rightAfter, 'manage')))
      for (const token of knownTokens) limits.replaceLinkToken(token)
    limits.limitLinksBelow(userId, shared.node)
    limits.endOwnLinks(userId)
  }

  /** Deletes the membership or the override of another user. Call inside a transaction. */
  function remove(userId: string, shared: SharedNode, kind: Grant['kind'] = 'member'): void {
    changeRights(userId, shared, () => {
      const { changes } = db
        .prepare('DELETE FROM node_grants WHERE userId = ? AND node = ? AND kind = ?')
        .run(userId, shared.node, kind)
      if (changes === 0) throw notFound()
    })
  }

  function notify(userIds: readonly string[]): void {
    for (const userId of userIds) realtime.publishRightsChanged(userId)
  }

  return {
    ownerOf,
    ownerNames,
    list,
    listAdmitted,
    checkSubject,
    setGrant,
    addMember,
    requireEffectiveRight,
    leave,
    join,
    changeRights,
    remove,
    updateJoined,
    removeJoined,
    notify,
  }
}

function closedByRule(): HttpError {
  return new HttpError(409, 'CLOSED_BY_RULE', {
    en: 'A permission rule denies this user access to the folder. Please change the rule first.',
    zh: '该文件夹的权限规则禁止此用户访问，请先修改规则',
  })
}

function limitedByRule(): HttpError {
  return new HttpError(409, 'LIMITED_BY_RULE', {
    en: 'A permission rule limits the access of this user to the folder. Please change the rule first.',
    zh: '该文件夹的权限规则限制了此用户的权限，请先修改规则',
  })
}

function accessLimited(): HttpError {
  return new HttpError(409, 'ACCESS_LIMITED', {
    en: 'The owner has limited your access to this notebook. Please ask them for more permissions.',
    zh: '你在此笔记本中的权限由所有者单独设置，如需更多权限请联系所有者',
  })
}

export function ownPermissionError(): HttpError {
  return new HttpError(403, 'OWN_PERMISSION', {
    en: 'You cannot change your own permissions.',
    zh: '不能修改自己的权限',
  })
}
