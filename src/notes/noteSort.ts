/*
 * Stores the sort order of the note list and applies it to the rows. Pinned notes lead in each
 * order, and the sorting works on a copy. Search results ignore the chosen order and keep their
 * own within the pinned and the other notes.
 */
import type { NoteListItem } from '@/api/records'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import type { ViewMode } from '@/shell/store'

type NoteSortField = 'manual' | 'updatedAt' | 'createdAt' | 'title'

export interface NoteListSort {
  by: NoteSortField
  dir: 'asc' | 'desc'
}

const storageKey = 'sorna.noteList.sort'
const sortFields: readonly NoteSortField[] = ['manual', 'updatedAt', 'createdAt', 'title']
const defaultSort: NoteListSort = { by: 'manual', dir: 'desc' }
/**
 * Ignores case and accents, so "Alpha" and "álpha" are equal and their ids decide.
 */
const titleCollator = new Intl.Collator(undefined, { sensitivity: 'base' })
const idCollator = new Intl.Collator()

export function loadNoteListSort(): NoteListSort {
  try {
    const stored = JSON.parse(readLocalStorage(storageKey) ?? 'null')
    if (!stored) return defaultSort
    // An invalid field is replaced without discarding the other one.
    return { by: sortFields.includes(stored.by) ? stored.by : 'manual', dir: stored.dir === 'asc' ? 'asc' : 'desc' }
  } catch {
    return defaultSort // unreadable
  }
}

export function saveNoteListSort(sort: NoteListSort): void {
  writeLocalStorage(storageKey, JSON.stringify(sort))
}

/** The sort order after choosing an entry of the menu. Choosing the current one reverses its direction. */
export function chooseNoteSort(current: NoteListSort, by: NoteSortField): NoteListSort {
  if (by === current.by && by !== 'manual') return { by, dir: current.dir === 'asc' ? 'desc' : 'asc' }
  return { by, dir: by === 'title' ? 'asc' : 'desc' }
}

type Compare = (a: NoteListItem, b: NoteListItem) => number

export function orderNoteListRows(
  notes: readonly NoteListItem[],
  { by, dir }: NoteListSort,
  viewMode: ViewMode,
): NoteListItem[] {
  if (viewMode === 'search') return sortNotesPinnedFirst(notes)
  // The direction is ignored here. Notes with equal positions keep their given order, as sorting
  // is stable.
  if (by === 'manual') return sortNotesPinnedFirst(notes, (a, b) => positionOf(a) - positionOf(b))
  const direction = dir === 'asc' ? 1 : -1
  const compare: Compare =
    by === 'title'
      ? (a, b) => titleCollator.compare(a.title ?? '', b.title ?? '')
      : (a, b) => compareText(a[by] ?? '', b[by] ?? '')
  // The direction applies neither to pinning nor to the ids, so ties look the same both ways. A
  // tie may give -0 here, which is falsy like 0.
  return sortNotesPinnedFirst(notes, (a, b) => direction * compare(a, b) || idCollator.compare(a.id, b.id))
}

/** New notes come first, including those that the server hasn't given a position yet. */
const positionOf = ({ sortOrder = Number.MIN_SAFE_INTEGER }: NoteListItem) => sortOrder

function sortNotesPinnedFirst(notes: readonly NoteListItem[], compare: Compare = () => 0): NoteListItem[] {
  const pinnedRank = (note: NoteListItem) => Number(!!note.isPinned)
  return [...notes].sort((a, b) => pinnedRank(b) - pinnedRank(a) || compare(a, b))
}

/**
 * Compares timestamps as plain text, which matches their order in time if they share one format
 * and zone.
 */
const compareText = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0)
