import { createHash } from 'node:crypto'
import type { FastifyRequest } from 'fastify'
import type { NoteRightsFields } from '@/api/records'
import type { WorkspaceRole } from '@/api/routes/accounts'
import { groupBy } from '@/lib/groupBy'
import { resourcesWithFile } from '../files/fileUses'
import { forbidden, HttpError, notFound } from '../httpError'
import { selectPath, spaceFilter, spaceIdOf, splitNodeKey, subtree } from '../notes/tree'
import {
  type Access,
  type Database,
  type EffectiveRights,
  type Feature,
  type LinkLimits,
  type NodeKey,
  type Principal,
  type PublicationLimits,
  type Resource,
  type Right,
  rights,
  type Space,
  type TokenLimits,
} from '../types'
import type { Secrets } from './secrets'

export const rightOfRole: Readonly<Record<WorkspaceRole, Right>> = {
  owner: 'manage',
  admin: 'manage',
  editor: 'maintain',
  commenter: 'comment',
  viewer: 'read',
}

/** Grants of former workspace members are suspended until they return (`isAway`), except those that deny access. */
const activeGrants = `(SELECT userId, node, kind, right, mayDownload, mayReshare, source
  FROM node_grants WHERE isAway = 0 OR right = 'none')`
/** The grants of one user. An override wins over another grant on the same node. */
const userGrants = `
  SELECT node, right, mayDownload, mayReshare FROM ${activeGrants} AS given WHERE userId = ? AND (kind = 'override'
    OR NOT EXISTS (SELECT 1 FROM ${activeGrants} WHERE userId = given.userId AND node = given.node AND kind = 'override'))`

const treeTables: Record<string, { kind: 'note' | 'notebook'; folder: string }> = {
  notes: { kind: 'note', folder: 'notes.notebookId' },
  notebooks: { kind: 'notebook', folder: 'notebooks.id' },
}

export function hasRight(userRight: Right | 'none' | undefined, right: Right): boolean {
  return userRight !== undefined && userRight !== 'none' && rights.indexOf(userRight) >= rights.indexOf(right)
}

interface Grant {
  node: NodeKey
  right: Right | 'none'
  mayDownload: 0 | 1
  mayReshare: 0 | 1
}

interface SourcedGrant extends Grant {
  /** How the user has joined. */
  source: 'direct' | 'invite_link' | 'publication'
}

