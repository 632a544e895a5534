import type { WorkspaceRole } from '@/api/routes/accounts'
import type { PackagePermissionInspection, PackagePrincipal, PackageWarning } from '@/api/routes/packageImports'
import { groupBy } from '@/lib/groupBy'
import { isUuid, type Localize, type LocalizedText } from '../../httpError'
import type { NodeLibrary } from '../../notes/nodeLibrary'
import { serverTimestamp } from '../../notes/time'
import type { PackageNotebook, PackagePermissions } from '../../packageFormat'
import { hasRight } from '../../rights/access'
import type { Database, NodeKey, Principal, Resource, Right, SignedInUser } from '../../types'
import type { Change } from './changes'
import type { ImportOptions, Step } from './plan'
import type { OpenedPackage } from './read'

export interface PackageImportOptions extends ImportOptions {
  dryRun: boolean
  /** Account ids by the members' ids in the package. undefined: members aren't restored. */
  mappings: Readonly<Record<string, unknown>> | undefined
}

type Account = NonNullable<PackagePrincipal['suggestedTarget']>

/** Folders that are too deep are moved up, perhaps out of a folder that was closed to some members. */
export const tooDeepForMembers: LocalizedText = {
  en: 'Folders of the package lie deeper in each other than they can here, so its members can’t be restored.',
  zh: '数据包中的目录层级过深，无法恢复成员与权限',
}
const maxNamedFolders = 50
/** Names of inaccessible folders in the list of members, for all members together. */
const maxFolderNames = 1000
const roles: readonly WorkspaceRole[] = ['viewer', 'commenter', 'editor', 'admin', 'owner']
const grantableRights: readonly (Right | 'none')[] = ['none', 'read', 'comment', 'write', 'maintain', 'manage']

/** Lists the members in the package, and suggests an account of this server for each. */
export function inspectMembers(
  { db, access }: NodeLibrary,
  { permissions, nodes }: Pick<OpenedPackage, 'permissions' | 'nodes'>,
  { user, space, localize }: { user: SignedInUser; space: Resource; localize: Localize },
  movedUpCount: number,
): PackagePermissionInspection {
  if (!permissions) return { included: false }
  const names = new Map(nodes.map(({ kind, record }) => [record.id, kind === 'notebook' ? record.name : '']))
  const { principals, notebookGrants } = permissions
  const reason =
    space.workspaceId === null
      ? localize({ en: 'A personal space has no members.', zh: '个人空间没有成员，不能恢复权限' })
      : !access.may(user, 'manage', space)
        ? localize({
            en: 'Only those who manage the workspace can restore members.',
            zh: '只有工作区管理者可以恢复成员与权限',
          })
        : movedUpCount > 0
          ? localize(tooDeepForMembers)
          : undefined
  const exclusions = groupBy(
    notebookGrants.filter(({ right }) => right === 'none'),
    ({ sourceUserId }) => sourceUserId,
  )
  const findByEmail = db.prepare(
    'SELECT id, username, displayName FROM users WHERE email = ? COLLATE NOCASE AND isDisabled = 0 LIMIT 2',
  )
  const findByUsername = db.prepare('SELECT id, username, displayName FROM users WHERE username = ? AND isDisabled = 0')
  // If the workspace has other members, users outside it may have been removed, so they aren't suggested.
  const currentMembers = space.workspaceId === null ? [] : access.membersOf(space.workspaceId)
  const canBeSuggested = ({ id }: Account) => currentMembers.length <= 1 || currentMembers.includes(id)
  let namedFolders = 0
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
    principals: principals.map((sourceMember) => {
      const grants = exclusions.get(sourceMember.sourceUserId) ?? []
      const closedIds = new Set(grants.map(({ notebookId }) => notebookId))
      const closedFolders = [...closedIds].flatMap((id) => names.get(id) ?? []).slice(0, maxFolderNames - namedFolders)
      namedFolders += closedFolders.length
      const principal = { ...sourceMember, ...(closedFolders.length > 0 && { closedFolders }) }
      // Reveals no accounts to users who may not restore members.
      const emailMatches = reason ? [] : ((principal.email ? findByEmail.all(principal.email) : []) as Account[])
      if (emailMatches.length > 1) return { ...principal, match: 'ambiguous' }
      const usernameMatch = reason ? undefined : (findByUsername.get(principal.username) as Account | undefined)
      const suggestedTarget = emailMatches[0] ?? usernameMatch
      if (!suggestedTarget) return { ...principal, match: 'none' }
      if (!canBeSuggested(suggestedTarget)) return { ...principal, match: 'absent' }
      return { ...principal, match: emailMatches[0] ? 'email' : 'username', suggestedTarget }
    }),
  }
}

