import { createHash } from 'node:crypto'
import type { FastifyRequest } from 'fastify'
import type { NotePermission, NoteRightsFields } from '@/api/records'
import type { WorkspaceRole } from '@/api/routes/accounts'
import { resourcesWithFile } from '../files/fileUses'
import { selectPath, spaceFilter, spaceValue, splitNodeKey } from '../notes/tree'
import { forbidden, notFound, Refusal } from '../refusal'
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

/** What somebody held before they left waits until they are back, but what shuts them out goes on doing so. */
const grantsNow = `(SELECT userId, node, kind, right, mayDownload, mayReshare
  FROM node_grants WHERE isAway = 0 OR right = 'none')`
/** The grants of one user. On one node the override wins. */
const givenTo = `
  SELECT node, right, mayDownload, mayReshare FROM ${grantsNow} AS given WHERE userId = ? AND (kind = 'override'
    OR NOT EXISTS (SELECT 1 FROM ${grantsNow} WHERE userId = given.userId AND node = given.node AND kind = 'override'))`

const treeTables: Record<string, { kind: 'note' | 'notebook'; folder: string }> = {
  notes: { kind: 'note', folder: 'notes.notebookId' },
  notebooks: { kind: 'notebook', folder: 'notebooks.id' },
}

/** Whether one right includes the other. */
export function holds(held: Right | 'none' | undefined, right: Right): boolean {
  return held !== undefined && held !== 'none' && rights.indexOf(held) >= rights.indexOf(right)
}

interface Grant {
  node: NodeKey
  right: Right | 'none'
  mayDownload: 0 | 1
  mayReshare: 0 | 1
}

