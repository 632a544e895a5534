/*
 * Answers note list queries from the local listing. `selectNotes` picks one part of the listing,
 * filters its notes by trash, folder, favorite and date, and sorts the result; undefined means
 * that the caller must ask the server. The `workspaceId` of a query isn't read here, so the caller
 * must pass the listing of the matching workspace.
 */
import { isDateKey, toDateKey } from '@/lib/dateKeys'
import { parseServerDate } from '@/lib/serverTime'
import type { SpaceListing } from './listingRecords'
import type { NoteListItem } from './records'
import { compare, isTrashed, toNoteListItem } from './spaceListing'

export interface NoteQuery {
  notebookId?: string
  isFavorite?: '1'
  isTrashed?: '1'
  sortBy?: string
  sortOrder?: string
  dateFrom?: string
  dateTo?: string
  workspaceId?: string
}

/** Selects and sorts notes as the server would. undefined if only the server can answer the query. */
export function selectNotes({ parts }: SpaceListing, query: NoteQuery): NoteListItem[] | undefined {
  const { notebookId, dateFrom: from, dateTo: to, sortBy, sortOrder } = query
  const [workspacePart] = parts
  // Folders shared by other users are in separate parts.
  const part =
    !notebookId || workspacePart?.looseFolder === notebookId
      ? workspacePart
      : parts.find(({ folders }) => folders.has(notebookId))
  const isForFavorites = query.isFavorite === '1'
  const needsServer =
    // A workspace can disable favorites, and invalid dates get the server's error.
    (isForFavorites && workspacePart?.workspaceId !== null) || [from, to].some((day) => day && !isDateKey(day))
  if (!part || needsServer) return undefined
  const isForTrash = query.isTrashed === '1'
  const notes: NoteListItem[] = []
  for (const listed of part.notes.values()) {
    if (isTrashed(listed) !== isForTrash) continue
    const note = toNoteListItem(part, listed)
    if (notebookId && note.notebookId !== notebookId) continue
    if (isForFavorites && !note.isFavorite) continue
    if ((from || to) && !isBetween(note.updatedAt, from, to)) continue
    notes.push(note)
  }
  const direction = sortOrder === 'asc' ? 1 : -1
  // Pinned notes lead in both directions. The id decides between otherwise equal notes, so that
  // their order is stable. The array is new, so sorting it leaves the listing as it is.
  return notes.sort((a, b) => b.isPinned - a.isPinned || compareBy(sortBy, direction, a, b) || compare(a.id, b.id))
}

/**
 * Both ends are inclusive. A time that can't be parsed becomes '', which fails if `from` is given
 * but passes if only `to` is.
 */
export function isBetween(time: string, from: string | undefined, to: string | undefined): boolean {
  const changed = parseServerDate(time)
  const day = changed ? toDateKey(changed) : ''
  return (!from || day >= from) && (!to || day <= to)
}

/**
 * `direction` applies to titles and times only. Manual order ignores it and puts the latest change
 * first among equal positions.
 */
function compareBy(sortBy: string | undefined, direction: 1 | -1, a: NoteListItem, b: NoteListItem): number {
  if (sortBy === 'title') return direction * compareCodePoints(toLowerAscii(a.title), toLowerAscii(b.title))
  if (sortBy === 'updatedAt' || sortBy === 'createdAt') return direction * compare(a[sortBy], b[sortBy])
  // Manual order.
  return compare(a.sortOrder ?? 0, b.sortOrder ?? 0) || compare(b.updatedAt, a.updatedAt)
}

const toLowerAscii = (title: string) => title.replace(/[A-Z]+/g, (letters) => letters.toLowerCase())

/** Compares by code point, like SQLite. JavaScript's own order puts emoji before some Chinese characters. */
export function compareCodePoints(a: string, b: string): number {
  const length = Math.min(a.length, b.length)
  for (let index = 0; index < length; index += 1) {
    const difference = rankOfUnit(a.charCodeAt(index)) - rankOfUnit(b.charCodeAt(index))
    if (difference) return difference
  }
  return a.length - b.length
}

/**
 * Moves surrogates behind all other units: 0xd83d, the first half of many emoji, becomes 0xf83d,
 * while 0xf900, a Chinese character, becomes 0xf100 and so sorts before it.
 */
const rankOfUnit = (unit: number) => (unit < 0xd800 ? unit : unit < 0xe000 ? unit + 0x2000 : unit - 0x800)
