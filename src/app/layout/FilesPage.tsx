/*
 * Shows the file manager as a page and passes it the command that opens a note.
 */
import { FileManager } from '@/files/manager/FileManager'
import { useLeaveAndOpenNote } from '@/notes/commands/openNote'
// For previews of text files.
import '@/editor/editor.css'
import '@/editor/nodes/nodes.css'
import '@/editor/nodes/code/codeThemes.css'

export function FilesPage() {
  return <FileManager onOpenNote={useLeaveAndOpenNote()} />
}
