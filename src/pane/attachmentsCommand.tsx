/*
 * Opens the attachments panel for the first of the given notes, and is offered whenever there is
 * one, even if trashed.
 */
import { Paperclip } from 'lucide-react'
import { t } from '@/i18n'
import type { NoteCommand } from '@/notes/commands'
import { openNotePanel } from './openNotePanel'
import './texts'

export const noteAttachments: NoteCommand = {
  id: 'attachments',
  label: () => t('editor.attachments'),
  icon: () => <Paperclip />,
  isOffered: ([note]) => note !== undefined,
  run: (_, [note]) => note && openNotePanel(note.id, 'attachments'),
}
