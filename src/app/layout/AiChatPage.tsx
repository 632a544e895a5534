/*
 * Shows the AI chat as a page; closing it switches the view mode to `all`, and the notes' own
 * hooks supply navigation and locked notebooks.
 */
import { ReliableContextChat } from '@/ai/chat/ReliableContextChat'
import { useLeaveAndOpenNote } from '@/notes/commands/openNote'
import { useLockedNotebookIds } from '@/notes/lockedNotebooks'
import { useAppActions } from '@/shell/store'

export function AiChatPage() {
  const app = useAppActions()
  return (
    <ReliableContextChat
      onClose={() => app.setViewMode('all')}
      onNavigateToNote={useLeaveAndOpenNote()}
      lockedNotebookIds={useLockedNotebookIds()}
    />
  )
}
