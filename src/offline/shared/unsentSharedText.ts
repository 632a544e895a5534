import * as Y from 'yjs'
import type { Note } from '@/api/records'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import { t } from '@/i18n'
import { getCurrentUserId } from '../store/db'
import { traceStep } from '../trace'
import { buildYjsDatabaseName, LocalCopy } from './localCopy'

/** Returns a note with the unsent text of its local document, which a closed window may have left. */
export async function withUnsentSharedText(note: Note): Promise<Note> {
  const userId = getCurrentUserId()
  if (!userId) return note
  const doc = new Y.Doc()
  const copy = new LocalCopy(buildYjsDatabaseName(note.id, userId), doc)
  try {
    await copy.loaded
    const content = doc.getText('content').toString()
    if (doc.store.clients.size === 0 || content === note.content) return note
    // Use the older version: with the note's, the server would treat text that the document lacks as deleted.
    const version = Math.min(note.version, copy.version)
    traceStep(note.id, 'open.withDocument', { copy: note, document: { version, content } })
    return { ...note, version, content, contentText: markdownToPlainText(content, t('links.defaultLabel')) }
  } finally {
    copy.close()
    doc.destroy()
  }
}
