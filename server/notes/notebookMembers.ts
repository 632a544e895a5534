import type { AdmittedUser } from '@/api/routes/publication'
import type { NotebookMember } from '@/api/routes/sharing'
import { invalid, notFound, Refusal } from '../refusal'
import { holds } from '../rights/access'
import { isMorePermissive } from '../rights/accessFields'
import { createInvitationLimits } from '../rights/invitationLimits'
import type { Services } from '../services'
import type { NodeKey, Resource, Right, SignedInUser } from '../types'
import type { StoredNotebook } from './folderFields'
import { serverTimestamp } from './time'
import { subtree } from './tree'

type Shared = Resource & { node: NodeKey }

interface Gift {
  kind: 'member' | 'override'
  right: Right | 'none'
  mayDownload?: 0 | 1
  mayReshare?: 0 | 1
}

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

  /** Who may open the folder without being one of its members. */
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
      const right = access.heldOn({ id: person.userId }, notebook)?.right
      return right ? { ...person, permission: right === 'maintain' ? 'write' : right } : []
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
   * Inside a transaction. What is given in person holds from now on, whatever their rights here were before they left.
   * Links from before bring back nothing that it takes.
   */
  function give(userId: string, shared: Shared, { kind, right, mayDownload = 1, mayReshare = 0 }: Gift): void {
    change(userId, shared, () => {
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
      wakeBelow(userId, shared.node, right, ['override'])
    })
  }

  /**
   * Inside a transaction. As `give`, for a role: nobody is told that somebody has one whom a rule for them gives less.
   * `withFiles`: the role says that they may download.
   */
  function letIn(userId: string, shared: Shared, right: Right, withFiles = false): void {
    give(userId, shared, { kind: 'member', right })
    requireHeld(userId, shared, right, withFiles)
  }

  function requireHeld(userId: string, shared: Shared, right: Right, withFiles = false): void {
    const held = access.heldOn({ id: userId }, shared)
    if (held && holds(held.right, right) && (held.mayDownload || !withFiles)) return
    throw held ? limitedByRule() : closedByRule()
  }

  /** What was said of somebody further down before they left holds again, as far as it gives no more than they have now. */
  function wakeBelow(userId: string, node: NodeKey, right: Right | 'none', kinds: readonly Gift['kind'][]): void {
    const find = db.prepare('SELECT node, kind, right FROM node_grants WHERE userId = ? AND isAway = 1')
    const wake = db.prepare('UPDATE node_grants SET isAway = 0 WHERE userId = ? AND node = ? AND kind = ?')
    for (const waiting of find.all(userId) as { node: NodeKey; kind: Gift['kind']; right: Right }[]) {
      const isBelow = kinds.includes(waiting.kind) && access.pathOf(waiting.node).includes(node)
      if (isBelow && holds(right, waiting.right)) wake.run(userId, waiting.node, waiting.kind)
    }
  }

  /** Inside a transaction. Out of what others shared, with all below it. What was said there of this user waits for them. */
  function leave(user: SignedInUser, shared: Shared): void {
    if (access.sharedRoot(user, shared) !== shared.node) throw notOneself()
    limits.limitBelow(user.id, shared.node)
    db.prepare("DELETE FROM node_grants WHERE userId = ? AND node = ? AND kind = 'member'").run(user.id, shared.node)
    db.prepare('UPDATE node_grants SET isAway = 1 WHERE userId = ? AND node IN (SELECT value FROM json_each(?))').run(
      user.id,
      JSON.stringify(subtree(db, shared.node)),
    )
    limits.endOwnLinks(user.id)
  }

  /**
   * Inside a transaction. Lets somebody in by a link. Nobody loses by it, what was given in person stays as it was given,
   * and what was taken since they knew the link stays taken. false: they had as much before.
   */
  function join(user: SignedInUser, notebook: StoredNotebook, { source, invitation, ...offer }: Offer): boolean {
    const rule = db
      .prepare("SELECT right FROM node_grants WHERE userId = ? AND node = ? AND kind = 'override' AND isAway = 1")
      .pluck()
      .get(user.id, notebook.node) as Right | 'none' | undefined
    const left = limits.leftOf(user.id, invitation, offer.right)
    const right = rule && left !== 'none' && !holds(rule, left) ? rule : left
    if (holds(access.heldOn(user, notebook)?.right, right === 'none' ? offer.right : right)) return false
    if (right === 'none' || access.isShutOut(user.id, notebook.node)) throw accessLimited()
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
      // By a link that they knew, they come back as they were.
      const isBack = limits.isLimited(user.id, invitation)
      wakeBelow(user.id, notebook.node, right, isBack ? ['override', 'member'] : ['override'])
    }
    // A rule for this very user says otherwise, or a collaborator was given less in person.
    if (holds(access.heldOn(user, notebook)?.right, right)) return before === undefined
    throw accessLimited()
  }

  /**
   * Whoever came only by that link leaves. It says nothing of them: other links are as good for them as for anybody. Gives
   * who has to be told. Who has been left less here than above stays as they are.
   */
  function removeJoined(notebook: StoredNotebook, source: JoinSource): string[] {
    const theirs = "node = @node AND kind = 'member' AND userId = @userId"
    const setAway = db.prepare(`UPDATE node_grants SET isAway = @isAway WHERE ${theirs}`)
    const remove = db.prepare(`DELETE FROM node_grants WHERE ${theirs}`)
    const joined = db
      .prepare("SELECT userId, isAway FROM node_grants WHERE node = @node AND kind = 'member' AND source = @source")
      .all({ node: notebook.node, source }) as { userId: string; isAway: 0 | 1 }[]
    return joined.flatMap(({ userId, isAway }) => {
      const grant = { node: notebook.node, userId }
      const before = access.heldOn({ id: userId }, notebook)
      setAway.run({ ...grant, isAway: 1 })
      if (isMorePermissive(access.heldOn({ id: userId }, notebook), before)) {
        setAway.run({ ...grant, isAway })
        return []
      }
      remove.run(grant)
      return userId
    })
  }

  /** Inside a transaction. Whoever holds less after it doesn't get the rest back by a link that they know. */
  function change(userId: string, shared: Shared, work: () => void): void {
    const rightNow = () => access.heldOn({ id: userId }, shared)?.right
    const before = rightNow()
    const known = limits.linksKnownBelow(userId, shared.node)
    work()
    const now = rightNow()
    if (!before || holds(now, before)) return
    // They could come under another name: out of the folder, or back into its management.
    if (!now || (holds(before, 'manage') && !holds(now, 'manage'))) for (const token of known) limits.readdress(token)
    limits.limitBelow(userId, shared.node)
    limits.endOwnLinks(userId)
  }

  /** Inside a transaction. Takes from somebody else what they hold here as a member, or a rule for them alone. */
  function remove(userId: string, shared: Shared, kind: Gift['kind'] = 'member'): void {
    change(userId, shared, () => {
      const { changes } = db
        .prepare('DELETE FROM node_grants WHERE userId = ? AND node = ? AND kind = ?')
        .run(userId, shared.node, kind)
      if (changes === 0) throw notFound()
    })
  }

  function tell(userIds: readonly string[]): void {
    for (const userId of userIds) realtime.publishRightsChanged(userId)
  }

  return {
    ownerOf,
    ownerNames,
    list,
    listAdmitted,
    refuseSubject,
    give,
    letIn,
    requireHeld,
    leave,
    join,
    change,
    remove,
    removeJoined,
    tell,
  }
}

function closedByRule(): Refusal {
  return new Refusal(409, 'CLOSED_BY_RULE', {
    en: 'A rule closes this folder to them. Please change the rule first.',
    zh: '该文件夹的权限规则禁止此用户访问，请先修改规则',
  })
}

function limitedByRule(): Refusal {
  return new Refusal(409, 'LIMITED_BY_RULE', {
    en: 'A rule for this folder allows them less. Please change the rule first.',
    zh: '该文件夹的权限规则限制了此用户的权限，请先修改规则',
  })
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
