import { readNoteFromServer } from '@/offline'
import { settle } from './leave'
import { showServerNote } from './remote'
import { saveAgain } from './save'
import { allSessions, type NoteSession, readUncommittedText, reportSyncStatus } from './state'

/** The page has one button for all that is open. */
export async function syncAll(): Promise<void> {
  for (const session of allSessions()) if (session.isAttached) await syncManually(session)
}

/**
 * Sends what the server lacks, and takes what the editor lacks. Text goes the way of every save, so it never replaces a
 * newer one; only without local edits does the server's copy take the place of the note.
 */
async function syncManually(session: NoteSession): Promise<void> {
  const { getState, actions } = session.store
  if (!session.isShown || getState().syncStatus === 'saving') return
  await settle(session)
  if (session.unsaved && !(await saveAgain(session, { mayBeQueued: true }))) return
  // Markdown on its way by blocks tells its own end, and so do words that wait in a shared document.
  if (getState().syncStatus === 'saving' || readUncommittedText(session) || session.shared?.isDirty) return
  actions.setSyncStatus('saving')
  try {
    const server = await readNoteFromServer(session.noteId)
    const { note, unsaved } = session
    const isNewer = server.version > note.version
    const isTyped = unsaved || readUncommittedText(session) || session.shared?.isDirty
    if (isNewer && !isTyped) showServerNote(session, server)
    reportSyncStatus(session, 'saved')
  } catch (error) {
    console.warn('[EditorPane] manual sync failed:', error)
    reportSyncStatus(session, 'error')
  }
}