/** All permission checks. Routes never compare owners, roles or grants themselves. */
export function createAccess(db: Database, secrets: Secrets): Access {
  const findRole = db.prepare('SELECT role FROM workspace_members WHERE workspaceId = ? AND userId = ?').pluck()
  const findWorkspaces = db.prepare('SELECT workspaceId FROM workspace_members WHERE userId = ?').pluck()
  const findMembers = db.prepare('SELECT userId, role FROM workspace_members WHERE workspaceId = ?')
  const hasGrants = db.prepare('SELECT 1 FROM node_grants WHERE userId = ? LIMIT 1').pluck()
  const findGrants = db.prepare(userGrants)
  const findGrant = db.prepare(
    `SELECT node, right, mayDownload, mayReshare, source FROM ${activeGrants} WHERE userId = ? AND node = ?
     ORDER BY kind = 'override' DESC LIMIT 1`,
  )
  const findJoined = db.prepare("SELECT node FROM node_grants WHERE userId = ? AND source = 'publication'").pluck()
  const findJoinedUsers = db
    .prepare(
      `SELECT DISTINCT userId FROM node_grants
       WHERE source = 'publication' AND node IN (SELECT value FROM json_each(?))`,
    )
    .pluck()
  const findGrantsOn = db.prepare(
    `SELECT userId, node, right, mayDownload, mayReshare, source FROM ${activeGrants} WHERE node = ?
     ORDER BY kind = 'override' DESC`,
  )
  const findPath = db.prepare(selectPath).pluck()
  const isOpen = {
    notes: db.prepare('SELECT 1 FROM notes WHERE id = ? AND isTrashed = 0').pluck(),
    notebooks: db.prepare('SELECT 1 FROM notebooks WHERE id = ? AND isDeleted = 0 AND passwordHash IS NULL').pluck(),
  }
  const findNote = db.prepare("SELECT userId, workspaceId, 'note:' || id AS node FROM notes WHERE id = ?")
  const findFolder = db.prepare('SELECT notebookId FROM notes WHERE id = ?').pluck()
  const findParentFolder = db.prepare('SELECT parentId FROM notebooks WHERE id = ?').pluck()
  const findUploader = db.prepare('SELECT userId, workspaceId, isDirect FROM attachments WHERE id = ?')
  const findFileResources = resourcesWithFile.map((select) => db.prepare(select))
  const isDisabled = db.prepare('SELECT 1 FROM disabled_features WHERE workspaceId = ? AND feature = ?').pluck()
  const findPassword = db.prepare('SELECT passwordHash FROM notebooks WHERE id = ?').pluck()
  const findLockedFolders = db
    .prepare(
      `WITH RECURSIVE closed(id) AS (
         SELECT id FROM notebooks
           WHERE passwordHash IS NOT NULL AND 'notebook:' || id NOT IN (SELECT value FROM json_each(?))
         UNION SELECT notebooks.id FROM closed JOIN notebooks ON notebooks.parentId = closed.id
       ) SELECT id FROM closed`,
    )
    .pluck()
  const findPasswordsAbove = db.prepare(
    `WITH RECURSIVE above(key) AS (
       SELECT node FROM node_grants WHERE userId = ?
       UNION SELECT IIF(key LIKE 'note:%',
         (SELECT treeParent FROM notes WHERE id = substr(key, 6)),
         (SELECT treeParent FROM notebooks WHERE id = substr(key, 10))) FROM above WHERE key IS NOT NULL
     ) SELECT userId, workspaceId, key AS node FROM above JOIN notebooks ON id = substr(key, 10)
       WHERE key LIKE 'notebook:%' AND passwordHash IS NOT NULL`,
  )
  const findGrantedSpaces = db.prepare(
    `SELECT DISTINCT CASE WHEN workspaceId IS NULL THEN userId ELSE '' END AS userId, workspaceId FROM (
       SELECT userId, workspaceId FROM notebooks
         WHERE id IN (SELECT substr(node, 10) FROM node_grants WHERE userId = @userId AND node LIKE 'notebook:%')
       UNION SELECT userId, workspaceId FROM notes
         WHERE id IN (SELECT substr(node, 6) FROM node_grants WHERE userId = @userId AND node LIKE 'note:%'))`,
  )
  const findTransfer = db.prepare('SELECT role, personalExportEnabled, personalImportEnabled FROM users WHERE id = ?')

  const pathOf = (node: NodeKey | null) => (node ? (findPath.all({ key: node }) as NodeKey[]) : [])

  const isLocked = (key: NodeKey) => key.startsWith('notebook:') && !!findPassword.get(key.slice('notebook:'.length))

  /** The user's grants on the node and its ancestors, nearest first. */
  function grantsAlong(userId: string, path: readonly NodeKey[]): SourcedGrant[] {
    return path.flatMap((key) => (findGrant.get(userId, key) as SourcedGrant | undefined) ?? [])
  }

  /**
   * Owners have all rights. For others, the nearest grant counts, then the role in the workspace. A publication only
   * adds to the rights that users have without it, and gives nothing in locked folders.
   */
  function decideRights(
    userId: string,
    space: Space,
    role: string | undefined,
    [grant, ...further]: readonly SourcedGrant[],
    path: readonly NodeKey[],
  ): EffectiveRights | undefined {
    const isOwner = space.workspaceId === null ? space.userId === userId : role === 'owner'
    if (isOwner) return { right: 'manage', mayDownload: true, mayReshare: true }
    if (grant) {
      const granted = rightsOfGrant(grant, space.workspaceId !== null)
      if (grant.source !== 'publication') return granted
      const others = decideRights(userId, space, role, further, path)
      return path.some(isLocked) ? others : combinedRights(granted, others)
    }
    const right = role && rightOfRole[role as WorkspaceRole]
    return right ? { right, mayDownload: true, mayReshare: hasRight(right, 'write') } : undefined
  }

  /**
   * Whether a folder above the node has a password. Share links, invitations and publications are suspended there,
   * since their visitors can't enter it.
   */
  function isBehindPassword(node: NodeKey): boolean {
    const [, ...above] = pathOf(node)
    return above.some(isLocked)
  }

  /** Users who joined a publication of the node, or of one above or below it. */
  const joinedAround = (node: NodeKey) =>
    findJoinedUsers.all(JSON.stringify([...pathOf(node), ...subtree(db, node)])) as string[]

  /** Whether a grant denies the user access to the node. Share links and imported packages don't override that. */
  const isDenied = (userId: string, node: NodeKey): boolean => grantsAlong(userId, pathOf(node))[0]?.right === 'none'

  /** The user's rights, within the limits of their access token, share link or publication. undefined: none. */
  function effectiveRights(user: Principal, resource: Resource): EffectiveRights | undefined {
    const { workspaceId, node } = resource
    const role = workspaceId === null ? undefined : (findRole.get(workspaceId, user.id) as string | undefined)
    const path = hasGrants.get(user.id) ? pathOf(node) : []
    const granted = decideRights(user.id, resource, role, grantsAlong(user.id, path), path)
    if (granted && user.link) return node && isBehindPassword(node) ? undefined : limitByLink(granted, user.link, node)
    if (granted && user.publication) return limitByPublication(granted, user.publication, node)
    return granted && user.token ? limitByToken(granted, rightsOfToken(user.token, lockedFolders()), node) : granted
  }

  /** All readers of a note see its comments, except users who can read it only through a read-only publication. */
  function mayReadComments(user: Principal, resource: Resource): boolean {
    const granted = effectiveRights(user, resource)
    if (!granted || hasRight(granted.right, 'comment')) return granted !== undefined
    const invitation = grantsAlong(user.id, pathOf(resource.node)).find(({ source }) => source !== 'publication')
    if (invitation) return invitation.right !== 'none'
    return effectiveRights({ id: user.id }, { ...resource, node: null }) !== undefined
  }

  /** Rights of a publication's guests. None on nodes that are locked or trashed, nor on their descendants. */
  function limitByPublication(
    { right, mayDownload }: EffectiveRights,
    publication: PublicationLimits,
    node: NodeKey | null,
  ) {
    const path = pathOf(node)
    const isPublic =
      path.includes(publication.folder) &&
      path.every((key) => {
        const { table, id } = splitNodeKey(key) ?? {}
        return table && !!isOpen[table].get(id)
      })
    if (!isPublic || !hasRight(right, 'manage')) return undefined
    return { right: publication.right, mayDownload: mayDownload && publication.mayDownload, mayReshare: false }
  }

  /** Returns a function that says which users may read the resource. It queries only joined publications. */
  function readersOf(resource: Resource): (userId: string) => boolean {
    const { workspaceId, node } = resource
    const members = workspaceId === null ? [] : (findMembers.all(workspaceId) as { userId: string; role: string }[])
    const roles = new Map(members.map(({ userId, role }) => [userId, role]))
    const path = pathOf(node)
    const grants = path.flatMap((key) => findGrantsOn.all(key) as (SourcedGrant & { userId: string })[])
    const byUser = groupBy(grants, ({ userId }) => userId)
    return (userId) => decideRights(userId, resource, roles.get(userId), byUser.get(userId) ?? [], path) !== undefined
  }

  /** Outside the tree, only the scopes of a token matter, but it never gets `manage`: it can't change members. */
  function limitByToken(
    granted: EffectiveRights,
    rightIn: ReturnType<typeof rightsOfToken>,
    node: NodeKey | null,
  ): EffectiveRights | undefined {
    const parsed = node && splitNodeKey(node)
    const folder = parsed?.table === 'notes' ? (findFolder.get(parsed.id) as string | null | undefined) : parsed?.id
    const maxRight = parsed ? rightIn(folder ?? null) : 'maintain'
    if (!maxRight) return undefined
    return hasRight(granted.right, maxRight) ? { ...granted, right: maxRight } : granted
  }

  /** Returns a function for the token's right in a folder. Caches inherited entries: each folder is read once. */
  function rightsOfToken(
    { notebooks }: TokenLimits,
    locked: ReadonlySet<string>,
  ): (folder: string | null) => Right | undefined {
    const inherited = new Map<string, Right | undefined>()

    function inheritedRight(folder: string): Right | undefined {
      const path: string[] = []
      let current: string | null = folder
      while (current && !inherited.has(current)) {
        const entry = notebooks?.get(current)
        inherited.set(current, entry?.includeDescendants ? rightOfEntry(entry) : undefined)
        if (entry?.includeDescendants) break
        path.push(current)
        current = findParentFolder.get(current) as string | null
      }
      const right = current ? inherited.get(current) : undefined
      for (const below of path) inherited.set(below, right)
      return right
    }

    return (folder) => {
      if (folder && locked.has(folder)) return undefined
      if (!notebooks) return 'manage'
      const entry = folder ? notebooks.get(folder) : undefined
      if (entry) return rightOfEntry(entry)
      return folder ? inheritedRight(folder) : undefined
    }
  }

  /** Folders with a password, and all folders in them, except the `unlocked` ones. */
  function lockedFolders(unlocked: readonly string[] = []): ReadonlySet<string> {
    return new Set(findLockedFolders.all(JSON.stringify(unlocked)) as string[])
  }

  /**
   * Folders that the request's unlock tokens leave locked. Lists contain their notes, and pages hide them. Exports and
   * other routes that select notes exclude them. For access tokens, only folders within their limits.
   */
  function lockedFoldersFor(request: FastifyRequest, user: Principal): ReadonlySet<string> {
    const { token } = user
    if (token) return new Set([...lockedFolders()].filter(rightsOfToken(token, new Set())))
    const sent = request.headers['x-folder-unlock-tokens']
    const tokens = typeof sent === 'string' ? sent.split(',') : []
    return lockedFolders([
      ...invisibleLockedFolders(user),
      ...tokens.flatMap((token) => {
        const unlock = secrets.readToken<FolderUnlock>('folder-unlock', token)
        if (unlock?.userId !== user.id) return []
        const password = findPassword.get(unlock.folderId.replace('notebook:', '')) as string | null | undefined
        return password && unlock.lock === lockFingerprint(password) ? unlock.folderId : []
      }),
    ])
  }

  /** Locked folders that the user can't see, but in which something is shared with them: this needs no password. */
  function invisibleLockedFolders(user: Principal): NodeKey[] {
    if (!hasGrants.get(user.id)) return []
    const folders = findPasswordsAbove.all(user.id) as (Space & { node: NodeKey })[]
    return folders.flatMap((folder) => (effectiveRights(user, folder) ? [] : folder.node))
  }

  function rightsFor(feature?: Feature) {
    function isOff({ workspaceId }: Space): boolean {
      return feature !== undefined && workspaceId !== null && !!isDisabled.get(workspaceId, feature)
    }

    const rightsOn = (user: Principal, resource: Resource): EffectiveRights | undefined =>
      isOff(resource) ? undefined : effectiveRights(user, resource)

    const may = (user: Principal, right: Right, resource: Resource): boolean =>
      hasRight(rightsOn(user, resource)?.right, right)

    /** Returns the resource. Throws 404 if the user can't read it, 403 if they lack the right. */
    function require<T extends Resource>(user: Principal, right: Right, resource: T | undefined): T {
      const granted = resource && effectiveRights(user, resource)
      if (!granted) throw notFound()
      if (isOff(resource)) throw featureDisabled()
      if (!hasRight(granted.right, right)) throw forbidden()
      return resource
    }

    /** The space of a request. `workspaceId`: absent, empty or "personal" for the user's own. */
    function openSpace(user: Principal, workspaceId: string | null | undefined, right: Right = 'read'): Resource {
      const isPersonal = !workspaceId || workspaceId === 'personal'
      const space = { userId: user.id, workspaceId: isPersonal ? null : workspaceId, node: null }
      const granted = effectiveRights(user, space)
      if (granted && isOff(space)) throw featureDisabled()
      if (!hasRight(granted?.right, right)) throw forbidden()
      return space
    }

    /** Readers may download, unless their grant says otherwise. */
    const mayDownload = (user: Principal, resource: Resource) => rightsOn(user, resource)?.mayDownload === true

    return { rightsOn, may, require, openSpace, mayDownload }
  }

  /** For lists, counts, search and bulk changes. `locked`: folders whose content is excluded. */
  function rowFilter(
    user: Principal,
    space: Space,
    right: Right,
    { table = 'notes', locked }: { table?: string; locked?: ReadonlySet<string> } = {},
  ): { where: string; values: string[] } {
    if (user.link) return { where: '0', values: [] }
    if (user.publication) return publicFilter(user, user.publication, space, right, table)
    const where = [spaceFilter(space, `${table}.`)]
    const values = [spaceIdOf(space)]

    function addCondition(condition: string, ...more: string[]): void {
      where.push(condition)
      values.push(...more)
    }

    const tree = treeTables[table]
    const granted = effectiveRights({ id: user.id }, { ...space, node: null })
    const hasSpaceRight = hasRight(granted?.right, right)
    const grants = tree && hasGrants.get(user.id) && !isOwner(user, space) ? (findGrants.all(user.id) as Grant[]) : []
    const differing = grants.filter((grant) => hasRight(grant.right, right) !== hasSpaceRight)
    if (tree && differing.length > 0) {
      const enough = `right IN ('${rights.slice(rights.indexOf(right)).join("', '")}')`
      addCondition(
        `${table}.id ${hasSpaceRight ? 'NOT IN' : 'IN'} (${decidedBy(hasSpaceRight ? `NOT ${enough}` : enough)}
           SELECT substr(node, ${tree.kind.length + 2}) FROM decided WHERE node LIKE '${tree.kind}:%')`,
        JSON.stringify(rightsAtLocks(user.id, space)),
        user.id,
      )
    } else if (!hasSpaceRight) addCondition('0')

    const { token } = user
    if (tree && token) {
      const rightIn = rightsOfToken(token, lockedFolders())
      const folders = db
        .prepare(`SELECT id FROM notebooks WHERE ${spaceFilter(space)}`)
        .pluck()
        .all(spaceIdOf(space))
      const open = (folders as string[]).filter((folder) => hasRight(rightIn(folder), right))
      const orNone = token.notebooks ? '' : `${tree.folder} IS NULL OR `
      addCondition(`(${orNone}${tree.folder} IN (SELECT value FROM json_each(?)))`, JSON.stringify(open))
    }
    if (tree && locked?.size) {
      addCondition(
        `(${tree.folder} IS NULL OR ${tree.folder} NOT IN (SELECT value FROM json_each(?)))`,
        JSON.stringify([...locked]),
      )
    }
    return { where: where.join(' AND '), values }
  }

  function publicFilter(user: Principal, { folder }: PublicationLimits, space: Space, right: Right, table: string) {
    const tree = treeTables[table]
    if (!tree || !hasRight(effectiveRights(user, { ...space, node: folder })?.right, right))
      return { where: '0', values: [] }
    const { where, values } = rowFilter({ id: user.id }, space, 'manage', { table })
    return {
      // CROSS JOIN makes SQLite start at the folder. Otherwise it would read the notes of all users.
      where: `${where} AND ${table}.id IN (
        WITH RECURSIVE public(node) AS (
          SELECT ? UNION SELECT 'notebook:' || notebooks.id FROM public CROSS JOIN notebooks ON notebooks.treeParent = public.node
            WHERE notebooks.isDeleted = 0 AND notebooks.passwordHash IS NULL
          UNION SELECT 'note:' || notes.id FROM public CROSS JOIN notes ON notes.treeParent = public.node
            WHERE notes.isTrashed = 0
        ) SELECT substr(node, ${tree.kind.length + 2}) FROM public WHERE node LIKE '${tree.kind}:%')`,
      values: [...values, folder],
    }
  }

  /**
   * For whole trees: a user's rights on locked folders and published ones, if they joined a publication. These count like
   * grants on the folders.
   */
  function rightsAtLocks(userId: string, space: Space): Grant[] {
    const joined = findJoined.all(userId) as NodeKey[]
    if (joined.length === 0) return []
    const locked = db.prepare(
      `SELECT 'notebook:' || id FROM notebooks WHERE ${spaceFilter(space)} AND passwordHash IS NOT NULL`,
    )
    const nodes = new Set([...joined, ...(locked.pluck().all(spaceIdOf(space)) as NodeKey[])])
    return [...nodes].map((node) => {
      const granted = effectiveRights({ id: userId }, { ...space, node })
      return {
        node,
        right: granted?.right ?? 'none',
        mayDownload: granted?.mayDownload ? 1 : 0,
        mayReshare: granted?.mayReshare ? 1 : 0,
      }
    })
  }

  function isOwner(user: Principal, { userId, workspaceId }: Space): boolean {
    return workspaceId === null ? userId === user.id : findRole.get(workspaceId, user.id) === 'owner'
  }

  /** Returns a function for the user's rights on any node of the space. It queries the database only once. */
  function rightsInTree(user: Principal, space: Space): (node: NodeKey) => EffectiveRights | undefined {
    const spaceRights = effectiveRights(user, { ...space, node: null })
    if (isOwner(user, space) || !hasGrants.get(user.id)) return () => spaceRights
    const decided = db
      .prepare(`${decidedBy('1')} SELECT * FROM decided`)
      .all(JSON.stringify(rightsAtLocks(user.id, space)), user.id) as Grant[]
    const byNode = new Map(decided.map((grant) => [grant.node, rightsOfGrant(grant, space.workspaceId !== null)]))
    return (node) => (byNode.has(node) ? byNode.get(node) : spaceRights)
  }

  /** The user's rights and locked folders in a space. Devices fetch their offline copy again when it changes. */
  function rightsFingerprint(user: Principal, space: Space, locked: ReadonlySet<string>): string {
    function idsIn(table: string): Set<unknown> {
      return new Set(
        db
          .prepare(`SELECT id FROM ${table} WHERE ${spaceFilter(space)}`)
          .pluck()
          .all(spaceIdOf(space)),
      )
    }
    const folders = idsIn('notebooks')
    const grants = isOwner(user, space)
      ? []
      : [...(findGrants.all(user.id) as Grant[]), ...rightsAtLocks(user.id, space)]
    const notes = grants.length > 0 ? idsIn('notes') : new Set()
    const grantsInSpace = grants.filter(({ node }) => {
      const { table, id } = splitNodeKey(node) ?? {}
      return (table === 'notebooks' ? folders : notes).has(id)
    })
    return JSON.stringify([
      effectiveRights(user, { ...space, node: null }),
      grantsInSpace.map(({ node, right, mayDownload, mayReshare }) => [node, right, mayDownload, mayReshare]).sort(),
      [...locked].filter((id) => folders.has(id)).sort(),
    ])
  }

  /** The topmost readable node on the path to a shared resource. null if the user has rights on the whole space. */
  function sharedRoot(user: Principal, resource: Resource): NodeKey | null {
    const { workspaceId } = resource
    if (effectiveRights(user, { ...resource, node: null })) return null
    const role = workspaceId === null ? undefined : (findRole.get(workspaceId, user.id) as string | undefined)
    const rightIn = user.token && rightsOfToken(user.token, lockedFolders())
    const path: NodeKey[] = []
    const grants: SourcedGrant[] = []
    let root: NodeKey | null = null
    for (const node of pathOf(resource.node).reverse()) {
      path.unshift(node)
      grants.unshift(...grantsAlong(user.id, [node]))
      const granted = decideRights(user.id, resource, role, grants, path)
      const mayRead = granted && (!rightIn || limitByToken(granted, rightIn, node))
      root = mayRead ? (root ?? node) : null
    }
    return root
  }

  /** Spaces in which single nodes are shared with the user, who has no rights on the space itself. */
  function sharedSpaces(user: Principal): Space[] {
    if (!hasGrants.get(user.id)) return []
    const spaces = findGrantedSpaces.all({ userId: user.id }) as Space[]
    return spaces.filter(
      (space) =>
        !isDisabled.get(space.workspaceId, 'notes') && !effectiveRights({ id: user.id }, { ...space, node: null }),
    )
  }

  /** The readable notes of a space. The personal space includes what others have shared, except in `locked` folders. */
  function noteFilterWithShared(
    user: Principal,
    space: Space,
    locked: ReadonlySet<string>,
  ): { where: string; values: string[] } {
    const own = rowFilter(user, space, 'read')
    const shared = space.workspaceId === null ? sharedSpaces(user) : []
    if (shared.length === 0) return own
    return anyOf([own, ...shared.map((theirs) => rowFilter(user, theirs, 'read', { locked }))])
  }

  /** The readable notes of all spaces. */
  function noteFilterEverywhere(user: Principal, locked: ReadonlySet<string>): { where: string; values: string[] } {
    const workspaces = (findWorkspaces.all(user.id) as string[])
      .filter((workspaceId) => !isDisabled.get(workspaceId, 'notes'))
      .map((workspaceId) => ({ userId: user.id, workspaceId }))
    const spaces = [{ userId: user.id, workspaceId: null }, ...workspaces, ...sharedSpaces(user)]
    return anyOf(spaces.map((space) => rowFilter(user, space, 'read', { locked })))
  }

  const noteResource = (noteId: string) => findNote.get(noteId) as Resource | undefined

  function membersOf(workspaceId: string): string[] {
    return (findMembers.all(workspaceId) as { userId: string }[]).map(({ userId }) => userId)
  }

  /** A file is readable for its uploader, and for everyone who may read a resource that contains it. */
  function fileRight(user: Principal, attachmentId: string): 'none' | 'view' | 'download' {
    const uploader = findUploader.get(attachmentId) as ({ userId: string; isDirect: 0 | 1 } & Space) | undefined
    if (uploader === undefined) return 'none'
    // Access tokens and guests need a resource that contains the file.
    const isSignedInUser = !user.token && !user.link && !user.publication
    if (uploader.userId === user.id && isSignedInUser) return 'download'
    let result: 'none' | 'view' = 'none'
    const isShared = !!uploader.isDirect && uploader.workspaceId !== null && isSignedInUser
    const resources: (Resource & { needed: Right })[] = isShared ? [{ ...uploader, node: null, needed: 'read' }] : []
    for (const find of findFileResources) resources.push(...(find.all({ id: attachmentId }) as typeof resources))
    for (const resource of resources) {
      // Tokens that are limited to folders can't read files outside the tree, such as a task's picture.
      if (user.token?.notebooks && resource.node === null) continue
      const rightsHere = effectiveRights(user, resource)
      if (!hasRight(rightsHere?.right, resource.needed)) continue
      if (rightsHere?.mayDownload) return 'download'
      result = 'view'
    }
    return result
  }

  const mayReadFile = (user: Principal, attachmentId: string) => fileRight(user, attachmentId) !== 'none'

  function requireTransferEnabled(user: Principal, space: Space, direction: 'export' | 'import'): void {
    if (space.workspaceId !== null) return
    const row = findTransfer.get(user.id) as Record<string, unknown>
    const isOn = row[direction === 'export' ? 'personalExportEnabled' : 'personalImportEnabled']
    if (row.role === 'admin' || isOn) return
    throw new HttpError(403, direction === 'export' ? 'PERSONAL_EXPORT_DISABLED' : 'PERSONAL_IMPORT_DISABLED', {
      en: `The administrator has disabled "Personal-space ${direction}".`,
      zh: `管理员已关闭「个人空间${direction === 'export' ? '导出' : '导入'}」功能`,
    })
  }

  return {
    ...rightsFor(),
    /** The same functions for a feature that workspaces can switch off. */
    forFeature: rightsFor,
    isOwner,
    pathOf,
    isDenied,
    isBehindPassword,
    joinedAround,
    mayReadComments,
    readersOf,
    rowFilter,
    rightsInTree,
    rightsFingerprint,
    sharedRoot,
    sharedSpaces,
    noteFilterWithShared,
    noteFilterEverywhere,
    lockedFolders,
    lockedFoldersFor,
    requireTransferEnabled,
    noteResource,
    membersOf,
    fileRight,
    mayReadFile,
  }
}

