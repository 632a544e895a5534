import { useCallback } from 'react'
import { FileManager } from '@/files/manager/FileManager'
import { useOpenNote } from '@/notes/commands/openNote'
import { useAppActions } from '@/shell/store'
// For previews of text files.
import '@/editor/editor.css'
import '@/editor/nodes/nodes.css'
import '@/editor/nodes/code/codeThemes.css'

/** The file manager. Opens the notes that use a file. */
export function FilesPage() {
  const app = useAppActions()
  const openNote = useOpenNote()
  const leaveAndOpenNote = useCallback(
    (noteId: string) => {
      app.setViewMode('all')
      openNote(noteId)
    },
    [app, openNote],
  )
  return <FileManager onOpenNote={leaveAndOpenNote} />
}
