import { readNoteFromServer } from '@/offline'
import { settle } from './leave'
import { showServerNote } from './remote'
import { saveAgain } from './save'
import { allSessions, type NoteSession, readUncommittedText, reportSyncStatus } from './state'

/** One button syncs all open notes. */
export async function syncAll(): Promise<void> {
  for (const session of allSessions()) if (session.isAttached) await syncManually(session)
}

/** Edits are saved as usual, and never overwrite newer text. The server's copy is only shown without local edits. */
async function syncManually(session: NoteSession): Promise<void> {
  const { getState, actions } = session.store
  if (!session.isShown || getState().syncStatus === 'saving') return
  await settle(session)
  if (session.unsaved && !(await saveAgain(session, { mayBeQueued: true }))) return
  // Block-wise saves of Markdown and shared documents report their own completion.
  if (getState().syncStatus === 'saving' || readUncommittedText(session) || session.collaboration?.isDirty) return
  actions.setSyncStatus('saving')
  try {
    const server = await readNoteFromServer(session.noteId)
    const { note, unsaved } = session
    const isNewer = server.version > note.version
    const hasLocalEdits = unsaved || readUncommittedText(session) || session.collaboration?.isDirty
    if (isNewer && !hasLocalEdits) showServerNote(session, server)
    reportSyncStatus(session, 'saved')
  } catch (error) {
    console.warn('[EditorPane] manual sync failed:', error)
    reportSyncStatus(session, 'error')
  }
}
