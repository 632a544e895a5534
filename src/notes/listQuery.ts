/*
 * Translates what the note list shows into a request, and helps to keep the result current. A view
 * is reduced to a string key for comparison, and to one of several API calls for loading. Search
 * hits have a different shape, so they are converted into list items first. For changed notes, a
 * cheap check on the partial data tells whether the view could be affected, and another helper
 * counts loaded notes by day.
 */
import { api } from '@/api'
import type { NoteQuery } from '@/api/listedNotes'
import type { NoteListPatch } from '@/api/realtime'
import type { NoteListItem, SearchHit } from '@/api/records'
import type { OnSlowResponse } from '@/api/services'
import { toDateKey } from '@/lib/dateKeys'
import { parseServerDate } from '@/lib/serverTime'
import type { AppState } from '@/shell/store'
import { stripHtmlTags } from './markedText'
import type { NoteListSort } from './noteSort'
import { searchNotes } from './searchNotes'

export interface NoteListView
  extends Pick<AppState, 'viewMode' | 'selectedNotebookId' | 'selectedTagIds' | 'searchQuery'> {
  /** YYYY-MM-DD */
  day: string | null
  sort: NoteListSort
}

/** A key that is equal for equal views. */
export function getNoteListQuery({
  viewMode,
  selectedNotebookId,
  selectedTagIds,
  searchQuery,
  day,
  sort,
}: NoteListView): string {
  // The tags are copied before sorting because `sort` works in place and would reorder the
  // caller's array. Selecting `b, a` or `a, b` gives the same key.
  return JSON.stringify([viewMode, selectedNotebookId, [...selectedTagIds].sort(), searchQuery, day, sort.by, sort.dir])
}

export async function requestNotes(
  { viewMode, selectedNotebookId, selectedTagIds, searchQuery, day, sort }: NoteListView,
  onSlowResponse?: OnSlowResponse<NoteListItem[]>,
): Promise<NoteListItem[]> {
  // Search passes on neither the day, the sorting nor the slow-response callback. With an empty
  // query, the search view falls through to the general request at the end.
  if (viewMode === 'search' && searchQuery) return (await searchNotes(searchQuery)).map(searchHitToListItem)
  // The day serves as both ends of the range, which limits the result to that one day. Without a
  // day, the spread adds no filter.
  const query: NoteQuery = { sortBy: sort.by, sortOrder: sort.dir, ...(day && { dateFrom: day, dateTo: day }) }
  const [firstTag] = selectedTagIds
  if (viewMode === 'notebook' && selectedNotebookId)
    return api.getNotes({ notebookId: selectedNotebookId, ...query }, onSlowResponse)
  if (viewMode === 'favorites') return api.getNotes({ isFavorite: '1', ...query }, onSlowResponse)
  if (viewMode === 'trash') return api.getNotes({ isTrashed: '1', ...query }, onSlowResponse)
  if (viewMode === 'tag' && firstTag) {
    return selectedTagIds.length === 1
      ? api.getNotesWithTag(firstTag, query)
      : api.getNotesWithTags(selectedTagIds, query)
  }
  // Also reached by a notebook view without a notebook and a tag view without a tag.
  return api.getNotes(query, onSlowResponse)
}

export function searchHitToListItem(hit: SearchHit): NoteListItem {
  const { id, notebookId, title, titleHtml, isPinned, isFavorite, updatedAt, matchedField } = hit
  // Fields that aren't taken from a hit get fixed values: the flags and the version are 0, and
  // `createdAt` repeats the time of the last change. They say nothing about the stored note.
  return {
    id,
    notebookId,
    title,
    titleHtml,
    isPinned,
    isFavorite,
    updatedAt,
    matchedField,
    userId: hit.userId ?? '',
    workspaceId: hit.workspaceId ?? null,
    contentText: hit.snippetHtml ? stripHtmlTags(hit.snippetHtml) : (hit.snippet ?? ''),
    snippetHtml: hit.snippetHtml,
    isArchived: 0,
    isTrashed: 0,
    isLocked: 0,
    version: 0,
    createdAt: updatedAt,
  }
}

/** Whether a changed note that isn't in the list may belong to it. Returns `true` when in doubt. */
export function mayBelongToView(note: NoteListPatch, { viewMode, selectedNotebookId }: NoteListView): boolean {
  const isTrashed = !!note.isTrashed
  // A patch without `isTrashed` proves nothing, so it passes. With `isTrashed: 1`, a note is ruled
  // out everywhere but in the trash.
  if (isTrashed !== (viewMode === 'trash') && note.isTrashed !== undefined) return false
  if (viewMode === 'notebook' && selectedNotebookId && note.notebookId) return note.notebookId === selectedNotebookId
  // Only an explicit 0 rules a note out; a patch that doesn't mention the field may still concern
  // a favorite.
  if (viewMode === 'favorites') return note.isFavorite !== 0
  return true
}

/** Number of notes by the day of their last change, in this device's time zone like the server's date filter. */
export function countNotesByDay(notes: readonly NoteListItem[]): Map<string, number> {
  const counts = new Map<string, number>()
  for (const { updatedAt } of notes) {
    const changed = parseServerDate(updatedAt)
    // Notes whose date can't be parsed are left out of the counts.
    if (!changed) continue
    const day = toDateKey(changed)
    counts.set(day, (counts.get(day) ?? 0) + 1)
  }
  return counts
}
