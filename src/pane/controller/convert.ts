import { api } from '@/api'
import type { Note } from '@/api/records'
import { t } from '@/i18n'
import type { SornaEvents } from '@/lib/events'
import { isVersionConflict, readNoteFromServer } from '@/offline'
import { toast } from '@/shell/feedback'
import { dropEditorModeParam, writeEditorMode } from '../editorMode'
import { bringToServer, takeRewritten } from './rewrite'
import { endStatus, type NoteSession } from './state'

export type TargetFormat = SornaEvents['sorna:request-note-format-conversion']['targetFormat']

/** Whoever types quickly while a note is converted comes between more than once. */
const maxAttempts = 20

/**
 * Rewrites the note on screen in the other format. Everything typed is saved first; then the server's own text is what
 * gets converted, so that nobody's words are replaced.
 */
export async function convertNote(session: NoteSession, target: TargetFormat, isLocked: boolean): Promise<void> {
  if (!session.isShown || session.flags.isConverting) return
  if (isLocked) {
    toast.warning(t('pane.unlockToConvert'))
    return
  }
  const { actions } = session.store
  session.setFlags({ isConverting: true })
  try {
    const { convertNoteText } = await import('@/notes/convertNote')
    await bringToServer(session)
    for (let attempt = 1; ; attempt += 1) {
      const server = await readNoteFromServer(session.noteId)
      if ((server.contentFormat ?? 'tiptap-json') === target) {
        // Somebody else was first. Converted once more, it would lose what Markdown can't hold.
        finish(session, server, target)
        return
      }
      const converted = await convertNoteText(server, target)
      if (!converted || !session.isShown) return
      actions.setSyncStatus('saving')
      try {
        finish(session, await api.updateNoteConfirmed(server.id, { ...converted, version: server.version }), target)
        return
      } catch (error) {
        // Somebody else writes in it.
        if (!isVersionConflict(error) || attempt === maxAttempts) throw error
      }
    }
  } catch (error) {
    console.error('[EditorPane] convert note format failed:', error)
    if (!session.isShown) return
    endStatus(session, 'error')
    toast.error(t('pane.convertFailed'))
  } finally {
    session.setFlags({ isConverting: false })
  }
}

function finish(session: NoteSession, saved: Note, target: TargetFormat): void {
  if (session.isMain) {
    writeEditorMode(target === 'markdown' ? 'md' : 'tiptap')
    dropEditorModeParam()
  }
  takeRewritten(session, saved, 'note-format-converted')
  toast.success(t(target === 'markdown' ? 'pane.convertedToMarkdown' : 'pane.convertedToRichText'))
}
