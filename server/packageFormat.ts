import type { ContentFormat, Flag } from '@/api/records'
import type { WorkspaceRole } from '@/api/routes/accounts'
import type { NodeKey, Right } from './types'

/*
 * The package from which a whole space comes back: a zip with `manifest.json`, one list for each kind of thing, a record
 * in each line, and the files under `files/<id>`. All ids are those of the server that wrote it.
 */

export interface PackageManifest {
  format: 'sorna-package'
  app: 'sorna-note'
  formatVersion: number
  packageKind: string
  schemaVersion: number
  exportedAt: string
  sourceInstanceId: string
  exportBatchId: string
  counts: { notebooks: number; notes: number; tags: number; attachments: number }
  formatStats: { markdown: number; richText: number; html: number }
}

/** A password never goes along. */
export interface PackageNotebook {
  id: string
  name: string
  icon: string
  /** The node above, when it is in the package, too. */
  parent: NodeKey | null
  sortOrder: number
  createdAt: string
  updatedAt: string
  /** It was behind a password, or closed to some members: whoever imports it has to know. */
  wasClosed?: 'password' | 'members'
}

export interface PackageTag {
  id: string
  name: string
  color: string
}

export interface PackageNote {
  id: string
  title: string
  parent: NodeKey | null
  sortOrder: number
  isPinned: Flag
  isFavorite: Flag
  isLocked: Flag
  isArchived: Flag
  createdAt: string
  updatedAt: string
  /** The exporter's own sign for it. */
  icon: string | null
  tagIds: string[]
  contentFormat: ContentFormat
  contentText: string
  content: string
}

export interface PackageFile {
  id: string
  filename: string
  mimeType: string
  size: number
  sha256: string
  noteId: string | null
  isDirect: Flag
  createdAt: string
  /** The server had lost its content. */
  isMissing?: true
}

/** What single people were given on a node, or left of their rights there. */
interface PackageGrant {
  sourceUserId: string
  right: Right | 'none'
  mayDownload: Flag
  mayReshare: Flag
}

export interface PackagePermissions {
  principals: {
    sourceUserId: string
    username: string
    displayName: string | null
    email: string | null
    workspaceRole: WorkspaceRole | null
  }[]
  notebookGrants: (PackageGrant & { notebookId: string })[]
  noteGrants?: (PackageGrant & { noteId: string })[]
}

export const newestForm = 2
export const lists = {
  notebooks: 'notebooks.jsonl',
  tags: 'tags.jsonl',
  notes: 'notes.jsonl',
  files: 'files.jsonl',
} as const

export const permissionsFile = 'permissions.json'

export const fileName = (id: string) => `files/${id}`
