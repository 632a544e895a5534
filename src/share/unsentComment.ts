import { randomUuid } from '@/lib/randomUuid'
import { textAddedSince } from '@/lib/textAddedSince'

/** Words that become a comment. It has its id from the first key on: however often it is sent, and by whom, it is said once. */
export interface UnsentComment {
  text: string
  /** Empty, as long as there are no words. */
  id: string
}

export const emptyComment: UnsentComment = { text: '', id: '' }

export const withCommentText = <T extends UnsentComment>(comment: T, text: string): T => ({
  ...comment,
  text,
  id: text.trim() ? comment.id || randomUuid() : '',
})

/** The server has it as `said`: what was typed since is another one. */
export const remainderAfterSend = <T extends UnsentComment>(comment: T, said: string): T =>
  withCommentText({ ...comment, id: '' }, textAddedSince(said, comment.text))

/** The same where nobody knows how much had been sent: a browser that died may have kept less than that. */
export function remainderAfterUnconfirmedSend<T extends UnsentComment>(comment: T, said: string): T {
  return said.startsWith(comment.text.trim()) ? withCommentText(comment, '') : remainderAfterSend(comment, said)
}