/** Warnings for folders that will be open to more users than in the source. */
export function openFolderWarnings(
  { db, access }: NodeLibrary,
  { permissions }: Pick<OpenedPackage, 'permissions'>,
  steps: Iterable<Step>,
  { user, space, localize, mode, dryRun, mappings }: PackageImportOptions,
): PackageWarning[] {
  const isClosedHere = db.prepare(
    `SELECT 1 FROM notebooks WHERE id = substr(@key, length('notebook:') + 1) AND (passwordHash IS NOT NULL
       OR EXISTS (SELECT 1 FROM node_grants WHERE node = @key AND right = 'none'))`,
  )
  const createdFolders: PackageNotebook[] = []
  const merged: PackageNotebook[] = []
  for (const { node, action, key } of steps) {
    if (node.kind !== 'notebook' || !node.record.wasClosed) continue
    if (action === 'create') createdFolders.push(node.record)
    else if (mode === 'merge' && action === 'keep' && !isClosedHere.get({ key })) merged.push(node.record)
  }

  function createWarning(type: string, folders: typeof createdFolders, en: string, zh: string): PackageWarning[] {
    const names = folders.slice(0, maxNamedFolders).map(({ name }) => name)
    if (names.length === 0) return []
    const rest = folders.length > maxNamedFolders ? ` +${folders.length - maxNamedFolders}` : ''
    const message = localize({
      en: `${en} “${names.join('”, “')}”${rest}`,
      zh: `${zh}「${names.join('」「')}」${rest}`,
    })
    return [{ type, message }]
  }

  const warnings = createWarning(
    'password-lost',
    createdFolders.filter(({ wasClosed }) => wasClosed === 'password'),
    'These folders had a password, which packages don’t contain. They are open until you set a new one:',
    '以下文件夹原有密码，数据包不包含密码，导入后需重新设置，否则可直接打开：',
  )
  const isShared = space.workspaceId !== null
  warnings.push(
    ...createWarning(
      'closed-folder',
      merged.filter(({ wasClosed }) => isShared || wasClosed === 'password'),
      'These folders had a password, or were closed to some members. Their content is merged into folders of the same name, which are open here:',
      '以下文件夹原先对部分人关闭或设有密码，其内容将并入此处同名的开放文件夹：',
    ),
  )
  if (!isShared) return warnings

  const closed = createdFolders.filter(({ wasClosed }) => wasClosed === 'members')
  if (dryRun && permissions && access.may(user, 'manage', space)) {
    return [
      ...warnings,
      ...createWarning(
        'closed-folder',
        closed,
        'Some members could not open these folders. Here they stay closed only to those whose accounts you choose in the next step:',
        '以下文件夹对部分成员关闭，仅对下一步中已映射的成员保持关闭：',
      ),
    ]
  }

  function isRestored({ id }: PackageNotebook): boolean | undefined {
    return (
      mappings !== undefined &&
      permissions?.notebookGrants.every(
        ({ notebookId, right, sourceUserId }) =>
          notebookId !== id || right !== 'none' || Object.hasOwn(mappings, sourceUserId),
      )
    )
  }

  return [
    ...warnings,
    ...createWarning(
      'closed-folder',
      closed.filter((folder) => !isRestored(folder)),
      'Some members could not open these folders. Here, everybody in the workspace can:',
      '以下文件夹原对部分成员关闭，导入后工作区所有成员均可打开：',
    ),
  ]
}

/** A user's right on a folder or note. 'none': no access. */
interface Grant {
  userId: string
  node: NodeKey
  right: Right | 'none'
  mayDownload: 0 | 1
  mayReshare: 0 | 1
}

interface MembersPlan {
  members: { userId: string; role: WorkspaceRole }[]
  /** Grants on new nodes. Stored in the same transaction as the node, which is therefore never open to others. */
  newNodeGrants: ReadonlyMap<NodeKey, readonly Grant[]>
  /** Grants on existing nodes. These only ever add rights. */
  existingNodeGrants: { resource: Resource; grant: Grant }[]
}

interface ImportedResource {
  resource: Resource & { node: NodeKey }
  /** For new resources: the nearest existing node above. undefined: the resource exists already. */
  above?: NodeKey | null
}

/**
 * Plans the rights of mapped accounts. New nodes get the grants of the package. On existing nodes, rights are only
 * added: never for current members of the workspace, and never against a grant here, also not one on a folder above.
 * The owner of the source becomes an administrator.
 */
