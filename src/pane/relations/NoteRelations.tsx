import type { NotePanelProps } from '../notePanelProps'
import { KnowledgeRelationsPanel } from './KnowledgeRelationsPanel'

/** The links of the note on screen. */
export function NoteRelations({ note, onClose }: NotePanelProps) {
  return <KnowledgeRelationsPanel noteId={note.id} noteTitle={note.title} onClose={onClose} />
}
