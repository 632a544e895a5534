/*
 * Offers the split as a note command, which opens the note's split panel.
 */
import { Scissors } from 'lucide-react'
import { isWritableNote } from '@/api/records'
import { t } from '@/i18n'
import type { NoteCommand } from '@/notes/commands'
import { openNotePanel } from '../openNotePanel'
import { detectSplitLevel } from './splitLevel'
import '../texts'

/** Only for the open note, since the check needs its text. */
export const splitByHeadings: NoteCommand = {
  id: 'split_by_headings',
  label: () => t('pane.splitDocument'),
  icon: () => <Scissors />,
  // Looks at the first note only. The cheap checks come first, so headings are searched only in
  // notes that may be changed.
  isOffered: ([note]) =>
    note !== undefined &&
    'content' in note &&
    !note.isLocked &&
    !note.isTrashed &&
    isWritableNote(note) &&
    detectSplitLevel(note) !== null,
  run: (_, [note]) => note && openNotePanel(note.id, 'split'),
}
