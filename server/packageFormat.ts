import type { ContentFormat, Flag } from '@/api/records'
import type { WorkspaceRole } from '@/api/routes/accounts'
import type { PackagedFolder } from './notes/folderFields'
import type { NodeKey, Right } from './types'

/*
 * The package format for whole workspaces: a zip with `manifest.json`, one JSON Lines file for each kind of record, and
 * attachments under `files/<id>`. Ids are those of the exporting server.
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

/** Passwords are never exported. */
export interface PackageNotebook extends PackagedFolder {
  id: string
  /** The node above, when it is in the package, too. */
  parent: NodeKey | null
  /** The folder had a password, or was closed to some members. The importer is warned. */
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
  /** The icon that the exporting user has set. */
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
  /** The file was missing on the exporting server. */
  isMissing?: true
}

/** Permissions of a single user on a node, which may also restrict their role. */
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

export const newestFormatVersion = 2
export const recordFileNames = {
  notebooks: 'notebooks.jsonl',
  tags: 'tags.jsonl',
  notes: 'notes.jsonl',
  files: 'files.jsonl',
} as const

export const permissionsFile = 'permissions.json'

export const filePathOf = (id: string) => `files/${id}`
