import { FileManager } from '@/files/manager/FileManager'
import { useLeaveAndOpenNote } from '@/notes/commands/openNote'
// For previews of text files.
import '@/editor/editor.css'
import '@/editor/nodes/nodes.css'
import '@/editor/nodes/code/codeThemes.css'

/** The file manager. Opens the notes that use a file. */
export function FilesPage() {
  return <FileManager onOpenNote={useLeaveAndOpenNote()} />
}
