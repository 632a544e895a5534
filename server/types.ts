import type { Database } from 'better-sqlite3'
import type { FastifyRequest } from 'fastify'
import type { NodeKey } from '@/api/listingRecords'
import type { User } from '@/api/records'
import type { WorkspaceFeatures } from '@/api/routes/accounts'

/* Types that the whole server shares. This file imports nothing else of the server. */

export type { Database, NodeKey }

/** Runs `work` in one database transaction. Calls may nest. `work` must be synchronous. */
export type Transaction = <T>(work: () => T) => T

/** The space that a record belongs to. In a workspace, `userId` is the record's creator. */
export interface Space {
  userId: string
  /** null: the user's personal space. */
  workspaceId: string | null
}

/** Anything with permissions. `node`: its position in the tree. null for spaces and for records outside the tree. */
export interface Resource extends Space {
  node: NodeKey | null
}

/** Who sends a request: a user, one of their access tokens, or a guest with the limits of a link or publication. */
export interface Principal {
  id: string
  token?: TokenLimits
  link?: LinkLimits
  publication?: PublicationLimits
}

/** A share link grants at most `right`, on one note, and never more than its creator has. */
export interface LinkLimits {
  noteId: string
  right: Right
}

/** A publication grants at most `right` and its publisher's rights, on one folder without its locked subfolders. */
export interface PublicationLimits {
  folder: NodeKey
  right: Right
  mayDownload: boolean
}

/**
 * Each right includes the ones before it. `read`: see, download. `write`: create; change text, titles, flags, tags,
 * files. `maintain`: move, order, trash, restore, delete. `manage`: members, others' share links, folder passwords.
 */
export const rights = ['read', 'comment', 'write', 'maintain', 'manage'] as const
export type Right = (typeof rights)[number]

export interface EffectiveRights {
  right: Right
  mayDownload: boolean
  mayReshare: boolean
}

export type Feature = keyof WorkspaceFeatures

/** Scopes of access tokens, in the order of the settings page. */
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

export interface TokenLimits {
  id: string
  scopes: readonly TokenScope[]
  /** Allowed folders. null: all folders of the user, except those with a password. */
  notebooks: ReadonlyMap<string, { permission: 'read' | 'write'; includeDescendants: boolean }> | null
}

export interface SignedInUser extends Principal {
  username: string
  role: User['role']
  /** null for access tokens. */
  sessionId: string | null
  /** The page's realtime connection, from the request header. */
  connectionId: string | null
}

export interface Settings {
  /** The folder of the database and the files. */
  dataFolder: string
  /** The first password of the account `admin`, read at the first start only. */
  adminPassword: string
  clientFolder: string
  /** URL of the JSON document that describes the latest release. Without it, no updates are offered. */
  releaseUrl?: string
  /** Proxies on other machines whose `X-Forwarded-For` is trusted. */
  trustedProxies?: readonly string[]
  /** Origin of share links, unless an administrator has set another one. */
  publicWebOrigin?: string
  /** Switches the web interface on again after an administrator has switched it off. */
  enablesWebUi?: boolean
  /** The backup folder, unless an administrator has chosen another one. */
  backupFolder?: string
  /** The bucket for files, unless an administrator has set another one. */
  storage?: StorageEnvironment
  /** Restarts the server, for instance after its database was replaced. */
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

/** Closed while the database is replaced: requests then fail with 503, and clients retry them. */
export interface Gate {
  readonly isOpen: boolean
  close(): void
  open(): void
}

interface FeatureAccess {
  rightsOn(user: Principal, resource: Resource): EffectiveRights | undefined
  may(user: Principal, right: Right, resource: Resource): boolean
  require<T extends Resource>(user: Principal, right: Right, resource: T | undefined): T
  openSpace(user: Principal, workspaceId: string | null | undefined, right?: Right): Resource
  mayDownload(user: Principal, resource: Resource): boolean
}

export interface SqlCondition {
  where: string
  values: string[]
}

/** All permission checks. Implemented and documented in `rights/access.ts`. */
export interface Access extends FeatureAccess {
  /** The checks for a module that workspaces can switch off. */
  forFeature(feature?: Feature): FeatureAccess
  isOwner(user: Principal, space: Space): boolean
  pathOf(node: NodeKey | null): NodeKey[]
  isDenied(userId: string, node: NodeKey): boolean
  isBehindPassword(node: NodeKey): boolean
  joinedAround(node: NodeKey): string[]
  mayReadComments(user: Principal, resource: Resource): boolean
  readersOf(resource: Resource): (userId: string) => boolean
  rowFilter(
    user: Principal,
    space: Space,
    right: Right,
    options?: { table?: string; locked?: ReadonlySet<string> },
  ): SqlCondition
  rightsInTree(user: Principal, space: Space): (node: NodeKey) => EffectiveRights | undefined
  rightsFingerprint(user: Principal, space: Space, locked: ReadonlySet<string>): string
  sharedRoot(user: Principal, resource: Resource): NodeKey | null
  sharedSpaces(user: Principal): Space[]
  noteFilterWithShared(user: Principal, space: Space, locked: ReadonlySet<string>): SqlCondition
  noteFilterEverywhere(user: Principal, locked: ReadonlySet<string>): SqlCondition
  lockedFolders(unlocked?: readonly string[]): ReadonlySet<string>
  lockedFoldersFor(request: FastifyRequest, user: Principal): ReadonlySet<string>
  requireTransferEnabled(user: Principal, space: Space, direction: 'export' | 'import'): void
  noteResource(noteId: string): Resource | undefined
  membersOf(workspaceId: string): string[]
  fileRight(user: Principal, attachmentId: string): 'none' | 'view' | 'download'
  mayReadFile(user: Principal, attachmentId: string): boolean
}
