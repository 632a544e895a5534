/*
 * Requests the changes of a workspace listing, merges them into the known one and turns the result
 * into the records for notes and folders. The answer's compact rows become objects in maps by id,
 * one pair of maps per part. Merging keeps unchanged objects, and the cache of list items relies
 * on this: it is keyed by the note object, so a changed note must be a new object and never be
 * modified in place.
 */
import type {
  FolderRow,
  ListedFolder,
  ListedNote,
  ListedPart,
  ListedRights,
  ListingAnswer,
  ListingCursor,
  ListingPart,
  NoteRow,
  SpaceListing,
} from './listingRecords'
import type { Flag, Notebook, NoteListItem } from './records'
import { apiRequest } from './request'
import { keepEmpty, withQuery } from './routeHelpers'

/* Reads and updates the listing of a workspace (see `listingRecords.ts`). */

/** Bits of `flags`, lowest first. */
const noteFlags = ['isPinned', 'isFavorite', 'isLocked', 'isArchived', 'isTrashed', 'isExpanded'] as const
const unknownPerson: [string, string] = ['', '']
/**
 * Entries disappear with their notes, so replaced or deleted notes need no cleanup.
 */
const itemCache = new WeakMap<ListedNote, NoteListItem>()

/** `client`: id of this device, for which the server keeps its change log. Older servers omit `mark`. */
export function requestListing(
  workspaceId: string,
  client: string,
  cursor?: ListingCursor,
): Promise<ListingAnswer | { mark?: undefined }> {
  const since = { since: keepEmpty(cursor?.mark ?? ''), rights: cursor?.rights, client }
  return apiRequest(withQuery('/knowledge-tree/', { workspaceId, ...since }), { cache: 'no-store' })
}

/** Applies a response to the known listing. Unchanged parts, notes and folders stay the same objects. */
export function applyListing(previous: SpaceListing | undefined, answer: ListingAnswer): SpaceListing {
  const { mark, rights, isWhole } = answer
  // The result has just the parts of the answer: a known part that the answer leaves out is
  // dropped.
  const parts = answer.parts.map((part): ListedPart => {
    const { userId, workspaceId, looseFolder } = part
    // A whole answer starts from empty maps, so notes and folders that it doesn't contain
    // disappear without being listed in `gone`.
    const before = isWhole ? undefined : previous?.parts.find((one) => isSameSpace(one, part))
    if (before && before.looseFolder === looseFolder && hasNoChanges(part)) return before
    // Copies the maps, so that the previous listing stays as it was for those who still hold it.
    const folders = new Map(before?.folders)
    const notes = new Map(before?.notes)
    // Deletions come before the rows: an id that is in both is present afterwards. A key such as
    // 'note:n1' removes 'n1' from the notes and leaves the folders alone, as the prefix for
    // folders is 'notebook:'.
    for (const key of part.gone ?? []) {
      folders.delete(key.replace('notebook:', ''))
      notes.delete(key.replace('note:', ''))
    }
    for (const row of part.folders) folders.set(row[0], readFolderRow(row, part))
    for (const row of part.notes) notes.set(row[0], readNoteRow(row, part))
    return { userId, workspaceId, looseFolder, folders, notes }
  })
  return { mark, rights, parts }
}

function readNoteRow(row: NoteRow, { people, rights }: Pick<ListingPart, 'people' | 'rights'>): ListedNote {
  // Rows are read by position, so the names here and in `rest` must keep the order of `NoteRow`.
  const [id, title, text, textLength, parent, folder, contentFormat, version, createdAt, updatedAt, ...rest] = row
  const [flags, trashedAt, sortOrder, person, rightsIndex, links] = rest
  // 0 means that the folder is the parent itself: 'notebook:f1' gives 'f1', and no parent gives
  // null. Any other value, also null, is taken as it is.
  const folderId = folder === 0 ? (parent?.slice('notebook:'.length) ?? null) : folder
  // `person` and `rightsIndex` point into the tables of this part of the answer. They are resolved
  // here because a later answer brings its own tables, while the note may be kept.
  const [userId, creatorName] = people[person] ?? unknownPerson
  return {
    id,
    title,
    text,
    textLength,
    parent,
    folderId,
    contentFormat,
    version,
    createdAt,
    updatedAt,
    flags,
    trashedAt,
    sortOrder,
    userId,
    creatorName,
    rights: rights[rightsIndex] as ListedRights,
    ...(links && { links }),
  }
}

