/*
 * Requests inline comments by an app event, so callers needn't know who opens them.
 */
import { announce, type SornaEvents } from '@/lib/events'

export type InlineCommentOpenRequest = SornaEvents['sorna:inline-comments:open']

export function openInlineComments(request: InlineCommentOpenRequest): void {
  announce('sorna:inline-comments:open', request)
}