export interface FolderUnlock {
  userId: string
  exp: number
  folderId: string
  /** Fingerprint of the password. Changing the password invalidates all tokens. */
  lock: string
}

export const lockFingerprint = (passwordHash: string): string =>
  createHash('sha256').update(passwordHash).digest('base64url').slice(0, 16)

/** What either allows. */
function combinedRights(a: EffectiveRights | undefined, b: EffectiveRights | undefined): EffectiveRights | undefined {
  if (!a || !b) return a ?? b
  return {
    right: hasRight(a.right, b.right) ? a.right : b.right,
    mayDownload: a.mayDownload || b.mayDownload,
    mayReshare: a.mayReshare || b.mayReshare,
  }
}

const rightOfEntry = ({ permission }: { permission: 'read' | 'write' }): Right =>
  permission === 'write' ? 'maintain' : 'read'

/** A share link is void when its creator loses the right to reshare. */
function limitByLink({ right, mayDownload, mayReshare }: EffectiveRights, link: LinkLimits, node: NodeKey | null) {
  if (node !== `note:${link.noteId}` || !mayReshare) return undefined
  return { right: hasRight(right, link.right) ? link.right : right, mayDownload, mayReshare: false }
}

function rightsOfGrant({ right, mayDownload, mayReshare }: Grant, isInWorkspace: boolean): EffectiveRights | undefined {
  if (right === 'none') return undefined
  return {
    right,
    mayDownload: mayDownload === 1,
    mayReshare: mayReshare === 1 || hasRight(right, isInWorkspace ? 'write' : 'manage'),
  }
}

