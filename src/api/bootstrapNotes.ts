import { isDateKey, toDateKey } from '@/lib/dateKeys'
import { parseServerDate } from '@/lib/serverTime'
import type { MobileBootstrap, NoteListItem } from './records'

/** As the server would answer, in its order. undefined: only the server can say. */
export function selectBootstrapNotes(record: MobileBootstrap, query: URLSearchParams): NoteListItem[] | undefined {
  const asked = (name: string) => query.get(name) || undefined
  const [notebookId, from, to] = [asked('notebookId'), asked('dateFrom'), asked('dateTo')]
  const isForFavorites = asked('isFavorite') === '1'
  const isOthers =
    asked('isTrashed') === '1' ||
    // Folders shared by others lie elsewhere.
    (notebookId && !record.notebooks.some(({ id }) => id === notebookId)) ||
    // A workspace may have switched them off.
    (isForFavorites && record.workspaceId !== 'personal') ||
    [from, to].some((day) => day && !isDateKey(day))
  if (isOthers) return undefined

  const notes = record.notes.filter((note) => {
    if (notebookId && note.notebookId !== notebookId) return false
    if (isForFavorites && note.isFavorite !== 1) return false
    if (!from && !to) return true
    const changed = parseServerDate(note.updatedAt)
    const day = changed ? toDateKey(changed) : ''
    return (!from || day >= from) && (!to || day <= to)
  })
  const sortBy = asked('sortBy')
  // The record has the order that people give their notes.
  if (sortBy !== 'title' && sortBy !== 'updatedAt' && sortBy !== 'createdAt') return notes
  const direction = asked('sortOrder') === 'asc' ? 1 : -1
  const key = (note: NoteListItem) => (sortBy === 'title' ? note.title.replace(/[A-Z]+/g, lowered) : note[sortBy])
  return notes.sort(
    (a, b) => b.isPinned - a.isPinned || direction * compareCodePoints(key(a), key(b)) || compareCodePoints(a.id, b.id),
  )
}

const lowered = (letters: string) => letters.toLowerCase()

/** The database's order. That of scripts puts emoji before some Chinese signs. */
function compareCodePoints(a: string, b: string): number {
  const length = Math.min(a.length, b.length)
  for (let index = 0; index < length; index += 1) {
    const difference = rank(a.charCodeAt(index)) - rank(b.charCodeAt(index))
    if (difference) return difference
  }
  return a.length - b.length
}

const rank = (unit: number) => (unit < 0xd800 ? unit : unit < 0xe000 ? unit + 0x2000 : unit - 0x800)
