/*
 * Saves unsent comments from being stranded at notes that their writer has lost access to. One
 * window at a time goes through the stored drafts, asks the server about each note, and creates
 * the new note before it drops the draft. A failure in between thus leaves the draft for a later
 * run.
 */
import { api } from '@/api'
import { t } from '@/i18n'
import { codeOf } from '@/lib/errors'
import { announce } from '@/lib/events'
import { inOneWindow, isOtherPageOpen, isOutOfReach, pageId } from '@/offline'
import { toast } from '@/shell/feedback'
import { type CommentDraft, commentDrafts } from './conversations'
import './texts'

/** Comments whose notes can't be read any more become notes in their writer's own space. */
export const keepAsNotes = (): Promise<void> =>
  inOneWindow('sorna-comments', async () => {
    // Drafts of other pages that are still open are left to those pages.
    const drafts = commentDrafts.list().filter(({ page }) => page === pageId || !isOtherPageOpen(page))
    for (const draft of drafts) {
      if (!draft.words.text.trim() || !(await isClosed(draft.id))) continue
      await makeNote(draft.words)
      commentDrafts.drop(draft.id, draft)
    }
  })

/**
 * A readable note gives false; a failed request is judged by its error.
 */
const isClosed = (noteId: string): Promise<boolean> => api.getNoteComments(noteId).then(() => false, isOutOfReach)

async function makeNote({ id, text, anchor, noteTitle }: CommentDraft): Promise<void> {
  // Marks each line as a quote: "a\nb" becomes "> a\n> b".
  const quote = anchor ? anchor.quote.replace(/^/gm, '> ') : ''
  const content = [quote, text.trim()].filter(Boolean).join('\n\n')
  const title = noteTitle ? t('comments.keptTitle', { title: noteTitle }) : t('comments.keptUntitled')
  const note = { id, title, content, contentText: content, contentFormat: 'markdown' as const, notebookId: '' }
  try {
    // The note takes over the draft's id, so a repeated try ends in a conflict instead of a second
    // note.
    await api.createNoteConfirmed({ ...note, workspaceId: null })
  } catch (error) {
    // An earlier try has made it.
    if (codeOf(error) !== 'NOTE_ID_CONFLICT') throw error
  }
  toast.info(t('comments.keptAsNote', { title }), 8000)
  announce('sorna:notes-changed')
}
