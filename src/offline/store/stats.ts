import { softly } from './db'
import { isNoteDetailCached } from './notes'
import { attachmentSize } from './prune'

export interface OfflineStorageStats {
  cachedNotes: number
  placeholderNotes: number
  noteBytes: number
  attachmentCount: number
  attachmentBytes: number
  totalBytes: number
}

const EMPTY: OfflineStorageStats = {
  cachedNotes: 0,
  placeholderNotes: 0,
  noteBytes: 0,
  attachmentCount: 0,
  attachmentBytes: 0,
  totalBytes: 0,
}

const sum = (values: number[]) => values.reduce((total, value) => total + value, 0)

export function getOfflineStorageStats(): Promise<OfflineStorageStats> {
  return softly('getOfflineStorageStats', EMPTY, async (db) => {
    const [notes, files] = await Promise.all([db.getAll('notes'), db.getAll('offlineAttachments')])
    const cachedNotes = notes.filter(isNoteDetailCached).length
    const characters = ({ content = '', contentText = '', title = '' }: (typeof notes)[number]) =>
      content.length + contentText.length + title.length
    const noteBytes = 2 * sum(notes.map(characters))
    const attachmentBytes = sum(files.map(attachmentSize))
    return {
      cachedNotes,
      placeholderNotes: notes.length - cachedNotes,
      noteBytes,
      attachmentCount: files.length,
      attachmentBytes,
      totalBytes: noteBytes + attachmentBytes,
    }
  })
}
