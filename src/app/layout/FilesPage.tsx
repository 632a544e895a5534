import { useCallback } from 'react'
import { FileManager } from '@/files/manager/FileManager'
import { useOpenNote } from '@/notes/commands/openNote'
import { useAppActions } from '@/shell/store'
// Text files are shown as notes are.
import '@/editor/editor.css'
import '@/editor/nodes/nodes.css'
import '@/editor/nodes/code/codeThemes.css'

/** The file manager, with the way into the notes that use a file. */
export function FilesPage() {
  const app = useAppActions()
  const openNote = useOpenNote()
  const show = useCallback(
    (noteId: string) => {
      app.setViewMode('all')
      openNote(noteId)
    },
    [app, openNote],
  )
  return <FileManager onOpenNote={show} />
}
