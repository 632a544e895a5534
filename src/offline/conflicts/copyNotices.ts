import { isWritableNote, type Note } from '@/api/records'
import { openUnsentStore } from '../device/unsentStore'

/** What the writer reads: `offline.conflict.…`. */
type Message = 'keptAsCopy' | 'lockedMeanwhile' | 'keptElsewhere' | 'movedOut'

export interface CopyNotice {
  noteId: string
  title: string
  message: Message
  /** Where the words were written. */
  page: string | undefined
}

/** By the copy's id. Kept until somebody has read it: the page that wrote the words may be gone by now. */
export const copyNotices = openUnsentStore<CopyNotice>('conflict-copies')

/** `note`: the server's side; null: its writer may not see it any more. */
export function messageFor(note: Note | null, copy: Note): Message {
  // Else they can't make notes where this one is, and it lies in their own space.
  if (copy.notebookId === note?.notebookId) return note?.isLocked ? 'lockedMeanwhile' : 'keptAsCopy'
  return note && isWritableNote(note) ? 'keptElsewhere' : 'movedOut'
}
