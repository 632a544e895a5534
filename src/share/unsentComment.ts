import { randomUuid } from '@/lib/randomUuid'
import { textSince } from '@/lib/textSince'

/** Words that become a comment. It has its id from the first key on: however often it is sent, and by whom, it is said once. */
export interface UnsentComment {
  text: string
  /** Empty, as long as there are no words. */
  id: string
}

export const nothingToSay: UnsentComment = { text: '', id: '' }

export const withWords = <T extends UnsentComment>(comment: T, text: string): T => ({
  ...comment,
  text,
  id: text.trim() ? comment.id || randomUuid() : '',
})

/** The server has it as `said`: what was typed since is another one. */
export const withoutSaid = <T extends UnsentComment>(comment: T, said: string): T =>
  withWords({ ...comment, id: '' }, textSince(said, comment.text))

/** The same where nobody knows how much had been sent: a browser that died may have kept less than that. */
export function withoutFound<T extends UnsentComment>(comment: T, said: string): T {
  return said.startsWith(comment.text.trim()) ? withWords(comment, '') : withoutSaid(comment, said)
}
