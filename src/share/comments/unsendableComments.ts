/*
 * Turns comment drafts that can no longer be sent into notes of their writer. Under a window lock,
 * each draft is checked against the server, written as a note and then dropped, or cut down to
 * what was typed in the meantime. The draft goes last, so an error on the way leaves it in place
 * for another run.
 */
import { api } from '@/api'
import { t } from '@/i18n'
import { codeOf } from '@/lib/errors'
import { announce } from '@/lib/events'
import { isNoteInaccessible, isOtherPageOpen, pageId, withWindowLock } from '@/offline'
import { toast } from '@/shell/feedback'
import { remainderAfterUnconfirmedSend } from '../unsentComment'
import { canCommentOnNote } from './anchor'
import { type CommentDraft, commentDrafts, draftMoveListeners } from './conversations'
import './texts'

/** Comments whose notes take none of their writer any more become notes in that writer's own space. */
export const saveUnsendableCommentsAsNotes = (): Promise<void> =>
  withWindowLock('sorna-comments', async () => {
    // Drafts of another page that is still open are left to that page.
    const drafts = commentDrafts.list().filter(({ page }) => page === pageId || !isOtherPageOpen(page))
    for (const draft of drafts) {
      // Blank drafts are skipped before the server is asked about their note.
      if (!draft.words.text.trim() || !(await isClosed(draft.id))) continue
      await makeNote(draft.words)
      // Somebody may have typed on meanwhile.
      const words = commentDrafts.read(draft.id)
      // A draft of another page has nobody typing in it, so no remainder is worked out for it.
      const rest = draft.page === pageId && words ? remainderAfterUnconfirmedSend(words, draft.words.text.trim()) : null
      if (rest?.id) commentDrafts.keep(draft.id, rest)
      else commentDrafts.drop(draft.id, draft)
      draftMoveListeners.tell(draft.id)
    }
  })

/**
 * A failed request does not count as a closed note by itself: isNoteInaccessible looks at the
 * error.
 */
const isClosed = (noteId: string): Promise<boolean> =>
  api.getNoteSlim(noteId).then((note) => !canCommentOnNote(note), isNoteInaccessible)

/**
 * The note takes over the id of the draft, so a repeated run meets a conflict instead of making a
 * second note.
 */
async function makeNote({ id, text, anchor, noteTitle }: CommentDraft): Promise<void> {
  // With the m flag, ^ matches at each line start: a quote of the lines "a" and "b" becomes "> a"
  // and "> b".
  const quote = anchor ? anchor.quote.replace(/^/gm, '> ') : ''
  const content = [quote, text.trim()].filter(Boolean).join('\n\n')
  const title = noteTitle ? t('comments.keptTitle', { title: noteTitle }) : t('comments.keptUntitled')
  const note = { id, title, content, contentText: content, contentFormat: 'markdown' as const, notebookId: '' }
  try {
    await api.createNoteConfirmed({ ...note, workspaceId: null })
  } catch (error) {
    // An earlier try has made it.
    if (codeOf(error) !== 'NOTE_ID_CONFLICT') throw error
  }
  const run = () => {
    // On a phone, the panel covers the note.
    announce('sorna:inline-comments:close')
    announce('sorna:open-note', { noteId: id })
  }
  toast.info(t('comments.keptAsNote', { title }), 0, { label: t('offline.conflict.openCopy'), run })
  announce('sorna:notes-changed')
}
