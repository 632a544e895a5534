import { api } from '@/api'
import type { Note } from '@/api/records'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { announce } from '@/lib/events'
import { mergeTexts } from '@/lib/threeWayMerge'
import { isEditedInDocument, mergeTitleWithUnsent, rememberNewTitle } from '@/offline'
import { toast } from '@/shell/feedback'
import { findPane } from '@/shell/store'
import type { NoteContext } from './context'
import { updateNoteOnPage } from './updateNoteOnPage'
import { isQueuedWrite } from './writeNotes'

/** Saves a title and shows it everywhere. Returns an error message, or `null`. */
export async function renameNote(
  context: Pick<NoteContext, 'app' | 'getState'>,
  note: Pick<Note, 'id' | 'version' | 'title'>,
  typed: string,
  successText = t('notes.rename.success'),
): Promise<string | null> {
  // An open editor saves its text together with its title. Saving later would restore the old title.
  announce('sorna:before-note-switch')
  rememberNewTitle(note.id, note.version, note.title, typed)
  const title = mergeTitleWithUnsent(note, typed)
  const state = context.getState()
  const openNote = findPane(state, note.id)?.getNote(state)
  // The open note may have received a newer title: both changes are merged.
  const shownTitle = openNote && openNote.version > note.version ? mergeTexts(note.title, title, openNote.title) : title
  updateNoteOnPage(context, { id: note.id, title: shownTitle })
  let saved: Partial<Note> = {}
  try {
    saved = await api.updateNote(note.id, { title, version: note.version })
    toast.success(successText)
  } catch (error) {
    if (!isQueuedWrite(error)) {
      console.error('Failed to rename note:', error)
      updateNoteOnPage(context, { id: note.id, title: note.title })
      const message = messageOf(error, t('notes.rename.failed'))
      toast.error(message)
      return message
    }
    toast.info(messageOf(error, ''))
    // Saves confirmed by the server notify the tree themselves.
    announce('sorna:knowledge-tree-changed', { reason: 'note-title-updated', resourceId: note.id, title })
  }
  const { updatedAt, version } = saved
  // A shared document brings its version together with its text. With the version alone, a save would revert the text.
  const hasCurrentText = typeof version === 'number' && !isEditedInDocument(note.id)
  updateNoteOnPage(context, {
    id: note.id,
    title: saved.title ?? shownTitle,
    ...(updatedAt && { updatedAt }),
    ...(hasCurrentText && { version }),
  })
  if (saved.id) context.app.refreshNotes()
  return null
}
