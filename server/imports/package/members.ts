import type { WorkspaceRole } from '@/api/routes/accounts'
import type { PackagePermissionInspection, PackagePrincipal } from '@/api/routes/packageImports'
import { holds, type Right, type Thing } from '../../access'
import type { SignedInUser } from '../../auth'
import type { Library } from '../../notes/library'
import { serverTimestamp } from '../../notes/time'
import type { PackagePermissions } from '../../packageFormat'
import { isUuid, type Said } from '../../refusal'

type Account = NonNullable<PackagePrincipal['suggestedTarget']>

/** What the package knows of people, and whom of this server they may be. */
export function inspectMembers(
  { db, access }: Library,
  permissions: PackagePermissions | undefined,
  { user, space, say }: { user: SignedInUser; space: Thing; say(said: Said): string },
): PackagePermissionInspection {
  if (!permissions) return { included: false }
  const { principals, notebookGrants } = permissions
  const reason =
    space.workspaceId === null
      ? say({ en: 'A personal space has no members.', zh: '个人空间没有成员，不能恢复权限' })
      : access.may(user, 'manage', space)
        ? undefined
        : say({
            en: 'Only those who manage the workspace can restore members.',
            zh: '只有工作区管理者可以恢复成员与权限',
          })
  const byEmail = db.prepare(
    'SELECT id, username, displayName FROM users WHERE email = ? COLLATE NOCASE AND isDisabled = 0 LIMIT 2',
  )
  const byName = db.prepare('SELECT id, username, displayName FROM users WHERE username = ? AND isDisabled = 0')
  return {
    included: true,
    canApply: reason === undefined,
    ...(reason && { reason }),
    issues: [],
    counts: {
      principals: principals.length,
      workspaceMembers: principals.filter(({ workspaceRole }) => workspaceRole).length,
      notebookMembers: notebookGrants.length,
    },
    principals: principals.map((principal) => {
      // Whoever may not restore them learns nothing of this server's accounts.
      const found = reason ? [] : ((principal.email ? byEmail.all(principal.email) : []) as Account[])
      if (found.length > 1) return { ...principal, match: 'ambiguous' }
      if (found[0]) return { ...principal, match: 'email', suggestedTarget: found[0] }
      const named = reason ? undefined : (byName.get(principal.username) as Account | undefined)
      return named ? { ...principal, match: 'username', suggestedTarget: named } : { ...principal, match: 'none' }
    }),
  }
}

const roles: readonly WorkspaceRole[] = ['viewer', 'commenter', 'editor', 'admin', 'owner']
const grantable: readonly Right[] = ['read', 'comment', 'write', 'maintain', 'manage']

export interface MemberChange {
  kind: 'member' | 'grant'
  thing: string
  before: object | null
  after: object
}

/**
 * Inside a transaction. Only mapped accounts, and only upwards; whoever owned the source becomes an administrator.
 * `notebookHere` tells what a folder of the package is called here.
 */
export function restoreMembers(
  { db, access }: Library,
  { principals, notebookGrants }: PackagePermissions,
  mappings: Readonly<Record<string, unknown>>,
  space: Thing,
  notebookHere: (id: string) => Thing | undefined,
): MemberChange[] {
  const changes: MemberChange[] = []
  const now = serverTimestamp()
  const findUser = db.prepare('SELECT id FROM users WHERE id = ? AND isDisabled = 0').pluck()
  const accountOf = (sourceUserId: string) => {
    const id = Object.hasOwn(mappings, sourceUserId) ? mappings[sourceUserId] : undefined
    return isUuid(id) ? (findUser.get(id) as string | undefined) : undefined
  }
  const findRole = db.prepare('SELECT role FROM workspace_members WHERE workspaceId = ? AND userId = ?').pluck()
  for (const { sourceUserId, workspaceRole } of principals) {
    const userId = accountOf(sourceUserId)
    if (!userId || !workspaceRole || !roles.includes(workspaceRole)) continue
    const role = workspaceRole === 'owner' ? 'admin' : workspaceRole
    const before = findRole.get(space.workspaceId, userId) as WorkspaceRole | undefined
    if (before && roles.indexOf(before) >= roles.indexOf(role)) continue
    db.prepare(
      `INSERT INTO workspace_members (workspaceId, userId, role, joinedAt) VALUES (?, ?, ?, ?)
       ON CONFLICT DO UPDATE SET role = excluded.role`,
    ).run(space.workspaceId, userId, role, now)
    changes.push({ kind: 'member', thing: userId, before: before ? { role: before } : null, after: { role } })
  }
  const findGrant = db.prepare('SELECT 1 FROM node_grants WHERE userId = ? AND node = ?')
  for (const { sourceUserId, notebookId, right, mayDownload, mayReshare } of notebookGrants) {
    const userId = accountOf(sourceUserId)
    const notebook = notebookHere(String(notebookId))
    if (!userId || !notebook?.node || !grantable.includes(right)) continue
    // What was said here about this folder and this person stays.
    if (findGrant.get(userId, notebook.node)) continue
    if (holds(access.heldOn({ id: userId }, notebook)?.right, right)) continue
    const grant = { right, mayDownload: mayDownload ? 1 : 0, mayReshare: mayReshare ? 1 : 0 }
    db.prepare(
      `INSERT INTO node_grants (node, userId, kind, right, mayDownload, mayReshare, createdAt)
       VALUES (@node, @userId, 'member', @right, @mayDownload, @mayReshare, @now)`,
    ).run({ ...grant, node: notebook.node, userId, now })
    changes.push({ kind: 'grant', thing: `${userId} ${notebook.node}`, before: null, after: grant })
  }
  return changes
}
