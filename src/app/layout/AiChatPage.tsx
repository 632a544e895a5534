import { useCallback } from 'react'
import { ReliableContextChat } from '@/ai/chat/ReliableContextChat'
import { useOpenNote } from '@/notes/commands/openNote'
import { useLockedNotebookIds } from '@/notes/lockedNotebooks'
import { useAppActions } from '@/shell/store'

export function AiChatPage() {
  const app = useAppActions()
  const openNote = useOpenNote()
  const leaveAndOpenNote = useCallback(
    (noteId: string) => {
      app.setViewMode('all')
      openNote(noteId)
    },
    [app, openNote],
  )
  return (
    <ReliableContextChat
      onClose={() => app.setViewMode('all')}
      onNavigateToNote={leaveAndOpenNote}
      lockedNotebookIds={useLockedNotebookIds()}
    />
  )
}
