import { isWritableNote, type Note } from '@/api/records'
import { openUnsentStore } from '../device/unsentStore'

/** Key of the message to the author: `offline.conflict.…`. */
type MessageKey = 'keptAsCopy' | 'lockedMeanwhile' | 'keptElsewhere' | 'movedOut'

export interface CopyNotice {
  noteId: string
  title: string
  message: MessageKey
  page: string | undefined // shows the notice: where the text was written or, if that is closed, another
}

/** Notices by copy id. Stored until the user has read them, since the page that wrote the text may be closed by now. */
export const copyNotices = openUnsentStore<CopyNotice>('conflict-copies')

/** `note`: the server's version; null if the author can no longer read it. */
export function messageKeyFor(note: Note | null, copy: Note): MessageKey {
  // In another notebook, the copy is in the personal space, since the author can't create notes beside the original.
  if (copy.notebookId === note?.notebookId) return note?.isLocked ? 'lockedMeanwhile' : 'keptAsCopy'
  return note && isWritableNote(note) ? 'keptElsewhere' : 'movedOut'
}
