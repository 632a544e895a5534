/*
 * Offers sharing for the first note if it isn't in the trash and its rights allow it. Running it
 * merely announces an event with the note's id and title.
 */
import { Share2 } from 'lucide-react'
import { rightsOn } from '@/api/records'
import { t } from '@/i18n'
import { announce } from '@/lib/events'
import type { NoteCommand } from '@/notes/commands'
import '../texts'

export const shareNote: NoteCommand = {
  id: 'share_note',
  label: () => t('editor.shareNote'),
  icon: () => <Share2 />,
  isOffered: ([note]) => note !== undefined && !note.isTrashed && rightsOn(note).mayShare,
  run: (_, [note]) => note && announce('sorna:share-note', { noteId: note.id, noteTitle: note.title }),
}
