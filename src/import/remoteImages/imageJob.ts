/*
 * Pure helpers that turn a job into what the interface shows, and the user's choice into the scope
 * that is sent to the server.
 */
import type { ImageLocalizationJob, ImageLocalizationScope } from '@/api/imageLocalization'
import type { Note, NoteListItem } from '@/api/records'
import { formatBytes } from '@/lib/formatBytes'

export type ScopeKind = 'current' | 'selected' | 'notebook'

/**
 * A status that isn't known here counts as finished, so polling ends on it.
 */
export const isImageJobFinished = (status: string) => status !== 'queued' && status !== 'running'

export const isImageJobActive = (job: ImageLocalizationJob | null) => job !== null && !isImageJobFinished(job.status)

export function canRetry({ status, noteResults }: ImageLocalizationJob): boolean {
  return isImageJobFinished(status) && noteResults.some(({ status }) => status !== 'completed')
}

/**
 * A job without notes gives 0 instead of NaN. Rounding can show 100 early: 399 of 400 notes is
 * 99.75.
 */
export function imageJobPercent({ summary: { totalNotes, processedNotes } }: ImageLocalizationJob): number {
  return totalNotes > 0 ? Math.min(100, Math.round((processedNotes / totalNotes) * 100)) : 0
}

export const formatImageJobBytes = (bytes: number) => formatBytes(bytes, { largestUnit: 'MB' })

interface ScopeSelection {
  kind: ScopeKind
  selected: ReadonlySet<string>
  notebookId: string
}

/** null if nothing is selected. With the loaded versions, since the server skips notes that have changed. */
export function scopeOf(
  { kind, selected, notebookId }: ScopeSelection,
  notes: readonly NoteListItem[],
  activeNote: Note | null,
): ImageLocalizationScope | null {
  if (kind === 'notebook') return notebookId ? { notebookId } : null
  const noteIds = kind === 'selected' ? [...selected] : activeNote ? [activeNote.id] : []
  if (noteIds.length === 0) return null
  // The open note comes last, so its version replaces the one from the list.
  const versions = new Map([...notes, ...(activeNote ? [activeNote] : [])].map(({ id, version }) => [id, version]))
  // Ids without a loaded version are left out of `expectedVersions` but remain in `noteIds`.
  const loadedIds = noteIds.filter((id) => Number.isInteger(versions.get(id)))
  return { noteIds, expectedVersions: Object.fromEntries(loadedIds.map((id) => [id, versions.get(id) as number])) }
}
