/*
 * Sends, deletes and resolves comments through the conversations object passed in. The requests
 * run in a shared wrapper that turns a failure into an error toast and null, so a rejected request
 * doesn't reach the caller.
 */
import type { NoteComment } from '@/api/routes/sharing'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { showConfirmDialog, toast } from '@/shell/feedback'
import type { Conversations } from './conversations'
import './texts'

/* Actions of the comment panel. Each reports its result in a toast. */

/** null: not sent. The draft stays. */
export async function sendComment(conversations: Conversations, noteId: string): Promise<NoteComment | null> {
  const created = await attempt(() => conversations.send(noteId), t('comments.sendFailed'))
  // After a failure, `created` is null and neither toast appears, as `attempt` has already shown
  // the error.
  if (created?.parentId) toast.success(t('comments.replySent'))
  else if (created) toast.success(t(created.anchorData ? 'comments.annotationAdded' : 'comments.commentAdded'))
  return created
}

async function attempt<T>(work: () => Promise<T>, failureMessage: string): Promise<T | null> {
  try {
    // Without `await`, a rejection would bypass this `catch` and reach the caller.
    return await work()
  } catch (error) {
    toast.error(messageOf(error, failureMessage))
    return null
  }
}

export async function deleteComment(conversations: Conversations, noteId: string, { id }: NoteComment): Promise<void> {
  const replies = conversations.get(noteId).comments.filter(({ parentId }) => parentId === id).length
  const question = {
    title: t('comments.deleteThread'),
    description: t('comments.deleteThreadText', { count: replies }),
    confirmText: t('common.delete'),
    danger: true,
  }
  // A comment without direct replies is deleted at once. Declining the dialog ends here, before
  // any request.
  if (replies > 0 && !(await showConfirmDialog(question))) return
  await attempt(async () => {
    await conversations.remove(noteId, id)
    // Part of the attempted work, so that a failed removal skips it.
    toast.success(t('comments.deleted'))
  }, t('comments.deleteFailed'))
}

export async function toggleResolved(
  conversations: Conversations,
  noteId: string,
  comment: NoteComment,
): Promise<void> {
  await attempt(() => conversations.toggleResolved(noteId, comment), t('comments.resolveFailed'))
}
