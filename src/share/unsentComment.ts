import { randomUuid } from '@/lib/randomUuid'
import { textAddedSince } from '@/lib/textAddedSince'

/** A comment that is being written. Its id is set with the first character, so that a retry creates no duplicate. */
export interface UnsentComment {
  text: string
  /** '' while the text is blank. */
  id: string
}

export const emptyComment: UnsentComment = { text: '', id: '' }

export const withCommentText = <T extends UnsentComment>(comment: T, text: string): T => ({
  ...comment,
  text,
  id: text.trim() ? comment.id || randomUuid() : '',
})

/**
 * The server has stored the comment as `storedText`. Returns the text typed since, as a new comment. `isConfirmed`: this
 * is the response to sending exactly that text.
 */
export const remainderAfterSend = <T extends UnsentComment>(comment: T, storedText: string, isConfirmed = false): T =>
  withCommentText({ ...comment, id: '' }, textAddedSince(storedText, comment.text, isConfirmed))

/** Like `remainderAfterSend`, but after a reload. Text on this device that is older than the sent text is dropped. */
export function remainderAfterUnconfirmedSend<T extends UnsentComment>(comment: T, storedText: string): T {
  return storedText.startsWith(comment.text.trim())
    ? withCommentText(comment, '')
    : remainderAfterSend(comment, storedText)
}