function readFolderRow(row: FolderRow, { people, rights }: ListingPart): ListedFolder {
  const [id, name, icon, parent, parentId, sortOrder, isExpanded, isPasswordProtected, createdAt, ...rest] = row
  const [updatedAt, person, rightsIndex] = rest
  const [userId] = people[person] ?? unknownPerson
  return {
    id,
    name,
    icon,
    parent,
    parentId,
    sortOrder,
    isExpanded,
    isPasswordProtected,
    createdAt,
    updatedAt,
    userId,
    rights: rights[rightsIndex] as ListedRights,
  }
}

function isSameSpace(one: ListedPart, other: ListingPart): boolean {
  // Without a workspace id, the user decides: two parts with null are the same space only if their
  // user ids match.
  return one.workspaceId === other.workspaceId && (one.workspaceId !== null || one.userId === other.userId)
}

const hasNoChanges = ({ folders, notes, gone: deleted = [] }: ListingPart) =>
  folders.length + notes.length + deleted.length === 0

export const isTrashed = (note: ListedNote) => !!getFlag(note, 'isTrashed')

function getFlag({ flags }: ListedNote, flag: (typeof noteFlags)[number]): Flag {
  // The position in `noteFlags` is the bit: 'isTrashed' is at 4, so its mask is 16. Flags of 17
  // mean pinned and trashed.
  return flags & (1 << noteFlags.indexOf(flag)) ? 1 : 0
}

export const isNoteExpanded = (note: ListedNote) => getFlag(note, 'isExpanded')

export function toNoteListItem(part: ListedPart, note: ListedNote): NoteListItem {
  const notebookId = note.folderId ?? part.looseFolder
  const cachedItem = itemCache.get(note)
  // The same note object can need a new item: its part may have got another `looseFolder`, which
  // is the notebook of notes without a folder.
  if (cachedItem?.notebookId === notebookId && cachedItem.workspaceId === part.workspaceId) return cachedItem
  const { id, title, text, textLength, contentFormat, version, createdAt, updatedAt, trashedAt, sortOrder } = note
  // The fields of `rights.told` come after the note's own and replace those of the same name.
  const item: NoteListItem = {
    id,
    userId: note.userId,
    notebookId,
    workspaceId: part.workspaceId,
    title,
    contentText: text,
    textLength,
    contentFormat,
    version,
    createdAt,
    updatedAt,
    trashedAt,
    sortOrder,
    creatorName: note.creatorName,
    isPinned: getFlag(note, 'isPinned'),
    isFavorite: getFlag(note, 'isFavorite'),
    isLocked: getFlag(note, 'isLocked'),
    isArchived: getFlag(note, 'isArchived'),
    isTrashed: getFlag(note, 'isTrashed'),
    ...note.rights.told,
    ...(note.links && { links: note.links }),
  }
  itemCache.set(note, item)
  return item
}

/** The folders of the workspace, with the number of their notes outside the trash. */
export function getListedNotebooks([currentSpace]: readonly ListedPart[]): Notebook[] {
  // Just the first part is used; folders of further parts are left out.
  if (!currentSpace) return []
  const counts = new Map<string, number>()
  for (const note of currentSpace.notes.values()) {
    if (isTrashed(note)) continue
    // Must match the notebook chosen in `toNoteListItem`, or the counts would differ from the
    // notes shown in a folder.
    const folder = note.folderId ?? currentSpace.looseFolder
    counts.set(folder, (counts.get(folder) ?? 0) + 1)
  }
  return [...currentSpace.folders.values()]
    .map(({ id, userId, name, icon, sortOrder, createdAt, updatedAt, isPasswordProtected, parentId, rights }) => ({
      id,
      userId,
      workspaceId: currentSpace.workspaceId,
      name,
      icon,
      parentId,
      sortOrder,
      createdAt,
      updatedAt,
      isPasswordProtected,
      noteCount: counts.get(id) ?? 0,
      ...(rights.told.permission && { permission: rights.told.permission }),
    }))
    .sort(compareNotebooks)
}

/** The usual order of folders, as on the server: top-level ones first. */
export const compareNotebooks = (a: Notebook, b: Notebook) =>
  compare(a.parentId ? 1 : 0, b.parentId ? 1 : 0) ||
  compare(a.sortOrder, b.sortOrder) ||
  compare(a.createdAt ?? '', b.createdAt ?? '') ||
  compare(a.id, b.id)

/**
 * Returns 0 for equal values, which lets `compareNotebooks` go on to its next criterion. Strings
 * are compared by code units, not by language: 'B' comes before 'a'.
 */
export const compare = (a: string | number, b: string | number) => (a < b ? -1 : a > b ? 1 : 0)
