import type { NotebookMember } from '@/api/routes/sharing'
import { holds } from '../access'
import { createInvitationLimits } from '../invitationLimits'
import { invalid, notFound, Refusal } from '../refusal'
import type { Services } from '../services'
import type { NodeKey, Right, SignedInUser, Thing } from '../types'
import type { StoredNotebook } from './folders'
import { serverTimestamp } from './time'
import { subtree } from './tree'

/** How somebody came in by themselves. */
type JoinSource = 'invite_link' | 'publication'

interface Offer {
  source: JoinSource
  /** The link's token. */
  invitation: string
  right: Right
  mayDownload: 0 | 1
  mayReshare: 0 | 1
}

/** Those who were let into a folder: each has a grant on it, which says how they came in. */
export function createNotebookMembers({ auth, db, access, realtime }: Services) {
  const limits = createInvitationLimits({ db, access })

  function ownerOf({ userId, workspaceId }: StoredNotebook): string {
    if (workspaceId === null) return userId
    const find = db.prepare("SELECT userId FROM workspace_members WHERE workspaceId = ? AND role = 'owner'").pluck()
    return find.get(workspaceId) as string
  }

  /** How others read whose folder this is. */
  function ownerNames(notebook: StoredNotebook) {
    const owner = auth.userRow(ownerOf(notebook))
    return { ownerDisplayName: owner?.displayName ?? null, ownerUsername: owner?.username ?? '' }
  }

  /** The owner first. */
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
      const isKnown = reader.role === 'admin' || member.userId === reader.id
      const role = right === 'owner' ? 'owner' : holds(right, 'write') ? 'editor' : 'viewer'
      return { ...member, email: isKnown ? member.email : null, role }
    })
  }

  /** Everybody's rights but one's own and the owner's can be changed. */
  function refuseSubject(user: SignedInUser, subject: string, notebook: StoredNotebook): void {
    if (subject === ownerOf(notebook)) {
      throw invalid('The owner holds every right already.', '所有者已拥有全部权限', 'OWNER_ROLE_FIXED')
    }
    if (subject === user.id) throw notOneself()
  }

  /**
   * Inside a transaction. Out of what others shared, with all below it. A rule that was set for this very user then shuts
   * them out: it still holds when they join again.
   */
  function leave(user: SignedInUser, shared: Thing & { node: NodeKey }): void {
    if (access.sharedRoot(user, shared) !== shared.node) throw notOneself()
    limits.limitBelow(user.id, shared.node)
    const given = [user.id, JSON.stringify(subtree(db, shared.node))]
    const where = 'userId = ? AND node IN (SELECT value FROM json_each(?))'
    db.prepare(`DELETE FROM node_grants WHERE kind = 'member' AND ${where}`).run(given)
    db.prepare(`UPDATE node_grants SET right = 'none' WHERE kind = 'override' AND ${where}`).run(given)
  }

  /**
   * Inside a transaction. Lets somebody in by a link. Nobody loses by it, what was given in person stays as it was given,
   * and what was taken since they knew the link stays taken. false: they had as much before.
   */
  function join(user: SignedInUser, notebook: StoredNotebook, { source, invitation, ...offer }: Offer): boolean {
    const right = limits.leftOf(user.id, invitation, offer.right)
    if (holds(access.heldOn(user, notebook)?.right, right === 'none' ? offer.right : right)) return false
    if (right === 'none') throw accessLimited()
    const before = db
      .prepare("SELECT source FROM node_grants WHERE userId = ? AND node = ? AND kind = 'member' AND isAway = 0")
      .pluck()
      .get(user.id, notebook.node) as NotebookMember['source']
    const isDecided = before === 'direct' || (before === 'invite_link' && source === 'publication')
    if (!isDecided) {
      db.prepare(
        `INSERT INTO node_grants (node, userId, kind, right, mayDownload, mayReshare, source, createdAt)
         VALUES (@node, @userId, 'member', @right, @mayDownload, @mayReshare, @source, @now)
         ON CONFLICT DO UPDATE SET right = excluded.right, mayDownload = excluded.mayDownload,
           mayReshare = excluded.mayReshare, source = excluded.source, isAway = 0`,
      ).run({ ...offer, right, source, node: notebook.node, userId: user.id, now: serverTimestamp() })
    }
    // A rule for this very user says otherwise, or a collaborator was given less in person.
    if (holds(access.heldOn(user, notebook)?.right, right)) return before === undefined
    throw accessLimited()
  }

  /** Whoever came only by that link leaves. Gives who has to be told. */
  function removeJoined(notebook: StoredNotebook, source: JoinSource): string[] {
    return db
      .prepare("DELETE FROM node_grants WHERE node = ? AND kind = 'member' AND source = ? RETURNING userId")
      .pluck()
      .all(notebook.node, source) as string[]
  }

  /** Inside a transaction. Whoever holds less after it doesn't get the rest back by a link that they know. */
  function change(userId: string, shared: Thing & { node: NodeKey }, work: () => void): void {
    const rightNow = () => access.heldOn({ id: userId }, shared)?.right
    const before = rightNow()
    work()
    if (before && !holds(rightNow(), before)) limits.limitBelow(userId, shared.node)
  }

  /** Inside a transaction. Somebody else than who asks for it. */
  function remove(userId: string, shared: Thing & { node: NodeKey }): void {
    change(userId, shared, () => {
      const { changes } = db
        .prepare("DELETE FROM node_grants WHERE userId = ? AND node = ? AND kind = 'member'")
        .run(userId, shared.node)
      if (changes === 0) throw notFound()
    })
  }

  function tell(userIds: readonly string[]): void {
    for (const userId of userIds) realtime.publishRightsChanged(userId)
  }

  return { ownerOf, ownerNames, list, refuseSubject, leave, join, change, remove, removeJoined, tell }
}

function accessLimited(): Refusal {
  return new Refusal(409, 'ACCESS_LIMITED', {
    en: 'The owner has set your access to this notebook. Please ask them for more.',
    zh: '你在此笔记本中的权限由所有者单独设置，如需更多权限请联系所有者',
  })
}

export function notOneself(): Refusal {
  return new Refusal(403, 'OWN_PERMISSION', {
    en: 'You cannot change your own permissions.',
    zh: '不能修改自己的权限',
  })
}
