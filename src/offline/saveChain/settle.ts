import type { Note } from '@/api/records'
import { pageId } from '../device/page'
import { settleDraft } from '../drafts/drafts'
import { ancestryOf, hasRemoteChanges, rememberServerText } from '../mergeBase/ancestry'
import type { NotePayload } from '../mergeBase/ancestryRecords'
import { keepReceived } from '../mergeBase/mergeBases'
import { clearOfflineSnapshot } from '../mergeBase/snapshots'
import { settleQueuedText } from '../queue/coalesce'
import { changeQueue, loadOfflineQueue } from '../queue/items'

/** Call when the server has confirmed `sent`, which was sent at `sentAt`. Removes it from queue and drafts. */
export function settleSave(confirmed: Note, sent: NotePayload, sentAt: number): void {
  const ancestry = ancestryOf(confirmed.id, sent.version)
  rememberServerText(confirmed)
  if (hasRemoteChanges(confirmed, sent)) keepReceived(confirmed.id, sent.content)
  clearOfflineSnapshot(confirmed.id)
  if (loadOfflineQueue().some((item) => item.noteId === confirmed.id && item.page === pageId)) {
    changeQueue((queue) => settleQueuedText(queue, confirmed, sent, sentAt, pageId))
  }
  settleDraft(confirmed, sent, sentAt, ancestry)
}

/** For a save without `api.updateNote`. Without `sentAt`, all text of the note that this page has stored is older. */
export function confirmNoteSave(note: Note, sentAt = Date.now()): void {
  settleSave(note, note, sentAt)
}
