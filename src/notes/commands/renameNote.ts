import { api } from '@/api'
import type { Note } from '@/api/records'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { announce } from '@/lib/events'
import { mergeTexts } from '@/lib/threeWayMerge'
import { isSharedHere, mergeTitleWithUnsent, rememberNewTitle } from '@/offline'
import { toast } from '@/shell/feedback'
import { findPlace } from '@/shell/store'
import type { NoteContext } from './context'
import { noteChanged } from './noteChanged'
import { isQueuedWrite } from './writeNotes'

/** Saves a title and shows it everywhere. Gives the message of what went wrong, or null. */
export async function renameNote(
  context: Pick<NoteContext, 'app' | 'getState'>,
  note: Pick<Note, 'id' | 'version' | 'title'>,
  typed: string,
  doneText = t('notes.rename.success'),
): Promise<string | null> {
  // An open editor's words carry the title that it shows: sent with the old one, they would bring it back.
  announce('sorna:before-note-switch')
  rememberNewTitle(note.id, note.version, note.title, typed)
  const title = mergeTitleWithUnsent(note, typed)
  const state = context.getState()
  const shown = findPlace(state, note.id)?.read(state)
  // An open note may have heard of a newer name. Under its version, one without the words of others would take them away.
  const shownTitle = shown && shown.version > note.version ? mergeTexts(note.title, title, shown.title) : title
  noteChanged(context, { id: note.id, title: shownTitle })
  let saved: Partial<Note> = {}
  try {
    saved = await api.updateNote(note.id, { title, version: note.version })
    toast.success(doneText)
  } catch (error) {
    if (!isQueuedWrite(error)) {
      console.error('Failed to rename note:', error)
      noteChanged(context, { id: note.id, title: note.title })
      const message = messageOf(error, t('notes.rename.failed'))
      toast.error(message)
      return message
    }
    toast.info(messageOf(error, ''))
    // Saves that the server has answered tell the tree by themselves.
    announce('sorna:knowledge-tree-changed', { reason: 'note-title-updated', resourceId: note.id, title })
  }
  const { updatedAt, version } = saved
  // Of a text that others share, its document tells: a version that comes before its words would let a save write over them.
  const isTextKnown = typeof version === 'number' && !isSharedHere(note.id)
  noteChanged(context, {
    id: note.id,
    title: saved.title ?? shownTitle,
    ...(updatedAt && { updatedAt }),
    ...(isTextKnown && { version }),
  })
  if (saved.id) context.app.refreshNotes()
  return null
}
