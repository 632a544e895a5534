/*
 * Offers a command that opens the relations panel for the first of the given notes, and isn't
 * offered without one.
 */
import { Waypoints } from 'lucide-react'
import { t } from '@/i18n'
import type { NoteCommand } from '@/notes/commands'
import { openNotePanel } from '../openNotePanel'
import '../texts'

export const backlinks: NoteCommand = {
  id: 'backlinks',
  label: () => t('pane.backlinks'),
  icon: () => <Waypoints />,
  isOffered: ([note]) => note !== undefined,
  run: (_, [note]) => note && openNotePanel(note.id, 'relations'),
}
