/*
 * Counts the notes with full text and measures the stored attachments in one pass over the local
 * database, with zeros as the fallback result.
 */
import { measureOfflineAttachments } from './attachments'
import { forEachRecord, runWithFallback } from './db'
import { isNoteDetailCached } from './notes'

export interface OfflineStorageStats {
  /** Number of notes with their full text. */
  cachedNotes: number
  attachmentCount: number
  attachmentBytes: number
}

export function getOfflineStorageStats(): Promise<OfflineStorageStats> {
  const nothing = { cachedNotes: 0, attachmentCount: 0, attachmentBytes: 0 }
  return runWithFallback('getOfflineStorageStats', nothing, async (db) => {
    let cachedNotes = 0
    await forEachRecord(db, 'notes', (note) => {
      // A note whose text isn't cached still counts while `__earlier` is set.
      if (isNoteDetailCached(note) || note.__earlier) cachedNotes += 1
    })
    return { cachedNotes, ...(await measureOfflineAttachments(db)) }
  })
}