export function planMembers(
  { db, access }: NodeLibrary,
  user: Principal,
  { principals, notebookGrants, noteGrants = [] }: PackagePermissions,
  mappings: Readonly<Record<string, unknown>>,
  space: Resource,
  find: (sourceId: string) => ImportedResource | undefined,
): MembersPlan {
  const findUser = db.prepare('SELECT id FROM users WHERE id = ? AND isDisabled = 0').pluck()
  function findAccount(sourceUserId: string): string | undefined {
    const id = Object.hasOwn(mappings, sourceUserId) ? mappings[sourceUserId] : undefined
    return isUuid(id) ? (findUser.get(id) as string | undefined) : undefined
  }
  const memberIds = new Set(space.workspaceId === null ? [] : access.membersOf(space.workspaceId))
  const members = principals.flatMap(({ sourceUserId, workspaceRole }) => {
    const userId = findAccount(sourceUserId)
    if (!userId || memberIds.has(userId) || !workspaceRole || !roles.includes(workspaceRole)) return []
    return { userId, role: workspaceRole === 'owner' ? ('admin' as const) : workspaceRole }
  })
  const grants = [
    ...notebookGrants.map((grant) => ({ ...grant, sourceId: grant.notebookId })),
    ...noteGrants.map((grant) => ({ ...grant, sourceId: grant.noteId })),
  ]
  const newNodeGrants = new Map<NodeKey, Grant[]>()
  const existingNodeGrants: MembersPlan['existingNodeGrants'] = []
  for (const { sourceUserId, sourceId, right, ...flags } of grants) {
    const userId = findAccount(sourceUserId)
    const { resource, above } = find(String(sourceId)) ?? {}
    // Grants never apply to the importing user, who could lose access.
    if (!userId || userId === user.id || !resource || !grantableRights.includes(right)) continue
    const grant: Grant = {
      userId,
      node: resource.node,
      right,
      mayDownload: flags.mayDownload ? 1 : 0,
      mayReshare: flags.mayReshare ? 1 : 0,
    }
    if (above !== undefined) {
      if (above && access.isDenied(userId, above)) continue
      const nodeGrants = newNodeGrants.get(resource.node) ?? []
      nodeGrants.push(grant)
      newNodeGrants.set(resource.node, nodeGrants)
    } else if (!memberIds.has(userId) && right !== 'none') {
      // The rights of current members on existing nodes stay as they are.
      existingNodeGrants.push({ resource, grant })
    }
  }
  return { members, newNodeGrants, existingNodeGrants }
}

/** Adds members. Call in the last transaction, when all restrictions are stored. */
export function addMembers(
  { db, access }: NodeLibrary,
  { workspaceId }: Resource,
  { members, existingNodeGrants }: MembersPlan,
  recordChange: (change: Change) => void,
): void {
  const insert = db.prepare(
    'INSERT OR IGNORE INTO workspace_members (workspaceId, userId, role, joinedAt) VALUES (?, ?, ?, ?)',
  )
  for (const { userId, role } of members) {
    if (insert.run(workspaceId, userId, role, serverTimestamp()).changes === 0) continue
    recordChange({ kind: 'member', thing: userId, before: null, after: { role } })
  }
  const findGrant = db.prepare(
    'SELECT 1 FROM node_grants WHERE userId = ? AND node IN (SELECT value FROM json_each(?)) LIMIT 1',
  )
  const grantsToAdd = existingNodeGrants.filter(
    ({ resource, grant }) =>
      !findGrant.get(grant.userId, JSON.stringify(access.pathOf(resource.node))) &&
      grant.right !== 'none' &&
      !hasRight(access.rightsOn({ id: grant.userId }, resource)?.right, grant.right),
  )
  // Stored after all checks, so that one grant of the package doesn't prevent another.
  for (const { grant } of grantsToAdd) {
    const { userId, node, ...after } = grant
    if (storeGrant(db, grant)) recordChange({ kind: 'grant', thing: `${userId} ${node}`, before: null, after })
  }
}

/** Call in a transaction. Returns false if the user has a grant on this node already. */
export function storeGrant(db: Database, { node, right, ...grant }: Grant): boolean {
  // Members of a folder always have a right, so exclusions are overrides.
  const kind = right === 'none' && node.startsWith('notebook:') ? 'override' : 'member'
  const { changes } = db
    .prepare(
      `INSERT OR IGNORE INTO node_grants (node, userId, kind, right, mayDownload, mayReshare, createdAt)
       VALUES (@node, @userId, @kind, @right, @mayDownload, @mayReshare, @now)`,
    )
    .run({ ...grant, node, right, kind, now: serverTimestamp() })
  return changes > 0
}
