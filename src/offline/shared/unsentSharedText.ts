import * as Y from 'yjs'
import type { Note } from '@/api/records'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import { t } from '@/i18n'
import { getCurrentUserId } from '../store/db'
import { traceStep } from '../trace'
import { buildYjsDatabaseName, LocalCopy } from './localCopy'

/**
 * A note with the words that wait in this browser's copy of its document: a window that died had written them there, but not
 * yet into the note.
 */
export async function withUnsentSharedText(note: Note): Promise<Note> {
  const userId = getCurrentUserId()
  if (!userId) return note
  const doc = new Y.Doc()
  const copy = new LocalCopy(buildYjsDatabaseName(note.id, userId), doc)
  try {
    await copy.loaded
    const content = doc.getText('content').toString()
    if (doc.store.clients.size === 0 || content === note.content) return note
    // The note may be newer: its version would tell the server that all it has beyond this text was deleted here.
    const version = Math.min(note.version, copy.version)
    traceStep(note.id, 'open.withDocument', { copy: note, document: { version, content } })
    return { ...note, version, content, contentText: markdownToPlainText(content, t('links.defaultLabel')) }
  } finally {
    copy.close()
    doc.destroy()
  }
}
