import type { Flag, Note, NoteRightsFields } from './records'

/*
 * What lists and trees show of a space, in one answer: its folders, and of its notes what a card says. Whoever has it asks
 * for what came since. Beside the personal space stands what others have shared, each part by itself.
 */

export interface NodeCapabilities {
  /** New nodes and dropped ones below it. */
  canCreate: boolean
  canEdit: boolean
  canMove: boolean
  canDelete: boolean
  /** Members, and a folder's password. */
  canManageMembers: boolean
  canReshare: boolean
  canDownload: boolean
}

/** What the reader may do with a thing. */
export interface ListedRights {
  folder: NodeCapabilities
  note: NodeCapabilities
  /** As notes and folders say it themselves. */
  told: NoteRightsFields
}

export type NodeKey = `notebook:${string}` | `note:${string}`
/** `person` and `rights` are places in the lists beside them. */
export type NoteRow = [
  id: string,
  title: string,
  /** The first 100 characters. */
  text: string,
  textLength: number,
  parent: NodeKey | null,
  /** The nearest folder above: 0 for `parent` itself, null for none. */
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

/** Words in `text` that are the title of another note: it may have a new one by now. */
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
  /** What documents outside all folders are listed with. */
  looseFolder: string
  people: [id: string, name: string][]
  rights: ListedRights[]
  folders: FolderRow[]
  notes: NoteRow[]
  /** For the reader they are there no longer, whatever became of them. Only in answers with changes. */
  gone?: NodeKey[]
}

export interface ListingAnswer {
  /** How far it has come in the server's record of changes. */
  mark: number
  /** Another text as soon as the reader's rights are others: then all has to come anew. */
  rights: string
  /** Nothing known before counts any more. */
  isWhole: boolean
  parts: ListingPart[]
}

export interface ListingCursor {
  mark: number
  rights: string
}

// ---- what a page knows ----

export interface ListedNote {
  id: string
  title: string
  text: string
  textLength: number
  parent: NodeKey | null
  /** The nearest folder above; null outside all folders. */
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

/** Of one owner's space. */
export interface ListedPart extends Pick<ListingPart, 'userId' | 'workspaceId' | 'looseFolder'> {
  folders: ReadonlyMap<string, ListedFolder>
  notes: ReadonlyMap<string, ListedNote>
}

export interface SpaceListing extends ListingCursor {
  /** The space itself first. */
  parts: ListedPart[]
}