/**
 * A common table expression `decided`: the nodes whose nearest grant fulfils the condition `chosen`. Its parameters are
 * `rightsAtLocks` as JSON and the user.
 */
function decidedBy(chosen: string): string {
  return `
  WITH RECURSIVE locks AS MATERIALIZED (
    SELECT value ->> 'node' AS node, value ->> 'right' AS right, value ->> 'mayDownload' AS mayDownload,
      value ->> 'mayReshare' AS mayReshare FROM json_each(?)
  ), given AS MATERIALIZED (
    SELECT * FROM locks UNION ALL SELECT * FROM (${userGrants}) WHERE node NOT IN (SELECT node FROM locks)
  ), decided(node, right, mayDownload, mayReshare) AS (
    SELECT * FROM given WHERE ${chosen}
    UNION SELECT 'notebook:' || notebooks.id, decided.right, decided.mayDownload, decided.mayReshare
      FROM decided JOIN notebooks ON notebooks.treeParent = decided.node
      WHERE 'notebook:' || notebooks.id NOT IN (SELECT node FROM given)
    UNION SELECT 'note:' || notes.id, decided.right, decided.mayDownload, decided.mayReshare
      FROM decided JOIN notes ON notes.treeParent = decided.node
      WHERE 'note:' || notes.id NOT IN (SELECT node FROM given)
  )`
}

