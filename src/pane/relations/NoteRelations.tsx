/*
 * Adapts the shared note panel props to the relations panel, passing only the note's id and title.
 */
import type { NotePanelProps } from '../notePanelProps'
import { KnowledgeRelationsPanel } from './KnowledgeRelationsPanel'

export function NoteRelations({ note, onClose }: NotePanelProps) {
  return <KnowledgeRelationsPanel noteId={note.id} noteTitle={note.title} onClose={onClose} />
}
