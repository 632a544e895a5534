/*
 * Declares the props for a panel that works on one note and can ask its owner to close it.
 */
import type { Note } from '@/api/records'
import type { NoteController } from './controller'

export interface NotePanelProps {
  note: Note
  controller: NoteController
  onClose(): void
}
