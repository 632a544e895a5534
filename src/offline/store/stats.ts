import { attachmentSize } from './attachments'
import { forEachRecord, softly } from './db'
import { isNoteDetailCached } from './notes'

/** What this device can show without the server. */
export interface OfflineStorageStats {
  /** Those with their text. */
  cachedNotes: number
  attachmentCount: number
  attachmentBytes: number
}

export function getOfflineStorageStats(): Promise<OfflineStorageStats> {
  const stats = { cachedNotes: 0, attachmentCount: 0, attachmentBytes: 0 }
  return softly('getOfflineStorageStats', stats, async (db) => {
    await forEachRecord(db, 'notes', (note) => {
      if (isNoteDetailCached(note)) stats.cachedNotes += 1
    })
    await forEachRecord(db, 'offlineAttachments', (file) => {
      stats.attachmentCount += 1
      stats.attachmentBytes += attachmentSize(file)
    })
    return stats
  })
}
