/*
 * Opens the comment panel by way of an app event, so callers need no reference to the panel. The
 * note command goes the same way, with the id and title of the first note it is given.
 */
import { MessageSquareText } from 'lucide-react'
import { t } from '@/i18n'
import { announce, type SornaEvents } from '@/lib/events'
import type { NoteCommand } from '@/notes/commands'

export type InlineCommentOpenRequest = SornaEvents['sorna:inline-comments:open']

export function openInlineComments(request: InlineCommentOpenRequest): void {
  announce('sorna:inline-comments:open', request)
}

export const noteComments: NoteCommand = {
  id: 'note_comments',
  label: () => t('editor.noteComments'),
  icon: () => <MessageSquareText />,
  isOffered: ([note]) => note !== undefined,
  run: (_, [note]) => note && openInlineComments({ noteId: note.id, noteTitle: note.title }),
}
