/*
 * Opens a note's inline comments by announcing an event with its id and title, so the command
 * needs no reference to the comments UI.
 */
import { MessageSquareText } from 'lucide-react'
import { t } from '@/i18n'
import { announce } from '@/lib/events'
import type { NoteCommand } from '@/notes/commands'
import '../texts'

export const noteComments: NoteCommand = {
  id: 'note_comments',
  label: () => t('editor.noteComments'),
  icon: () => <MessageSquareText />,
  isOffered: ([note]) => note !== undefined,
  run: (_, [note]) => note && announce('sorna:inline-comments:open', { noteId: note.id, noteTitle: note.title }),
}
