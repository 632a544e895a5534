/*
 * Connects the version history to an open note's controller, which saves before a restore and
 * shows the restored text; trash outranks lock as the reason for being read-only.
 */
import type { NotePanelProps } from '../notePanelProps'
import { VersionHistoryPanel } from './VersionHistoryPanel'

export function NoteHistory({ note, controller, onClose }: NotePanelProps) {
  return (
    <VersionHistoryPanel
      noteId={note.id}
      noteTitle={note.title}
      readOnlyReason={note.isTrashed ? 'trash' : controller.isReadOnly ? 'lock' : undefined}
      beforeRestore={controller.saveAllToServer}
      onRestore={(restored) => controller.showReplacedText(restored, 'note-version-restored')}
      onClose={onClose}
    />
  )
}
