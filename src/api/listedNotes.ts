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

/** As the server would list them, in its order. undefined: only the server can say. */
export function selectNotes({ parts }: SpaceListing, query: NoteQuery): NoteListItem[] | undefined {
  const { notebookId, dateFrom: from, dateTo: to, sortBy, sortOrder } = query
  const [own] = parts
  // Folders that others have shared lie in a part of their own.
  const part =
    !notebookId || own?.looseFolder === notebookId ? own : parts.find(({ folders }) => folders.has(notebookId))
  const isForFavorites = query.isFavorite === '1'
  const isOthers =
    // A workspace may have switched them off.
    (isForFavorites && own?.workspaceId !== null) || [from, to].some((day) => day && !isDateKey(day))
  if (!part || isOthers) return undefined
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
  return notes.sort((a, b) => b.isPinned - a.isPinned || compareBy(sortBy, direction, a, b) || compare(a.id, b.id))
}

export function isBetween(time: string, from: string | undefined, to: string | undefined): boolean {
  const changed = parseServerDate(time)
  const day = changed ? toDateKey(changed) : ''
  return (!from || day >= from) && (!to || day <= to)
}

function compareBy(sortBy: string | undefined, direction: 1 | -1, a: NoteListItem, b: NoteListItem): number {
  if (sortBy === 'title') return direction * compareCodePoints(lowered(a.title), lowered(b.title))
  if (sortBy === 'updatedAt' || sortBy === 'createdAt') return direction * compare(a[sortBy], b[sortBy])
  // The order that people give their notes.
  return compare(a.sortOrder ?? 0, b.sortOrder ?? 0) || compare(b.updatedAt, a.updatedAt)
}

const lowered = (title: string) => title.replace(/[A-Z]+/g, (letters) => letters.toLowerCase())

/** The database's order. That of scripts puts emoji before some Chinese signs. */
export function compareCodePoints(a: string, b: string): number {
  const length = Math.min(a.length, b.length)
  for (let index = 0; index < length; index += 1) {
    const difference = rank(a.charCodeAt(index)) - rank(b.charCodeAt(index))
    if (difference) return difference
  }
  return a.length - b.length
}

const rank = (unit: number) => (unit < 0xd800 ? unit : unit < 0xe000 ? unit + 0x2000 : unit - 0x800)
