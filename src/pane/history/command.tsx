/*
 * Offers a command that opens the `history` panel for the first of the given notes, provided that
 * note exists and is writable.
 */
import { History } from 'lucide-react'
import { isWritableNote } from '@/api/records'
import { t } from '@/i18n'
import type { NoteCommand } from '@/notes/commands'
import { openNotePanel } from '../openNotePanel'
import '../texts'

export const versionHistory: NoteCommand = {
  id: 'version_history',
  // Called on each use, so the text is looked up then and not once at import.
  label: () => t('editor.versionHistory'),
  icon: () => <History />,
  // Users with read access must not see deleted text.
  isOffered: ([note]) => note !== undefined && isWritableNote(note),
  run: (_, [note]) => note && openNotePanel(note.id, 'history'),
}
