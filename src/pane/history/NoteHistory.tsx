import type { NotePanelProps } from '../notePanelProps'
import { VersionHistoryPanel } from './VersionHistoryPanel'

export function NoteHistory({ note, controller, onClose }: NotePanelProps) {
  return (
    <VersionHistoryPanel
      noteId={note.id}
      noteTitle={note.title}
      fixedBy={note.isTrashed ? 'trash' : controller.isReadOnly ? 'lock' : undefined}
      beforeRestore={controller.bringToServer}
      onRestore={(restored) => controller.showRewritten(restored, 'note-version-restored')}
      onClose={onClose}
    />
  )
}
