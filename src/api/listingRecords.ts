import type { Flag, Note, NoteRightsFields } from './records'

/*
 * The listing of a workspace: its folders, and for each note the fields that lists and trees show. After the first full
 * response, a client only requests changes. The listing of the personal space has further parts for content that other
 * users share.
 */

export interface NodeCapabilities {
  /** Create nodes in it, or move them there. */
  canCreate: boolean
  canEdit: boolean
  canMove: boolean
  canDelete: boolean
  /** Manage the members and the folder's password. */
  canManageMembers: boolean
  canReshare: boolean
  canDownload: boolean
}

export interface ListedRights {
  folder: NodeCapabilities
  note: NodeCapabilities
  /** The rights in the form that notes and folders have. */
  told: NoteRightsFields
}

export type NodeKey = `notebook:${string}` | `note:${string}`
/** `person` and `rights` are indexes of the part's lists. */
export type NoteRow = [
  id: string,
  title: string,
  /** The first 100 characters. */
  text: string,
  textLength: number,
  parent: NodeKey | null,
  /** The nearest folder above. 0: `parent` itself. null: none. */
  folder: string | 0 | null,
  contentFormat: Note['contentFormat'],
  version: number,
  createdAt: string,
  updatedAt: string,
  flags: number,
  trashedAt: string | null,
  sortOrder: number,
  person: number,
  rights: number,
  links?: ListedLink[],
]

/** The title of a linked note within `text`, which may have been renamed since. */
export type ListedLink = [words: string, noteId: string]

export type FolderRow = [
  id: string,
  name: string,
  icon: string,
  parent: NodeKey | null,
  /** The nearest folder above. */
  parentId: string | null,
  sortOrder: number,
  isExpanded: Flag,
  isPasswordProtected: Flag,
  createdAt: string,
  updatedAt: string,
  person: number,
  rights: number,
]

export interface ListingPart {
  userId: string
  workspaceId: string | null
  /** The notebook id of notes outside all folders. */
  looseFolder: string
  people: [id: string, name: string][]
  rights: ListedRights[]
  folders: FolderRow[]
  notes: NoteRow[]
  /** Nodes that the user can't see any more. Only in responses with changes. */
  gone?: NodeKey[]
}

export interface ListingAnswer {
  /** Position in the server's change log. */
  mark: number
  /** Fingerprint of the user's rights. If it changes, the client needs a full response. */
  rights: string
  /** A full response: discard everything known before. */
  isWhole: boolean
  parts: ListingPart[]
}

export interface ListingCursor {
  mark: number
  rights: string
}

// ---- the client's copy ----

export interface ListedNote {
  id: string
  title: string
  text: string
  textLength: number
  parent: NodeKey | null
  /** The nearest folder above. null outside all folders. */
  folderId: string | null
  contentFormat: Note['contentFormat']
  version: number
  createdAt: string
  updatedAt: string
  flags: number
  trashedAt: string | null
  sortOrder: number
  userId: string
  creatorName: string
  rights: ListedRights
  links?: ListedLink[]
}

export interface ListedFolder {
  id: string
  name: string
  icon: string
  parent: NodeKey | null
  parentId: string | null
  sortOrder: number
  isExpanded: Flag
  isPasswordProtected: Flag
  createdAt: string
  updatedAt: string
  userId: string
  rights: ListedRights
}

export interface ListedPart extends Pick<ListingPart, 'userId' | 'workspaceId' | 'looseFolder'> {
  folders: ReadonlyMap<string, ListedFolder>
  notes: ReadonlyMap<string, ListedNote>
}

export interface SpaceListing extends ListingCursor {
  /** The workspace itself comes first. */
  parts: ListedPart[]
}
