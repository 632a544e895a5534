import type { Note } from '@/api/records'
import { announce } from '@/lib/events'
import { clearDraft, confirmNoteSave } from '@/offline'
import { settle } from './leave'
import { showServerNote } from './remote'
import { saveAgain } from './save'
import { type NoteSession, readUncommittedText, reportSyncStatus } from './state'

/*
 * For whatever gives a note another text all at once: another format, an older version, a cut into chapters.
 */

/** Everything typed is on the server when this resolves. When it rejects, the note must stay as it is. */
export async function bringToServer(session: NoteSession): Promise<void> {
  await settle(session)
  if (session.shared?.isDirty) await session.shared.sendWords()
  const isSaved = await saveAgain(session, { mayBeQueued: true })
  if (!isSaved || readUncommittedText(session) || session.shared?.isDirty) {
    throw new Error('The text has not reached the server')
  }
}

/** The server's new text takes the place of the one on screen. */
export function showRewritten(session: NoteSession, saved: Note, reason: string): void {
  confirmNoteSave(saved)
  clearDraft(saved.id)
  session.editor?.discardPending()
  showServerNote(session, saved)
  reportSyncStatus(session, 'saved')
  session.store.actions.refreshNotes()
  announce('sorna:knowledge-tree-changed', { reason, noteId: saved.id })
}