/** The one place that decides who may do what. Routes ask here; none compares owners, roles or grants itself. */
export function createAccess(db: Database, secrets: Secrets): Access {
  const findRole = db.prepare('SELECT role FROM workspace_members WHERE workspaceId = ? AND userId = ?').pluck()
  const findWorkspaces = db.prepare('SELECT workspaceId FROM workspace_members WHERE userId = ?').pluck()
  const findMembers = db.prepare('SELECT userId, role FROM workspace_members WHERE workspaceId = ?')
  const hasGrants = db.prepare('SELECT 1 FROM node_grants WHERE userId = ? LIMIT 1').pluck()
  const findGrants = db.prepare(givenTo)
  const findGrant = db.prepare(
    `SELECT node, right, mayDownload, mayReshare FROM ${grantsNow} WHERE userId = ? AND node = ?
     ORDER BY kind = 'override' DESC LIMIT 1`,
  )
  const findSource = db
    .prepare(`SELECT source FROM node_grants WHERE userId = ? AND node = ? ORDER BY kind = 'override' DESC LIMIT 1`)
    .pluck()
  const findGrantsOn = db.prepare(
    `SELECT userId, node, right, mayDownload, mayReshare FROM ${grantsNow} WHERE node = ?
     ORDER BY kind = 'override' DESC`,
  )
  const findPath = db.prepare(selectPath).pluck()
  const isOpen = {
    notes: db.prepare('SELECT 1 FROM notes WHERE id = ? AND isTrashed = 0').pluck(),
    notebooks: db.prepare('SELECT 1 FROM notebooks WHERE id = ? AND isDeleted = 0 AND passwordHash IS NULL').pluck(),
  }
  const findNote = db.prepare("SELECT userId, workspaceId, 'note:' || id AS node FROM notes WHERE id = ?")
  const findFolder = db.prepare('SELECT notebookId FROM notes WHERE id = ?').pluck()
  const folderAbove = db.prepare('SELECT parentId FROM notebooks WHERE id = ?').pluck()
  const findUploader = db.prepare('SELECT userId, workspaceId, isDirect FROM attachments WHERE id = ?')
  const findFileThings = resourcesWithFile.map((select) => db.prepare(select))
  const isDisabled = db.prepare('SELECT 1 FROM disabled_features WHERE workspaceId = ? AND feature = ?').pluck()
  const findPassword = db.prepare('SELECT passwordHash FROM notebooks WHERE id = ?').pluck()
  const findClosed = db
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

  /** The node and all above it, nearest first. */
  const pathOf = (node: NodeKey | null) => (node ? (findPath.all({ key: node }) as NodeKey[]) : [])

  /** The nearest says what somebody may do. */
  function nearestGrant(userId: string, node: NodeKey | null): Grant | undefined {
    if (!node || !hasGrants.get(userId)) return undefined
    for (const at of pathOf(node)) {
      const grant = findGrant.get(userId, at) as Grant | undefined
      if (grant) return grant
    }
    return undefined
  }

  /**
   * Whether a folder above the node has a password. Visitors of links are asked for none, so no share link, invitation
   * or public page leads there until the password is removed.
   */
  function isBehindPassword(node: NodeKey): boolean {
    const [, ...above] = pathOf(node)
    return above.some((key) => key.startsWith('notebook:') && !!findPassword.get(key.slice('notebook:'.length)))
  }

  /** Said of this very person, here or further up. Links and packages open nothing against it. */
  const isShutOut = (userId: string, node: NodeKey): boolean => nearestGrant(userId, node)?.right === 'none'

  function judge(user: Principal, thing: Resource): EffectiveRights | undefined {
    const { workspaceId, node } = thing
    const role = workspaceId === null ? undefined : (findRole.get(workspaceId, user.id) as string | undefined)
    const grant = nearestGrant(user.id, node)
    const held = decide(user.id, thing, role, grant)
    if (held && user.link) return node && isBehindPassword(node) ? undefined : throughLink(held, user.link, node)
    if (held && user.publication) return throughPublication(held, user.publication, node)
    return held && user.token ? limited(held, rightsOfToken(user.token, closedFolders()), node) : held
  }

  /**
   * Whoever reads a note reads its comments, except users who joined from a public page that lets its visitors only read:
   * these see no more than the visitors.
   */
  function mayReadComments(user: Principal, thing: Resource): boolean {
    const held = judge(user, thing)
    if (!held || holds(held.right, 'comment')) return held !== undefined
    const grant = nearestGrant(user.id, thing.node)
    return !grant || findSource.get(user.id, grant.node) !== 'publication'
  }

  /** What is locked or in the recycle bin is not public, nor is anything below it. */
  function throughPublication(
    { right, mayDownload }: EffectiveRights,
    publication: PublicationLimits,
    node: NodeKey | null,
  ) {
    const path = pathOf(node)
    const isPublic =
      path.includes(publication.folder) &&
      path.every((at) => {
        const { table, id } = splitNodeKey(at) ?? {}
        return table && !!isOpen[table].get(id)
      })
    if (!isPublic || !holds(right, 'manage')) return undefined
    return { right: publication.right, mayDownload: mayDownload && publication.mayDownload, mayReshare: false }
  }

  /** Who of many may read a thing, such as all who have a page open: everything is looked up once. */
  function readersOf(thing: Resource): (userId: string) => boolean {
    const { workspaceId, node } = thing
    const members = workspaceId === null ? [] : (findMembers.all(workspaceId) as { userId: string; role: string }[])
    const roles = new Map(members.map(({ userId, role }) => [userId, role]))
    const nearest = new Map<string, Grant>()
    for (const at of pathOf(node)) {
      for (const grant of findGrantsOn.all(at) as (Grant & { userId: string })[]) {
        if (!nearest.has(grant.userId)) nearest.set(grant.userId, grant)
      }
    }
    return (userId) => decide(userId, thing, roles.get(userId), nearest.get(userId)) !== undefined
  }

  /** Outside the tree, an access token's scope decides, but who belongs to a space is no matter for programs. */
  function limited(
    held: EffectiveRights,
    rightIn: ReturnType<typeof rightsOfToken>,
    node: NodeKey | null,
  ): EffectiveRights | undefined {
    const at = node && splitNodeKey(node)
    const folder = at?.table === 'notes' ? (findFolder.get(at.id) as string | null | undefined) : at?.id
    const most = at ? rightIn(folder ?? null) : 'maintain'
    if (!most) return undefined
    return holds(held.right, most) ? { ...held, right: most } : held
  }

  /** What a token may do in a folder. However many are asked for, and however deep they stand, each is read once. */
  function rightsOfToken(
    { notebooks }: TokenLimits,
    closed: ReadonlySet<string>,
  ): (folder: string | null) => Right | undefined {
    const handedDown = new Map<string, Right | undefined>()

    function fromAbove(folder: string): Right | undefined {
      const path: string[] = []
      let at: string | null = folder
      while (at && !handedDown.has(at)) {
        const entry = notebooks?.get(at)
        handedDown.set(at, entry?.includeDescendants ? rightOfEntry(entry) : undefined)
        if (entry?.includeDescendants) break
        path.push(at)
        at = folderAbove.get(at) as string | null
      }
      const right = at ? handedDown.get(at) : undefined
      for (const below of path) handedDown.set(below, right)
      return right
    }

    return (folder) => {
      if (folder && closed.has(folder)) return undefined
      if (!notebooks) return 'manage'
      const entry = folder ? notebooks.get(folder) : undefined
      if (entry) return rightOfEntry(entry)
      return folder ? fromAbove(folder) : undefined
    }
  }

  /** Folders behind a password, and all folders in them. */
  function closedFolders(opened: readonly string[] = []): ReadonlySet<string> {
    return new Set(findClosed.all(JSON.stringify(opened)) as string[])
  }

  /**
   * What the user's unlock tokens leave closed. The screens hide these by themselves; where the server chooses what to
   * hand out, nothing in them goes out. A program for certain folders hears of no others.
   */
  function lockedFor(request: FastifyRequest, user: Principal): ReadonlySet<string> {
    const { token } = user
    if (token) return new Set([...closedFolders()].filter(rightsOfToken(token, new Set())))
    const sent = request.headers['x-folder-unlock-tokens']
    const tokens = typeof sent === 'string' ? sent.split(',') : []
    return closedFolders([
      ...passwordsNeverAsked(user),
      ...tokens.flatMap((token) => {
        const opened = secrets.readToken<FolderUnlock>('folder-unlock', token)
        if (opened?.userId !== user.id) return []
        const password = findPassword.get(opened.folderId.replace('notebook:', '')) as string | null | undefined
        return password && opened.lock === lockOf(password) ? opened.folderId : []
      }),
    ])
  }

  /** Whoever was given a single note or folder has it without the password of a folder above, which they don't even see. */
  function passwordsNeverAsked(user: Principal): NodeKey[] {
    if (!hasGrants.get(user.id)) return []
    const folders = findPasswordsAbove.all(user.id) as (Space & { node: NodeKey })[]
    return folders.flatMap((folder) => (judge(user, folder) ? [] : folder.node))
  }

  function rightsFor(feature?: Feature) {
    function isOff({ workspaceId }: Space): boolean {
      return feature !== undefined && workspaceId !== null && !!isDisabled.get(workspaceId, feature)
    }

    const heldOn = (user: Principal, thing: Resource): EffectiveRights | undefined =>
      isOff(thing) ? undefined : judge(user, thing)

    const may = (user: Principal, right: Right, thing: Resource): boolean => holds(heldOn(user, thing)?.right, right)

    /** Gives the thing back, or refuses: 404 for what the user may not even see, 403 for the rest. */
    function require<T extends Resource>(user: Principal, right: Right, thing: T | undefined): T {
      const held = thing && judge(user, thing)
      if (!held) throw notFound()
      if (isOff(thing)) throw featureDisabled()
      if (!holds(held.right, right)) throw forbidden()
      return thing
    }

    /** The space that a request's `workspaceId` names; absent, empty or "personal" is the user's own. */
    function openSpace(user: Principal, workspaceId: string | null | undefined, right: Right = 'read'): Resource {
      const isPersonal = !workspaceId || workspaceId === 'personal'
      const space = { userId: user.id, workspaceId: isPersonal ? null : workspaceId, node: null }
      const held = judge(user, space)
      if (held && isOff(space)) throw featureDisabled()
      if (!holds(held?.right, right)) throw forbidden()
      return space
    }

    /** Whoever may read may also download, unless the grant that decides says no. */
    const mayDownload = (user: Principal, thing: Resource) => heldOn(user, thing)?.mayDownload === true

    return { heldOn, may, require, openSpace, mayDownload }
  }

  /**
   * The rows of a table that the user holds a right on, as a condition and its values: for lists, counts, search, and
   * whatever changes many at once. `locked` leaves out what lies in those folders.
   */
  function listed(
    user: Principal,
    space: Space,
    right: Right,
    { table = 'notes', locked }: { table?: string; locked?: ReadonlySet<string> } = {},
  ): { where: string; values: string[] } {
    if (user.link) return { where: '0', values: [] }
    if (user.publication) return published(user, user.publication, space, right, table)
    const where = [spaceFilter(space, `${table}.`)]
    const values = [spaceValue(space)]

    function also(condition: string, ...more: string[]): void {
      where.push(condition)
      values.push(...more)
    }

    const tree = treeTables[table]
    const held = judge({ id: user.id }, { ...space, node: null })
    const isHeld = holds(held?.right, right)
    const grants = tree && hasGrants.get(user.id) && !isOwner(user, space) ? (findGrants.all(user.id) as Grant[]) : []
    const differing = grants.filter((grant) => holds(grant.right, right) !== isHeld)
    if (tree && differing.length > 0) {
      const enough = `right IN ('${rights.slice(rights.indexOf(right)).join("', '")}')`
      also(
        `${table}.id ${isHeld ? 'NOT IN' : 'IN'} (${decidedBy(isHeld ? `NOT ${enough}` : enough)}
           SELECT substr(node, ${tree.kind.length + 2}) FROM decided WHERE node LIKE '${tree.kind}:%')`,
        user.id,
      )
    } else if (!isHeld) also('0')

    const { token } = user
    if (tree && token) {
      const rightIn = rightsOfToken(token, closedFolders())
      const folders = db
        .prepare(`SELECT id FROM notebooks WHERE ${spaceFilter(space)}`)
        .pluck()
        .all(spaceValue(space))
      const open = (folders as string[]).filter((folder) => holds(rightIn(folder), right))
      const orNone = token.notebooks ? '' : `${tree.folder} IS NULL OR `
      also(`(${orNone}${tree.folder} IN (SELECT value FROM json_each(?)))`, JSON.stringify(open))
    }
    if (tree && locked?.size) {
      also(
        `(${tree.folder} IS NULL OR ${tree.folder} NOT IN (SELECT value FROM json_each(?)))`,
        JSON.stringify([...locked]),
      )
    }
    return { where: where.join(' AND '), values }
  }

  function published(user: Principal, { folder }: PublicationLimits, space: Space, right: Right, table: string) {
    const tree = treeTables[table]
    if (!tree || !holds(judge(user, { ...space, node: folder })?.right, right)) return { where: '0', values: [] }
    const { where, values } = listed({ id: user.id }, space, 'manage', { table })
    return {
      // CROSS: from the folder down. Else the database would sort all notes of everybody first.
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

  function isOwner(user: Principal, { userId, workspaceId }: Space): boolean {
    return workspaceId === null ? userId === user.id : findRole.get(workspaceId, user.id) === 'owner'
  }

  /** For a whole tree at once: what the user holds on each node of the space. */
  function heldInTree(user: Principal, space: Space): (node: NodeKey) => EffectiveRights | undefined {
    const everywhere = judge(user, { ...space, node: null })
    if (isOwner(user, space) || !hasGrants.get(user.id)) return () => everywhere
    const decided = db.prepare(`${decidedBy('1')} SELECT * FROM decided`).all(user.id) as Grant[]
    const byNode = new Map(decided.map((grant) => [grant.node, heldThrough(grant, space.workspaceId !== null)]))
    return (node) => (byNode.has(node) ? byNode.get(node) : everywhere)
  }

  /**
   * Another text as soon as anything changes that the user may do in the space, or what lies behind a password there. For
   * copies that have to follow.
   */
  function rightsIn(user: Principal, space: Space, locked: ReadonlySet<string>): string {
    function idsIn(table: string): Set<unknown> {
      return new Set(
        db
          .prepare(`SELECT id FROM ${table} WHERE ${spaceFilter(space)}`)
          .pluck()
          .all(spaceValue(space)),
      )
    }
    const folders = idsIn('notebooks')
    const grants = isOwner(user, space) ? [] : (findGrants.all(user.id) as Grant[])
    const notes = grants.length > 0 ? idsIn('notes') : new Set()
    const here = grants.filter(({ node }) => {
      const { table, id } = splitNodeKey(node) ?? {}
      return (table === 'notebooks' ? folders : notes).has(id)
    })
    return JSON.stringify([
      judge(user, { ...space, node: null }),
      here.map(({ node, right, mayDownload, mayReshare }) => [node, right, mayDownload, mayReshare]).sort(),
      [...locked].filter((id) => folders.has(id)).sort(),
    ])
  }

  /** The highest node above, itself included, that was shared with somebody who has no right on the space. */
  function sharedRoot(user: Principal, thing: Resource): NodeKey | null {
    const { workspaceId } = thing
    if (judge(user, { ...thing, node: null })) return null
    const role = workspaceId === null ? undefined : (findRole.get(workspaceId, user.id) as string | undefined)
    const rightIn = user.token && rightsOfToken(user.token, closedFolders())
    let nearest: Grant | undefined
    let root: NodeKey | null = null
    for (const node of pathOf(thing.node).reverse()) {
      nearest = (findGrant.get(user.id, node) as Grant | undefined) ?? nearest
      const held = decide(user.id, thing, role, nearest)
      const mayRead = held && (!rightIn || limited(held, rightIn, node))
      root = mayRead ? (root ?? node) : null
    }
    return root
  }

  /** Where something was shared with somebody who has no right on the space itself. */
  function sharedSpaces(user: Principal): Space[] {
    if (!hasGrants.get(user.id)) return []
    const spaces = findGrantedSpaces.all({ userId: user.id }) as Space[]
    return spaces.filter(
      (space) => !isDisabled.get(space.workspaceId, 'notes') && !judge({ id: user.id }, { ...space, node: null }),
    )
  }

  /** For search: the readable notes of a space, and beside the personal one what others shared, as the tree has it. */
  function withShared(user: Principal, space: Space, locked: ReadonlySet<string>): { where: string; values: string[] } {
    const own = listed(user, space, 'read')
    const shared = space.workspaceId === null ? sharedSpaces(user) : []
    if (shared.length === 0) return own
    return anyOf([own, ...shared.map((theirs) => listed(user, theirs, 'read', { locked }))])
  }

  /** The readable notes of all spaces at once. */
  function listedEverywhere(user: Principal, locked: ReadonlySet<string>): { where: string; values: string[] } {
    const workspaces = (findWorkspaces.all(user.id) as string[])
      .filter((workspaceId) => !isDisabled.get(workspaceId, 'notes'))
      .map((workspaceId) => ({ userId: user.id, workspaceId }))
    const spaces = [{ userId: user.id, workspaceId: null }, ...workspaces, ...sharedSpaces(user)]
    return anyOf(spaces.map((space) => listed(user, space, 'read', { locked })))
  }

  const noteThing = (noteId: string) => findNote.get(noteId) as Resource | undefined

  function membersOf(workspaceId: string): string[] {
    return (findMembers.all(workspaceId) as { userId: string }[]).map(({ userId }) => userId)
  }

  /** A file is readable for whoever uploaded it, and for whoever may see a thing that shows it. */
  function heldOnFile(user: Principal, attachmentId: string): 'nothing' | 'sight' | 'download' {
    const uploader = findUploader.get(attachmentId) as ({ userId: string; isDirect: 0 | 1 } & Space) | undefined
    if (uploader === undefined) return 'nothing'
    // Programs and guests come by the things that show it.
    const isInPerson = !user.token && !user.link && !user.publication
    if (uploader.userId === user.id && isInPerson) return 'download'
    let held: 'nothing' | 'sight' = 'nothing'
    const isForAll = !!uploader.isDirect && uploader.workspaceId !== null && isInPerson
    const things: (Resource & { needed: Right })[] = isForAll ? [{ ...uploader, node: null, needed: 'read' }] : []
    for (const find of findFileThings) things.push(...(find.all({ id: attachmentId }) as typeof things))
    for (const thing of things) {
      // A program that may enter certain folders gets nothing that lies beside them, such as a task's picture.
      if (user.token?.notebooks && thing.node === null) continue
      const onThing = judge(user, thing)
      if (!holds(onThing?.right, thing.needed)) continue
      if (onThing?.mayDownload) return 'download'
      held = 'sight'
    }
    return held
  }

  const mayReadFile = (user: Principal, attachmentId: string) => heldOnFile(user, attachmentId) !== 'nothing'

  /** An administrator may have taken from somebody the way out of, or into, their personal space. */
  function requireTransfer(user: Principal, space: Space, way: 'export' | 'import'): void {
    if (space.workspaceId !== null) return
    const row = findTransfer.get(user.id) as Record<string, unknown>
    const isOn = row[way === 'export' ? 'personalExportEnabled' : 'personalImportEnabled']
    if (row.role === 'admin' || isOn) return
    throw new Refusal(403, way === 'export' ? 'PERSONAL_EXPORT_DISABLED' : 'PERSONAL_IMPORT_DISABLED', {
      en: `The administrator has disabled "Personal-space ${way}".`,
      zh: `管理员已关闭「个人空间${way === 'export' ? '导出' : '导入'}」功能`,
    })
  }

  return {
    ...rightsFor(),
    /** The same, for a module that a workspace may do without. */
    of: rightsFor,
    isOwner,
    pathOf,
    isShutOut,
    isBehindPassword,
    mayReadComments,
    readersOf,
    listed,
    heldInTree,
    rightsIn,
    sharedRoot,
    sharedSpaces,
    withShared,
    listedEverywhere,
    closedFolders,
    lockedFor,
    requireTransfer,
    noteThing,
    membersOf,
    heldOnFile,
    mayReadFile,
  }
}

/** What an unlock token says. */
export interface FolderUnlock {
  userId: string
  exp: number
  folderId: string
  /** Which password opened it: a new one closes the folder for everybody. */
  lock: string
}

export const lockOf = (passwordHash: string): string =>
  createHash('sha256').update(passwordHash).digest('base64url').slice(0, 16)

/** The owner first, then the nearest grant, then the role in the workspace. */
function decide(
  userId: string,
  thing: Space,
  role: string | undefined,
  grant: Grant | undefined,
): EffectiveRights | undefined {
  const isOwner = thing.workspaceId === null ? thing.userId === userId : role === 'owner'
  if (isOwner) return { right: 'manage', mayDownload: true, mayReshare: true }
  if (grant) return heldThrough(grant, thing.workspaceId !== null)
  const right = role && rightOfRole[role as WorkspaceRole]
  return right ? { right, mayDownload: true, mayReshare: holds(right, 'write') } : undefined
}

const rightOfEntry = ({ permission }: { permission: 'read' | 'write' }): Right =>
  permission === 'write' ? 'maintain' : 'read'

/** A link ends with its maker's right to hand the note on. */
function throughLink({ right, mayDownload, mayReshare }: EffectiveRights, link: LinkLimits, node: NodeKey | null) {
  if (node !== `note:${link.noteId}` || !mayReshare) return undefined
  return { right: holds(right, link.right) ? link.right : right, mayDownload, mayReshare: false }
}

function heldThrough({ right, mayDownload, mayReshare }: Grant, isInWorkspace: boolean): EffectiveRights | undefined {
  if (right === 'none') return undefined
  return {
    right,
    mayDownload: mayDownload === 1,
    mayReshare: mayReshare === 1 || holds(right, isInWorkspace ? 'write' : 'manage'),
  }
}

/** All nodes for which one of the `chosen` grants is the nearest. */
function decidedBy(chosen: string): string {
  return `
  WITH RECURSIVE given AS MATERIALIZED (${givenTo}), decided(node, right, mayDownload, mayReshare) AS (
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
    // As a value, or the database would go through whole spaces before it looks for what is asked.
    where: `IIF(${conditions.map(({ where }) => `(${where})`).join(' OR ')}, 1, 0)`,
    values: conditions.flatMap(({ values }) => values),
  }
}

/** What a note says of its reader's rights. Only those who are alone in their space don't need to be told. */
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

/** How notes and folders name a right: their screens know no `maintain`. */
export const permissionOf = (right: Right): NotePermission => (right === 'maintain' ? 'write' : right)

function featureDisabled(): Refusal {
  return new Refusal(403, 'FEATURE_DISABLED', {
    en: 'This module is switched off in this workspace.',
    zh: '此工作区已关闭该功能',
  })
}
