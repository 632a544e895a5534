import { api } from '@/api'
import { t } from '@/i18n'
import { codeOf } from '@/lib/errors'
import { announce } from '@/lib/events'
import { isNoteInaccessible, isOtherPageOpen, pageId } from '@/offline'
import { remainderAfterUnconfirmedSend } from '../unsentComment'
import { canCommentOnNote } from './anchor'
import { type CommentDraft, commentDrafts, draftMoveListeners } from './conversations'
import './texts'

/** Whether the user may no longer comment on the note. */
export const isClosed = (noteId: string): Promise<boolean> =>
  api.getNoteSlim(noteId).then((note) => !canCommentOnNote(note), isNoteInaccessible)

/** Turns each unsent comment on the note into a note in the personal space. Returns false if there was none. */
export async function moveToPersonalSpace(noteId: string): Promise<boolean> {
  const drafts = commentDrafts
    .list(noteId)
    .filter(({ page, content: comment }) => comment.text.trim() && (page === pageId || !isOtherPageOpen(page)))
  for (const draft of drafts) {
    await createNoteFromDraft(draft.content)
    // The user may have typed on during the request.
    const comment = commentDrafts.read(noteId)
    const remainder =
      draft.page === pageId && comment ? remainderAfterUnconfirmedSend(comment, draft.content.text.trim()) : null
    if (remainder?.id) commentDrafts.save(noteId, remainder)
    else commentDrafts.delete(noteId, draft)
    draftMoveListeners.notify(noteId)
  }
  return drafts.length > 0
}

async function createNoteFromDraft({ id, text, anchor, noteTitle }: CommentDraft): Promise<void> {
  const quote = anchor ? anchor.quote.replace(/^/gm, '> ') : ''
  const content = [quote, text.trim()].filter(Boolean).join('\n\n')
  const title = noteTitle ? t('comments.keptTitle', { title: noteTitle }) : t('comments.keptUntitled')
  const note = { id, title, content, contentText: content, contentFormat: 'markdown' as const, notebookId: '' }
  try {
    await api.createNoteConfirmed({ ...note, workspaceId: null })
  } catch (error) {
    // An earlier attempt has created the note.
    if (codeOf(error) !== 'NOTE_ID_CONFLICT') throw error
  }
  announce('sorna:notes-changed')
}
