import { api } from '@/api'
import { t } from '@/i18n'
import { announce, type SornaEvents } from '@/lib/events'
import { clearDraft, confirmNoteSave, readNoteFromServer } from '@/offline'
import { toast } from '@/shell/feedback'
import { dropEditorModeParam, writeEditorMode } from '../editorMode'
import { settle } from './leave'
import { showServerNote } from './remote'
import { saveAgain } from './save'
import { endStatus, type NoteSession, typedBeyondNote } from './state'

export type TargetFormat = SornaEvents['sorna:request-note-format-conversion']['targetFormat']

/**
 * Rewrites the note on screen in the other format. Everything typed is saved first; then the server's own text is what
 * gets converted, so that nobody's words are replaced.
 */
export async function convertNote(session: NoteSession, target: TargetFormat, isLocked: boolean): Promise<void> {
  if (!session.isShown || session.flags.isConverting) return
  if (isLocked) {
    toast.warning(t('fixed.pane.unlockToConvert'))
    return
  }
  const { actions } = session.store
  session.setFlags({ isConverting: true })
  try {
    await settle(session)
    if (!(await saveAgain(session, { evenQueued: true })) || typedBeyondNote(session)) {
      throw new Error('The text has not reached the server')
    }
    const { convertNoteText } = await import('@/notes/convertNote')
    const server = await readNoteFromServer(session.noteId)
    const converted = await convertNoteText(server, target)
    if (!converted || !session.isShown) return
    actions.setSyncStatus('saving')
    const saved = await api.updateNoteConfirmed(server.id, { ...converted, version: server.version })
    finish(session, saved, target)
  } catch (error) {
    console.error('[EditorPane] convert note format failed:', error)
    if (!session.isShown) return
    endStatus(session, 'error')
    toast.error(t('fixed.pane.convertFailed'))
  } finally {
    session.setFlags({ isConverting: false })
  }
}

function finish(session: NoteSession, saved: Awaited<ReturnType<typeof api.updateNote>>, target: TargetFormat): void {
  const { actions } = session.store
  const mode = target === 'markdown' ? 'md' : 'tiptap'
  confirmNoteSave(saved)
  clearDraft(saved.id)
  session.editor?.discardPending()
  if (session.isShown) {
    writeEditorMode(mode)
    dropEditorModeParam()
  }
  showServerNote(session, saved)
  endStatus(session, 'saved')
  actions.refreshNotes()
  const detail = { reason: 'note-format-converted', noteId: saved.id }
  announce('sorna:knowledge-tree-changed', detail)
  toast.success(t(target === 'markdown' ? 'fixed.pane.convertedToMarkdown' : 'fixed.pane.convertedToRichText'))
}
