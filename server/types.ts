import type { Database } from 'better-sqlite3'
import type { FastifyRequest } from 'fastify'
import type { NodeKey } from '@/api/listingRecords'
import type { User } from '@/api/records'
import type { WorkspaceFeatures } from '@/api/routes/accounts'

/* What the whole server speaks of. This file imports nothing of the server's own. */

export type { Database, NodeKey }

/** Runs work that belongs together: all of it is kept, or none. Calls may nest; the work itself never waits. */
export type Transaction = <T>(work: () => T) => T

/** Whose a thing is. Every stored notebook, note and tag says it in these two columns. */
export interface Space {
  userId: string
  /** null: the user's personal space. */
  workspaceId: string | null
}

/** Anything that rights are asked for. `node` is its place in the tree; null for a space and all that hangs on no node. */
export interface Resource extends Space {
  node: NodeKey | null
}

/** Whoever asks: somebody signed in, one of their access tokens, or a guest of what they have shared or published. */
export interface Principal {
  id: string
  token?: TokenLimits
  link?: LinkLimits
  publication?: PublicationLimits
}

/** What a share link leaves of its maker's rights: one note, and there no more than `right`. */
export interface LinkLimits {
  noteId: string
  right: Right
}

/** What a publication leaves of its publisher's rights: all that lies openly in one folder, and no more than `right`. */
export interface PublicationLimits {
  folder: NodeKey
  right: Right
  mayDownload: boolean
}

/**
 * Each holds those before it. `read`: see, download. `write`: create; change text, titles, flags, tags, files.
 * `maintain`: move, order, trash, restore, delete. `manage`: members, everybody's links, a folder's password.
 */
export const rights = ['read', 'comment', 'write', 'maintain', 'manage'] as const
export type Right = (typeof rights)[number]

/** What somebody holds on a thing, and where it comes from decides all three. */
export interface EffectiveRights {
  right: Right
  mayDownload: boolean
  mayReshare: boolean
}

export type Feature = keyof WorkspaceFeatures

/** What a key for other programs may be good for, in the order in which they are offered. */
export const tokenScopes = [
  'notes:read',
  'notes:write',
  'notebooks:read',
  'notebooks:write',
  'attachments:write',
  'tags:read',
  'tags:write',
  'export:import',
] as const

export type TokenScope = (typeof tokenScopes)[number]

/** What an access token leaves of its user's rights. */
export interface TokenLimits {
  id: string
  scopes: readonly TokenScope[]
  /** Folders that it may enter; null: all that its user may, but for those behind a password. */
  notebooks: ReadonlyMap<string, { permission: 'read' | 'write'; includeDescendants: boolean }> | null
}

/** Who sends a request, and through which of their sessions and sockets. */
export interface SignedInUser extends Principal {
  username: string
  role: User['role']
  /** null: another program, with an access token. */
  sessionId: string | null
  /** The page's realtime connection, as it names it itself. */
  connectionId: string | null
}

export interface Settings {
  /** The folder of the database and the files. */
  dataFolder: string
  /** The first password of the account `admin`, read at the first start only. */
  adminPassword: string
  /** The built client. */
  clientFolder: string
  /** Where the document of the latest release is; without it, nobody is offered any. */
  releases?: string
  /** Addresses and networks of proxies on other machines, whose word on their visitors' addresses counts. */
  trustedProxies?: readonly string[]
  /** What links for outsiders begin with, unless an administrator has set something else. */
  publicWebOrigin?: string
  /** Opens the web pages that an administrator has closed. */
  opensWebPages?: boolean
  /** Where backups go until an administrator chooses another folder. */
  backupFolder?: string
  /** The bucket for files, unless an administrator has entered another. */
  storage?: StorageEnvironment
  /** Closes everything and begins again, on the data that lie there by then. */
  restart?(): Promise<void>
}

export interface StorageEnvironment {
  endpoint: string
  region: string
  bucket: string
  accessKeyId: string
  secretAccessKey: string
  prefix: string
}

/** Closed while the database is exchanged: whoever writes meanwhile is told to try again. */
export interface Gate {
  readonly isOpen: boolean
  close(): void
  open(): void
}

/** Who may do what in one module, or in all that belongs to none. */
interface ModuleAccess {
  heldOn(user: Principal, thing: Resource): EffectiveRights | undefined
  may(user: Principal, right: Right, thing: Resource): boolean
  require<T extends Resource>(user: Principal, right: Right, thing: T | undefined): T
  openSpace(user: Principal, workspaceId: string | null | undefined, right?: Right): Resource
  mayDownload(user: Principal, thing: Resource): boolean
}

/** What a query asks of its rows, and the values for its marks. */
export interface Condition {
  where: string
  values: string[]
}

/** The one place that decides who may do what, as access.ts builds it. */
export interface Access extends ModuleAccess {
  /** The same, for a module that a workspace may do without. */
  of(feature?: Feature): ModuleAccess
  isOwner(user: Principal, space: Space): boolean
  pathOf(node: NodeKey | null): NodeKey[]
  isShutOut(userId: string, node: NodeKey): boolean
  isBehindPassword(node: NodeKey): boolean
  mayReadComments(user: Principal, thing: Resource): boolean
  readersOf(thing: Resource): (userId: string) => boolean
  listed(
    user: Principal,
    space: Space,
    right: Right,
    within?: { table?: string; locked?: ReadonlySet<string> },
  ): Condition
  heldInTree(user: Principal, space: Space): (node: NodeKey) => EffectiveRights | undefined
  rightsIn(user: Principal, space: Space, locked: ReadonlySet<string>): string
  sharedRoot(user: Principal, thing: Resource): NodeKey | null
  sharedSpaces(user: Principal): Space[]
  withShared(user: Principal, space: Space, locked: ReadonlySet<string>): Condition
  listedEverywhere(user: Principal, locked: ReadonlySet<string>): Condition
  closedFolders(opened?: readonly string[]): ReadonlySet<string>
  lockedFor(request: FastifyRequest, user: Principal): ReadonlySet<string>
  requireTransfer(user: Principal, space: Space, way: 'export' | 'import'): void
  noteThing(noteId: string): Resource | undefined
  membersOf(workspaceId: string): string[]
  heldOnFile(user: Principal, attachmentId: string): 'nothing' | 'sight' | 'download'
  mayReadFile(user: Principal, attachmentId: string): boolean
}
