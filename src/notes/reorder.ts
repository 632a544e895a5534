/*
 * Works out the new order when a note is dragged next to another one in a manually sorted list; it
 * saves nothing itself. The resulting plan has two parts: the full list in its new order, for
 * display, and the positions to store for one group, the notes with the same notebook and pin
 * state. The group's existing positions are sorted, made distinct and handed out again in the new
 * order.
 */
import type { NoteListItem } from '@/api/records'
import type { ViewMode } from '@/shell/store'
import type { NoteListSort } from './noteSort'

interface NoteReorderItem {
  id: string
  sortOrder: number
}

export interface ManualReorderPlan {
  notes: NoteListItem[]
  items: NoteReorderItem[]
}

export function canReorderManually(sort: NoteListSort, viewMode: ViewMode): boolean {
  return sort.by === 'manual' && viewMode !== 'trash' && viewMode !== 'search'
}

export interface DropTarget {
  noteId: string
  isAfter: boolean
}

/**
 * Moves the dragged note next to another one. Returns `null` when that is impossible or changes nothing. Only the
 * positions of the shown notes in the notebook are reassigned; all other notes keep theirs.
 */
export function planManualReorder(
  rows: readonly NoteListItem[],
  draggedId: string | null,
  dropTarget: DropTarget | null,
): ManualReorderPlan | null {
  const dragged = rows.find(({ id }) => id === draggedId)
  const targetNote = rows.find(({ id }) => id === dropTarget?.noteId)
  if (!dragged || !targetNote || dragged === targetNote) return null
  if (dragged.isLocked || targetNote.isLocked || !isSameGroup(dragged, targetNote)) return null
  const order = rows.filter((note) => note !== dragged)
  // The target's index is looked up after the dragged note is taken out, or a move downwards would
  // land one place too far.
  order.splice(order.indexOf(targetNote) + (dropTarget?.isAfter ? 1 : 0), 0, dragged)
  // With rows A, B, C, dropping B after A inserts it at 0 + 1, which gives A, B, C again.
  if (order.indexOf(dragged) === rows.indexOf(dragged)) return null
  const group = order.filter((note) => isSameGroup(note, dragged))
  const positions = listDistinctPositions(group)
  const items = group.map(({ id }, index) => ({ id, sortOrder: positions[index] ?? index }))
  const byId = new Map(items.map((item) => [item.id, item.sortOrder]))
  const notes = order.map((note) => ({ ...note, sortOrder: byId.get(note.id) ?? note.sortOrder }))
  return { notes, items }
}

/**
 * A missing `isPinned` counts as not pinned.
 */
function isSameGroup(a: NoteListItem, b: NoteListItem): boolean {
  return a.notebookId === b.notebookId && !!a.isPinned === !!b.isPinned
}

/**
 * Raises ties so that each position exceeds the one before: 5, 5, 6 becomes 5, 6, 7. Missing
 * positions count as 0.
 */
function listDistinctPositions(notes: readonly NoteListItem[]): number[] {
  const positions = notes.map(({ sortOrder }) => sortOrder ?? 0).sort((a, b) => a - b)
  positions.forEach((position, index) => {
    positions[index] = Math.max(position, (positions[index - 1] ?? Number.NEGATIVE_INFINITY) + 1)
  })
  return positions
}