function anyOf(conditions: readonly { where: string; values: string[] }[]): { where: string; values: string[] } {
  return {
    // IIF hides the OR from the query planner, which would otherwise scan whole spaces before other conditions.
    where: `IIF(${conditions.map(({ where }) => `(${where})`).join(' OR ')}, 1, 0)`,
    values: conditions.flatMap(({ values }) => values),
  }
}

/** The fields of a note that tell a page about its user's rights. None in the user's own personal space. */
export function noteRightsFieldsOf(
  user: Principal,
  { workspaceId, userId }: Space,
  { right, mayReshare: canReshare, mayDownload }: EffectiveRights,
): NoteRightsFields {
  if (workspaceId === null && userId === user.id) return {}
  return {
    permission: permissionOf(right),
    canReshare,
    ...(!mayDownload && { mayDownload }),
    ...(right === 'write' && { mayMove: false }),
  }
}

/** The right as clients know it, without `maintain`. */
export const permissionOf = <T extends Right | 'none'>(right: T) =>
  right === 'maintain' ? 'write' : (right as Exclude<T, 'maintain'>)

function featureDisabled(): HttpError {
  return new HttpError(403, 'FEATURE_DISABLED', {
    en: 'This module is switched off in this workspace.',
    zh: '此工作区已关闭该功能',
  })
}
